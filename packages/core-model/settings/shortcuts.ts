/**
 * All keyboard actions with their default shortcuts on Windows and Linux, and on macOS. Overrides of "local" ones stay
 * on the device, because older versions refuse synced settings with unknown actions.
 */
const ACTIONS = [
  ['tab.new', 'Ctrl+T', 'Cmd+T'],
  ['tab.close', 'Ctrl+Shift+W', 'Cmd+W'],
  ['tab.next', 'Ctrl+Tab', 'Cmd+Shift+]'],
  ['tab.prev', 'Ctrl+Shift+Tab', 'Cmd+Shift+['],
  ['tab.rename', 'F2', 'Cmd+Shift+R'],
  ['tab.duplicate', 'Ctrl+Shift+D', 'Cmd+Alt+D'],
  ['terminal.local', 'Ctrl+L', 'Cmd+L'],
  ['terminal.serial', 'Ctrl+Alt+S', 'Cmd+Alt+S'],
  ['palette.open', 'Ctrl+K', 'Cmd+K'],
  ['terminal.find', 'Ctrl+F', 'Cmd+F'],
  ['terminal.sidePanel', 'Ctrl+.', 'Cmd+.'],
  ['terminal.clear', 'Ctrl+Shift+K', 'Cmd+Alt+K'],
  ['terminal.reset', 'Ctrl+Shift+R', 'Cmd+Alt+R'],
  ['broadcast.toggle', 'Ctrl+Alt+B', 'Cmd+B'],
  ['workspace.toggleMode', 'Ctrl+Alt+M', 'Cmd+Shift+M'],
  ['workspace.save', 'Ctrl+S', 'Cmd+S'],
  ['pane.splitRight', 'Ctrl+Shift+E', 'Cmd+D'],
  ['pane.splitDown', 'Ctrl+Shift+O', 'Cmd+Shift+D'],
  ['pane.focusLeft', 'Ctrl+Alt+Left', 'Cmd+Alt+Left'],
  ['pane.focusRight', 'Ctrl+Alt+Right', 'Cmd+Alt+Right'],
  ['pane.focusUp', 'Ctrl+Alt+Up', 'Cmd+Alt+Up'],
  ['pane.focusDown', 'Ctrl+Alt+Down', 'Cmd+Alt+Down'],
  ['pane.close', 'Ctrl+Alt+W', 'Cmd+Alt+W'],
  ['zoom.in', 'Ctrl+=', 'Cmd+='],
  ['zoom.out', 'Ctrl+-', 'Cmd+-'],
  ['zoom.reset', 'Ctrl+0', 'Cmd+0'],
  ['sftp.open', 'Ctrl+Shift+S', 'Cmd+Shift+S'],
  ['sftp.new', 'Ctrl+Shift+F', 'Cmd+Shift+F', 'local'],
  ['settings.open', 'Ctrl+,', 'Cmd+,'],
  ['lock.now', 'Ctrl+Alt+L', 'Cmd+Ctrl+L'],
  ['nav.hosts', 'Alt+1', 'Cmd+1', 'local'],
  ['nav.sessions', 'Alt+2', 'Cmd+2', 'local'],
  ['nav.sftp', 'Alt+3', 'Cmd+3', 'local'],
  ['nav.keychain', 'Alt+4', 'Cmd+4', 'local'],
  ['nav.snippets', 'Alt+5', 'Cmd+5', 'local'],
  ['nav.forwarding', 'Alt+6', 'Cmd+6', 'local'],
  ['nav.knownhosts', 'Alt+7', 'Cmd+7', 'local'],
  ['nav.logs', 'Alt+8', 'Cmd+8', 'local'],
  // Ctrl+B belongs to the terminal: tmux and readline use it.
  ['sidebar.toggle', 'Ctrl+Shift+B', 'Cmd+Shift+B', 'local'],
  ['hosts.edit', 'Ctrl+E', 'Cmd+E', 'local'],
  ['help.field', 'Ctrl+/', 'Cmd+/', 'local'],
  ['terminal.snippets', 'Ctrl+Shift+P', 'Cmd+Shift+P', 'local'],
  ['terminal.ai', 'Ctrl+Shift+A', 'Cmd+Shift+A', 'local'],
  ['terminal.themes', 'Ctrl+Shift+T', 'Cmd+Shift+T', 'local'],
  ['tab.menu', 'Ctrl+Shift+M', 'Cmd+Shift+O', 'local'],
  ['pane.moveToNewTab', '', '', 'local'],
  ['tab.splitIntoTabs', '', '', 'local'],
  ['pane.leave', '', '', 'local'],
] as const satisfies readonly (readonly [id: string, pc: string, mac: string, local?: 'local'])[]

/**
 * A union of the ids in the table, so a new row extends it without any change here.
 */
export type ActionId = (typeof ACTIONS)[number][0]
/**
 * Keeps the order of the table.
 */
export const ACTION_IDS: readonly ActionId[] = ACTIONS.map(([id]) => id)

/**
 * Rows without the fourth element give `undefined` here and are filtered out. The ids are typed as
 * plain strings so that `includes` also accepts an id that this version does not know.
 */
export const LOCAL_SHORTCUT_IDS: readonly string[] = ACTIONS.filter(([, , , local]) => local).map(([id]) => id)

/** Shortcuts by action id. An empty string means no shortcut. */
export type ShortcutMap = Readonly<Record<string, string>>

/**
 * Actions without a default stay in the map with an empty string, so each id of the table has an
 * entry.
 */
export const PC_SHORTCUTS: ShortcutMap = Object.fromEntries(ACTIONS.map(([id, pc]) => [id, pc]))
export const MAC_SHORTCUTS: ShortcutMap = Object.fromEntries(ACTIONS.map(([id, , mac]) => [id, mac]))
/**
 * Windows and Linux share one object, so a change in place would affect both. The keys are also
 * the platforms that `effectiveShortcuts` accepts.
 */
export const DEFAULT_SHORTCUTS = { darwin: MAC_SHORTCUTS, linux: PC_SHORTCUTS, win32: PC_SHORTCUTS } as const

const MAX_ACCELERATOR_LENGTH = 64

/**
 * Checks only the type and the length, not whether the text names real keys. The empty string must
 * pass, because it is how a person turns a shortcut off.
 */
function isAccelerator(value: unknown): value is string {
  return typeof value === 'string' && value.length <= MAX_ACCELERATOR_LENGTH
}

/** Removes invalid entries from a stored map, and with `knownOnly` also actions that this version does not have. */
export function tolerantShortcuts(knownOnly: boolean): (value: unknown) => unknown {
  // Compares with the list of ids instead of looking the id up in an object, where inherited names
  // such as `toString` would be found.
  const isKept = ([id, key]: [string, unknown]): boolean =>
    isAccelerator(key) && (!knownOnly || ACTION_IDS.some((known) => known === id))
  // Anything that is not a map is returned unchanged, so that the schema after this step can
  // refuse it. Filtering the list `['Ctrl+N']` by known actions would give an empty map, and the
  // error would go unnoticed. A map is copied, and the stored one stays as it was.
  return (value) =>
    typeof value === 'object' && value !== null && !Array.isArray(value)
      ? Object.fromEntries(Object.entries(value).filter(isKept))
      : value
}

/** The user's overrides in two settings: the first is synced, the second stays on this device. */
export interface ShortcutSettings {
  /**
   * Can also contain a local action; an entry for the same action in `shortcutsLocal` then takes
   * precedence.
   */
  shortcuts: ShortcutMap
  shortcutsLocal: ShortcutMap
}

/**
 * Sorts the overrides by id alone. An unknown id such as `newer.action` is not in the local list,
 * so it goes to the synced map and is not lost.
 */
export function splitShortcutOverrides(overrides: Readonly<Record<string, string | undefined>>): ShortcutSettings {
  // `undefined` means that there is no override, so the entry is dropped and the default applies
  // again. An empty string is kept, since it removes the shortcut.
  const present = Object.entries(overrides).filter((entry): entry is [string, string] => entry[1] !== undefined)
  const isLocal = ([id]: [string, string]): boolean => LOCAL_SHORTCUT_IDS.includes(id)
  return {
    shortcuts: Object.fromEntries(present.filter((entry) => !isLocal(entry))),
    shortcutsLocal: Object.fromEntries(present.filter(isLocal)),
  }
}

export function shortcutOverrides({ shortcuts, shortcutsLocal }: ShortcutSettings): ShortcutMap {
  // The order matters: the later spread wins, so the device's own entry replaces a synced one.
  return { ...shortcuts, ...shortcutsLocal }
}

/** The shortcuts that currently apply. */
export function effectiveShortcuts(settings: ShortcutSettings, platform: keyof typeof DEFAULT_SHORTCUTS): ShortcutMap {
  // Overrides replace defaults action by action. On macOS, `{ 'tab.new': '' }` leaves `tab.new`
  // without a shortcut while `tab.close` keeps `Cmd+W`. Ids outside the table remain in the
  // result, so callers must expect actions that they do not know.
  return { ...DEFAULT_SHORTCUTS[platform], ...shortcutOverrides(settings) }
}
