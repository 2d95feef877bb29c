/*
 * Builds the application menu as plain data and finds entries in it again by id. Small local
 * builders give each leaf a kind, an id and a translated label, and the platform decides which
 * submenus and roles are present. Actions take their keys from the shortcut map, roles from a
 * table for the platform. Flattening the tree into its leaves is what lets an id sent by a window
 * lead back to its entry. Nothing is kept between calls, so a change of language needs a new
 * model.
 */
import type { MenuAppCommand, MenuLeaf, MenuNode, MenuRole } from '#contract/ipc/views/menu'
import type { Translator } from '#core-model/i18n/messages'
import type { ActionId, ShortcutMap } from '#core-model/settings/shortcuts'

/**
 * A new window is an app command and not an action, so the shortcut map has no keys for it.
 */
const NEW_WINDOW_ACCELERATOR = 'CmdOrCtrl+Shift+N'

export interface MenuOptions {
  /**
   * Compared with 'darwin' and 'win32'; any other value gets the layout without an app menu and
   * the keys that are not special to either.
   */
  platform: string
  shortcuts: ShortcutMap
  /**
   * When false, the entry is left out of the model, so its id cannot be found either.
   */
  devTools: boolean
  tr: Translator
}

/** The application's menu: shown by the system where it has a menu bar, else by each window's own title bar. */
export function menuModel({ platform, shortcuts, devTools, tr }: MenuOptions): MenuNode[] {
  // Leaves the property out for an undefined or empty accelerator, so an action without keys
  // simply has none.
  const keys = (accelerator: string | undefined) => (accelerator ? { accelerator } : {})
  const actions = (...ids: ActionId[]): MenuNode[] =>
    ids.map((id) => ({ kind: 'action', id, actionId: id, label: tr(`action.${id}`), ...keys(shortcuts[id]) }))
  // The prefix keeps a role's id apart from an action's, which is the bare action id. On Windows
  // only the label of 'quit' changes to that of 'role.exit'; the role and the id stay the same.
  const roles = (...names: MenuRole[]): MenuNode[] =>
    names.map((role) => ({
      kind: 'role',
      id: `role:${role}`,
      role,
      label: tr(role === 'quit' && platform === 'win32' ? 'role.exit' : `role.${role}`),
      ...keys(roleAccelerator(role, platform)),
    }))
  const app = (command: MenuAppCommand, accelerator?: string): MenuNode => ({
    kind: 'app',
    id: `app:${command}`,
    command,
    label: tr(`app.${command}`),
    ...keys(accelerator),
  })
  /** Puts a separator between the groups. */
  const menu = (name: string, ...groups: MenuNode[][]): MenuNode => ({
    kind: 'submenu',
    id: `menu:${name}`,
    label: name === 'app' ? 'Velmarch' : tr(`submenu.${name}`),
    submenu: groups.flatMap((group): MenuNode[] => [{ kind: 'separator' }, ...group]).slice(1),
  })
  const isMac = platform === 'darwin'
  // Stands in the app menu on macOS and in the file menu elsewhere, never in both, so that each
  // action occurs once.
  const settings = actions('settings.open', 'lock.now')
  const places = menu(
    'goto',
    actions(
      'nav.hosts',
      'nav.sessions',
      'nav.sftp',
      'nav.keychain',
      'nav.snippets',
      'nav.forwarding',
      'nav.knownhosts',
      'nav.logs',
    ),
  )

  // A group that does not apply is left out as a whole, because an empty one would still bring its
  // separator. Groups [a, b] and [c] become separator, a, b, separator, c, and dropping the first
  // element leaves a, b, separator, c.
  return [
    ...(isMac ? [menu('app', roles('about'), settings, roles('hide', 'hideOthers', 'unhide'), roles('quit'))] : []),
    menu(
      'file',
      [
        app('newWindow', NEW_WINDOW_ACCELERATOR),
        ...actions('tab.new', 'terminal.local', 'terminal.serial', 'sftp.open', 'sftp.new'),
      ],
      actions('workspace.save', 'tab.duplicate', 'tab.rename', 'tab.close'),
      ...(isMac ? [] : [settings, roles('quit')]),
    ),
    menu(
      'edit',
      roles('undo', 'redo'),
      roles('cut', 'copy', 'paste', 'selectAll'),
      actions('hosts.edit', 'terminal.find', 'terminal.clear', 'terminal.reset'),
    ),
    menu(
      'view',
      [...actions('palette.open', 'sidebar.toggle'), places],
      actions('terminal.sidePanel', 'terminal.snippets', 'terminal.themes', 'terminal.ai', 'workspace.toggleMode'),
      actions('zoom.in', 'zoom.out', 'zoom.reset'),
      ...(devTools ? [roles('toggleDevTools')] : []),
    ),
    menu(
      'window',
      actions('tab.next', 'tab.prev'),
      actions(
        'pane.splitRight',
        'pane.splitDown',
        'pane.focusLeft',
        'pane.focusRight',
        'pane.focusUp',
        'pane.focusDown',
        'pane.close',
        'pane.moveToNewTab',
        'tab.splitIntoTabs',
        'pane.leave',
      ),
      actions('broadcast.toggle', 'tab.menu'),
      ...(isMac ? [roles('minimize', 'zoom')] : []),
    ),
    menu('help', [...actions('help.field'), app('shortcuts'), app('logFolder')], ...(isMac ? [] : [[app('about')]])),
  ]
}

/**
 * Gives undefined for roles without keys here, such as 'about', and for 'minimize' anywhere but on
 * macOS.
 */
function roleAccelerator(role: MenuRole, platform: string): string | undefined {
  const [isMac, isWindows] = [platform === 'darwin', platform === 'win32']
  const accelerators: { [_ in MenuRole]?: string | undefined } = {
    hide: 'Cmd+H',
    hideOthers: 'Alt+Cmd+H',
    quit: isWindows ? 'Alt+F4' : 'CmdOrCtrl+Q',
    undo: 'CmdOrCtrl+Z',
    redo: isWindows ? 'Ctrl+Y' : 'Shift+CmdOrCtrl+Z',
    cut: 'CmdOrCtrl+X',
    copy: 'CmdOrCtrl+C',
    paste: 'CmdOrCtrl+V',
    selectAll: 'CmdOrCtrl+A',
    toggleDevTools: isMac ? 'Alt+Cmd+I' : 'Ctrl+Shift+I',
    minimize: isMac ? 'Cmd+M' : undefined,
  }
  return accelerators[role]
}

/**
 * Walks depth first, so leaves come in the order in which they are displayed. Separators and the
 * submenu nodes themselves are dropped.
 */
export function menuLeaves(nodes: readonly MenuNode[]): MenuLeaf[] {
  return nodes.flatMap((node) => {
    if (node.kind === 'separator') return []
    return node.kind === 'submenu' ? menuLeaves(node.submenu) : node
  })
}

/**
 * The first match wins, which is why ids must be unique across the whole menu. The id of a
 * submenu, such as 'menu:file', gives undefined like an unknown one.
 */
export function findMenuLeaf(model: readonly MenuNode[], id: string): MenuLeaf | undefined {
  return menuLeaves(model).find((leaf) => leaf.id === id)
}
