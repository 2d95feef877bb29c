import type { DropdownMenu } from 'radix-ui'
import { cn } from '../cn.ts'
import { Shortcut } from '../display/Shortcut.tsx'
import { CheckIcon, ChevronIcon } from '../icons.tsx'
import { type ActionEntry, type MenuEntry, isCheck, isSeparator, isSubmenu } from './menu-entries.ts'
import { moveInMenu } from './menu-keys.ts'
import { FLOATING_OFFSETS, entryClass, floatingClass } from '../styles.ts'

interface MenuEntriesProps {
  /** The Radix components of either the drop-down or the context menu. */
  parts: Pick<
    typeof DropdownMenu,
    'Item' | 'CheckboxItem' | 'ItemIndicator' | 'Separator' | 'Sub' | 'SubTrigger' | 'SubContent' | 'Portal'
  >
  items: readonly MenuEntry[] | (() => readonly MenuEntry[])
  onChoose: (entry: ActionEntry) => void
}

export const menuClass = `${floatingClass} max-h-(--radix-popper-available-height) min-w-40 preset:max-w-80 overflow-y-auto p-1 has-data-menu-end:scroll-pb-30`

/** More would leave no room for the others. */
const END_MAX = 4

/** The last few entries, such as "Delete" or "Close", stay in reach when a menu is too long for the window. */
export function MenuEntries({ items, ...props }: MenuEntriesProps) {
  const entries = typeof items === 'function' ? items() : items
  const at = entries.findLastIndex(isSeparator)
  const hasEnd = at > 0 && entries.length - at - 1 <= END_MAX
  return (
    <>
      <Entries {...props} items={hasEnd ? entries.slice(0, at) : entries} />
      {hasEnd && (
        <div data-menu-end className="sticky -bottom-1 -mx-1 -mb-1 bg-raised px-1 pb-1">
          <Entries {...props} items={entries.slice(at)} />
        </div>
      )}
    </>
  )
}

function Entries({ parts: Menu, items, onChoose }: MenuEntriesProps & { items: readonly MenuEntry[] }) {
  return items.map((entry) => {
    if (isSeparator(entry)) return <Menu.Separator key={entry.id} className="-mx-1 my-1 border-t" />
    const keys = 'shortcut' in entry ? entry.shortcut : undefined
    const item = {
      disabled: entry.disabled,
      textValue: entry.label,
      // Read after the name, which stays the label alone.
      'aria-keyshortcuts': keys,
      className: cn(entryClass, 'data-disabled:opacity-50', entry.danger && 'text-danger highlighted:bg-danger'),
    }
    const label = <span className="block min-w-0 flex-1 truncate">{entry.label}</span>
    const shortcut = keys && (
      <span aria-hidden className="flex">
        <Shortcut text={keys} />
      </span>
    )
    if (isCheck(entry))
      return (
        <Menu.CheckboxItem key={entry.id} {...item} checked={entry.checked} onSelect={() => onChoose(entry)}>
          {label}
          <Menu.ItemIndicator>
            <CheckIcon className="size-3.5 text-primary" />
          </Menu.ItemIndicator>
          {shortcut}
        </Menu.CheckboxItem>
      )
    if (isSubmenu(entry))
      return (
        <Menu.Sub key={entry.id}>
          <Menu.SubTrigger {...item}>
            {label}
            <ChevronIcon className="size-3.5 text-muted" />
          </Menu.SubTrigger>
          <Menu.Portal>
            {/* Offset by the menu's padding and border, so that its first entry is aligned with the one that opened it.
             */}
            <Menu.SubContent {...FLOATING_OFFSETS} alignOffset={-5} className={menuClass} onKeyDownCapture={moveInMenu}>
              <MenuEntries parts={Menu} items={entry.submenu} onChoose={onChoose} />
            </Menu.SubContent>
          </Menu.Portal>
        </Menu.Sub>
      )
    return (
      <Menu.Item key={entry.id} {...item} onSelect={() => onChoose(entry)}>
        <span className="min-w-0 flex-1">
          {label}
          {entry.description && <span className="block pb-0.5 text-sm text-muted">{entry.description}</span>}
        </span>
        {shortcut}
      </Menu.Item>
    )
  })
}
