import type { MenuEntry, MenuRole, ShellWindow } from './desktop-shell.ts'
import type { DrawnEntry } from './page/decor/menu.ts'

/** The editing roles need none: the browser acts on their keys itself. */
const ROLE_KEYS: Partial<Record<MenuRole, string>> = {
  quit: 'CmdOrCtrl+Q',
  toggleDevTools: 'CmdOrCtrl+Shift+I',
}

/** A menu as a page draws it. An entry's `id` is its place in `leavesOf`. */
export function drawnMenu(menu: MenuEntry[], leaves = leavesOf(menu)): DrawnEntry[] {
  return menu.map((entry) => ({
    kind: entry.kind,
    id: leaves.indexOf(entry),
    label: entry.label ?? '',
    keys: keysOf(entry.accelerator),
    isEnabled: entry.enabled !== false,
    isChecked: entry.checked,
    items: drawnMenu(entry.items ?? [], leaves),
  }))
}

export function leavesOf(menu: MenuEntry[]): MenuEntry[] {
  return menu.flatMap((entry) => (entry.kind === 'item' ? [entry] : leavesOf(entry.items ?? [])))
}

/** The entry that keys such as "Ctrl+Q" are bound to. */
export function entryForKeys(menu: MenuEntry[], keys: string): MenuEntry | undefined {
  return leavesOf(menu).find(({ role, enabled }) => role && enabled !== false && keysOf(ROLE_KEYS[role]) === keys)
}

export function runEntry(entry: MenuEntry, window: ShellWindow, quit: () => void): void {
  switch (entry.role) {
    case undefined:
      return entry.click?.()
    case 'quit':
      return entry.click ? entry.click() : quit()
    case 'toggleDevTools':
      return window.toggleDevTools()
    case 'minimize':
      return window.minimize()
    case 'zoom':
      return window.state().maximized ? window.restore() : window.maximize()
    case 'about':
    case 'hide':
    case 'hideOthers':
    case 'unhide':
      return
    default:
      return window.edit(entry.role)
  }
}

function keysOf(keys = ''): string {
  return keys.replace('CmdOrCtrl', process.platform === 'darwin' ? 'Cmd' : 'Ctrl')
}
