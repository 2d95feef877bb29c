/*
 * Turns a list of entries into a wrapping row of small buttons, in the order given. An entry with
 * a submenu becomes a button that opens a menu of its items, and the others call their own
 * `onSelect` on a click.
 */
import { Button } from '../controls/Button.tsx'
import { ChevronIcon } from '../icons.tsx'
import { Menu } from '../layers/Menu.tsx'
import { type ActionEntry, type SubmenuEntry, isSubmenu } from '../layers/menu-entries.ts'

interface DetailActionsProps {
  actions: readonly (ActionEntry | SubmenuEntry)[]
  /**
   * Danger wins: an entry with this id that is also dangerous gets the caution look. Entries with
   * a submenu ignore it.
   */
  primaryId?: string
}

/** Buttons below the title of a `DetailFrame`. At its end they could be out of sight, or below a toast. */
export function DetailActions({ actions, primaryId }: DetailActionsProps) {
  // An empty wrapper would still bring its negative margin into the column around it.
  if (actions.length === 0) return null
  return (
    <div className="-mt-2 flex flex-wrap gap-2">
      {actions.map((entry) =>
        isSubmenu(entry) ? (
          <Menu
            key={entry.id}
            items={entry.submenu}
            trigger={
              <Button size="sm" disabled={entry.disabled}>
                {entry.label}
                <ChevronIcon direction="down" className="size-3.5" />
              </Button>
            }
          />
        ) : (
          <Button
            key={entry.id}
            size="sm"
            variant={entry.danger ? 'caution' : entry.id === primaryId ? 'primary' : 'secondary'}
            disabled={entry.disabled}
            onClick={() => entry.onSelect()}
          >
            {entry.label}
          </Button>
        ),
      )}
    </div>
  )
}
