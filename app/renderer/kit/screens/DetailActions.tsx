import { cn } from '../cn.ts'
import { Button } from '../controls/Button.tsx'
import type { ActionEntry } from '../layers/menu-entries.ts'

/** The foot of a `DetailFrame`, in view however long the detail is. What destroys stands apart, at the end. */
export function DetailActions({ actions, primaryId }: { actions: readonly ActionEntry[]; primaryId?: string }) {
  if (actions.length === 0) return null
  return (
    <div className="sticky -bottom-4 -mx-4 mt-auto -mb-4 flex flex-wrap gap-2 border-t bg-background px-4 py-3">
      {actions.map(({ id, label, danger, onSelect }) => (
        <Button
          key={id}
          size="sm"
          variant={danger ? 'caution' : id === primaryId ? 'primary' : 'secondary'}
          className={cn(danger && 'ml-auto')}
          onClick={() => onSelect()}
        >
          {label}
        </Button>
      ))}
    </div>
  )
}
