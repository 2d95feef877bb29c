import { Button } from '../controls/Button.tsx'
import type { ActionEntry } from '../layers/menu-entries.ts'

/** Stands under the title of a `DetailFrame`: at its foot they would lie below the fold, or under a toast. */
export function DetailActions({ actions, primaryId }: { actions: readonly ActionEntry[]; primaryId?: string }) {
  if (actions.length === 0) return null
  return (
    <div className="-mt-2 flex flex-wrap gap-2">
      {actions.map(({ id, label, danger, disabled, onSelect }) => (
        <Button
          key={id}
          size="sm"
          disabled={disabled}
          variant={danger ? 'caution' : id === primaryId ? 'primary' : 'secondary'}
          onClick={() => onSelect()}
        >
          {label}
        </Button>
      ))}
    </div>
  )
}
