export type MenuEntry = MenuSeparator | CheckEntry | SubmenuEntry | ActionEntry

export interface MenuSeparator {
  id: string
  type: 'separator'
}

interface LabelledEntry {
  id: string
  label: string
  disabled?: boolean
  /** Marks a destructive action. */
  danger?: boolean
}

export interface CheckEntry extends Omit<ActionEntry, 'description'> {
  checked: boolean
}

export interface SubmenuEntry extends LabelledEntry {
  submenu: readonly MenuEntry[]
}

export interface ActionEntry extends LabelledEntry {
  /** Called once the menu is gone and has returned the focus, so that it can move it. */
  onSelect: () => void
  description?: string
  /** Formatted for display. */
  shortcut?: string
}

export const isSeparator = (entry: MenuEntry): entry is MenuSeparator => 'type' in entry && entry.type === 'separator'
export const isCheck = (entry: MenuEntry): entry is CheckEntry => 'checked' in entry && entry.checked !== undefined
export const isSubmenu = (entry: MenuEntry): entry is SubmenuEntry => 'submenu' in entry && entry.submenu !== undefined

/** Puts destructive entries last, after a separator. Removes leading, trailing and repeated separators. */
export function orderMenuEntries(items: readonly MenuEntry[]): MenuEntry[] {
  const isDanger = (entry: MenuEntry) => !isSeparator(entry) && entry.danger
  const joined: MenuEntry[] = [
    ...items.filter((entry) => !isDanger(entry)),
    { id: '__danger', type: 'separator' },
    ...items.filter(isDanger),
  ]
  const last = joined.findLastIndex((entry) => !isSeparator(entry))
  return joined
    .slice(0, last + 1)
    .filter((entry, index) => !isSeparator(entry) || !isSeparator(joined[index - 1] ?? entry))
}
