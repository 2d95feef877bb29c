/*
 * Builds the menus of the hosts screen as lists of entries: for a host, for a folder, for adding,
 * for further tools, and for the details of one or several hosts. A builder takes the current
 * screen, works out which hosts it concerns and what rights exist over them, and leaves out or
 * disables what these do not permit. Small factories at the end make the entries that several
 * menus share, so that an action keeps its id and label in each. Building a menu runs no action:
 * the callbacks keep the screen and hosts they were built with.
 */
import type { Group, Host } from '#core-model/hosts/hosts'
import { formatAccelerator } from '../../../commands/accelerators.ts'
import { shortcutPlatform } from '../../../commands/shortcuts.ts'
import { showSessionsOverview } from '../../../frame/navigation.ts'
import { i18n } from '../../../i18n/i18n.ts'
import type { ActionEntry, MenuEntry } from '../../../kit/layers/menu-entries.ts'
import { isViewOnly } from '../../../state/entities.ts'
import { openHosts, openTelnet } from '../../../workspace/open-hosts.ts'
import { openSftpForHost } from '../../../workspace/open-sftp.ts'
import { tabs } from '../../../workspace/tabs.ts'
import { syncCloudGroup } from '../find/cloud-sync.ts'
import { duplicateHost } from '../organize/operations.ts'
import {
  activate,
  askForGroup,
  askForVault,
  askToDeleteGroup,
  askToDeleteHosts,
  connectFolder,
  copyLink,
  edit,
  editHosts,
  importFrom,
  importHosts,
  manageTags,
  newGroup,
  newHost,
  openDialog,
  openForHosts,
  placeForNew,
  wakeHost,
} from './actions.ts'
import { isLinkFolder, rightsOver, vaultIdsOf } from './rights.ts'
import { type Screen, patchHostsView } from './screen.ts'
import { selectAllHosts, targetsOf } from './selecting.ts'

/**
 * With null as the language, i18next uses the current one at each call, so labels follow a change
 * of language when a menu is next built.
 */
const t = i18n.getFixedT(null, 'hosts')

/** Applies to the whole selection if the host is part of it. Empty once the host was deleted, or moved to another vault. */
export function hostMenu(screen: Screen, { id }: Host): MenuEntry[] {
  // The record is looked up again by id, so that the entries below work with the library's current
  // values and not with those of the host passed in.
  const host = screen.library.hosts.find((other) => other.id === id)
  if (!host) return []
  const hosts = targetsOf(screen, host)
  // Undefined for several hosts. The entries for opening then disappear, and "Edit" becomes the
  // edit of the whole selection.
  const only = hosts.length === 1 ? host : undefined
  return [
    ...(only ? openEntries(screen, only) : []),
    { id: 'sep-open', type: 'separator' },
    ...workspaceEntries(hosts),
    ...fileEntries(screen, hosts),
    { id: 'sep-ws', type: 'separator' },
    ...changeEntries(screen, hosts, only),
  ]
}

/**
 * Empty once the folder is gone from the index. The folder of the linked file offers just opening
 * and connecting; a folder in a view-only vault can also be viewed.
 */
export function folderMenu(screen: Screen, { id }: Group): MenuEntry[] {
  const group = screen.library.index.byId.get(id)
  if (!group) return []
  const isMirror = isLinkFolder(screen, group)
  // False for the linked folder too, so most entries need this one check. The edit entry tests
  // `isMirror` itself, because a view-only folder keeps it under the label for viewing.
  const isWritable = !isMirror && !isViewOnly(screen.vaults, group.vaultId)
  return offered(
    entry('open', t('folder.open'), () => activate(screen, group)),
    isWritable && entry('new-subgroup', t('folder.newSubgroup'), () => newGroup(screen, group)),
    entry('quick-connect', t('folder.quickConnect'), () => connectFolder(screen, group)),
    !isMirror && entry('edit', t(isWritable ? 'folder.edit' : 'folder.view'), () => edit(screen, group)),
    isWritable && group.cloudSync?.enabled && entry('cloud-sync', t('cloud.syncNow'), () => syncCloudGroup(group.id)),
    isWritable && { ...entry('delete', t('folder.delete'), () => askToDeleteGroup(screen, group)), danger: true },
  )
}

/** Other programs and formats that hosts come from. Their names are the same in all languages. */
const ORIGINS = [
  ['putty_reg', 'PuTTY'],
  ['mobaxterm', 'MobaXterm'],
  ['securecrt', 'SecureCRT'],
  ['csv', 'CSV'],
  ['json', 'JSON'],
] as const

/**
 * The kind is both the id of the entry and what `importFrom` receives.
 */
export const importMenu = (): ActionEntry[] => ORIGINS.map(([kind, name]) => entry(kind, name, () => importFrom(kind)))

/**
 * The caller supplies the serial entry and the way to focus quick connect. A result of the
 * discover dialog comes back through `onSave` and opens the form for a new host with its values
 * filled in.
 */
export function addMenu(screen: Screen, serial: ActionEntry, focusQuickConnect: () => void): MenuEntry[] {
  return [
    entry('host', t('toolbar.newHost'), () => newHost(screen)),
    entry('group', t('toolbar.newGroup'), () => newGroup(screen)),
    entry('quick', t('toolbar.quickConnect'), focusQuickConnect),
    entry('discover', t('toolbar.discover'), () =>
      openDialog(screen, { kind: 'discover', inputs: { onSave: (prefill) => newHost(screen, prefill) } }),
    ),
    serial,
    entry('import', t('toolbar.importSshConfig'), () => importHosts(screen)),
    { id: 'import-other', label: t('toolbar.importOther'), submenu: importMenu() },
    entry('import-tailscale', t('toolbar.importTailscale'), () =>
      openDialog(screen, { kind: 'tailscale', inputs: { place: placeForNew(screen) } }),
    ),
  ]
}

/**
 * The click writes the opposite of the `groupByTag` read here, so it always contradicts the check
 * mark that was shown. The file entries take the selection as it is, since no host was clicked.
 */
export function moreMenu(screen: Screen): MenuEntry[] {
  const { groupByTag } = screen
  return [
    entry('history', t('toolbar.history'), () => showSessionsOverview('history')),
    entry('tags', t('filter.manage'), () => manageTags(screen)),
    {
      ...entry('group-by-tag', t('toolbar.groupByTag'), () => patchHostsView({ hostsGroupByTag: !groupByTag })),
      checked: groupByTag,
    },
    ...fileEntries(screen, screen.selected),
    entry('inventory', t('menu.inventory'), () => openDialog(screen, { kind: 'inventory', inputs: {} })),
    {
      ...entry('select-all', t('toolbar.selectAll'), () => selectAllHosts(screen)),
      shortcut: formatAccelerator('CmdOrCtrl+A', shortcutPlatform()),
      // Folders cannot be selected.
      disabled: screen.result.hosts.length === 0,
    },
  ]
}

/** Actions for the detail of several hosts, besides those of the selection bar. */
export const severalEntries = (screen: Screen, hosts: readonly Host[]): ActionEntry[] => [
  newWorkspaceEntry(hosts),
  ...fileEntries(screen, hosts),
]

/** More actions for the detail of an editable host, besides its buttons. */
export function detailEntries(screen: Screen, host: Host): ActionEntry[] {
  // `viewOnly` is not read, since the host is editable. One from a read-only linked file keeps
  // just duplicating and installing a key.
  const { linked, deletable } = rightsOver(screen, [host])
  return offered(
    duplicateEntry(host),
    !linked && moveEntry(screen, [host]),
    installKeyEntry(screen, host),
    deletable && deleteEntry(screen, [host]),
  )
}

function openEntries(screen: Screen, host: Host): ActionEntry[] {
  // A connected host gets a further session. One that is still connecting goes through `activate`,
  // like one without a terminal.
  return offered(
    screen.live.get(host.id)?.state === 'connected'
      ? entry('connect', t('menu.newSession'), () => openHosts([host]))
      : entry('connect', t('menu.connect'), () => activate(screen, host)),
    entry('telnet', t('menu.telnet'), () => openTelnet(host)),
    entry('sftp', t('menu.sftp'), () => openSftpForHost(host)),
    entry('tmux', t('menu.tmux'), () => openDialog(screen, { kind: 'tmux', inputs: { host } })),
    Boolean(host.config.wakeMac) && entry('wake', t('menu.wake'), () => wakeHost(host)),
    !isViewOnly(screen.vaults, host.vaultId) && installKeyEntry(screen, host),
    entry('copy-ssh-link', t('menu.copySshLink'), () => copyLink(screen, host, 'url')),
    entry('copy-ssh-command', t('menu.copySshCommand'), () => copyLink(screen, host, 'command')),
  )
}

/** With more tabs than this, a menu of their own keeps "Delete" within reach. */
const MAX_LISTED_TABS = 3

/**
 * Without tabs, a disabled submenu remains. One to three tabs are listed directly, and a fourth
 * moves them all into the submenu.
 */
function workspaceEntries(hosts: readonly Host[]): MenuEntry[] {
  const open = tabs.listTabs()
  const all = open.map(({ id, title }) =>
    entry(`add-to-workspace-${id}`, t('menu.addToWorkspaceNamed', { title }), () => openHosts(hosts, { addTo: id })),
  )
  const isListed = all.length > 0 && all.length <= MAX_LISTED_TABS
  const submenu = { id: 'add-to-workspace', label: t('menu.addToWorkspace'), submenu: all, disabled: all.length === 0 }
  return [newWorkspaceEntry(hosts), ...(isListed ? all : [submenu])]
}

/**
 * Also used for the whole selection, by the more menu and the detail of several hosts.
 */
function fileEntries(screen: Screen, hosts: readonly Host[]): ActionEntry[] {
  return [
    entry('push-file', t('menu.pushFile'), () => openForHosts(screen, 'push', hosts)),
    entry('pull-file', t('menu.pullFile'), () => openForHosts(screen, 'pull', hosts)),
  ]
}

/**
 * Rights cover the set as a whole: one view-only host among several leaves just "Copy to vault". A
 * single host from a read-only linked file keeps edit, duplicate and copy.
 */
function changeEntries(screen: Screen, hosts: readonly Host[], only: Host | undefined): ActionEntry[] {
  const { viewOnly, linked, deletable } = rightsOver(screen, hosts)
  const isMovable = !viewOnly && !linked
  // Set when a policy keeps these hosts in their vaults. Moving and copying then stay visible but
  // disabled, with the team as the reason. Without a policy this is undefined, and spreading it
  // below adds nothing.
  const kept = screen.policy?.copyOutNowhere(vaultIdsOf(hosts))
  const vaultEntry = (mode: 'move' | 'copy'): ActionEntry => ({
    ...entry(`${mode}-vault`, t(`menu.${mode}ToVault`), () => askForVault(screen, hosts, mode)),
    ...(kept && { disabled: true, description: i18n.t('teamPolicy:copyOut.menu', { team: kept.teamName ?? '' }) }),
  })
  return offered(
    only && entry('edit', t(viewOnly ? 'menu.view' : 'menu.edit'), () => edit(screen, only)),
    !only && !viewOnly && entry('edit', t('select.edit'), () => editHosts(screen, hosts)),
    only && !viewOnly && duplicateEntry(only),
    isMovable && moveEntry(screen, hosts),
    isMovable && vaultEntry('move'),
    vaultEntry('copy'),
    deletable && deleteEntry(screen, hosts),
  )
}

const newWorkspaceEntry = (hosts: readonly Host[]) =>
  entry('new-workspace', t('menu.newWorkspace'), () => openHosts(hosts, 'newWorkspace'))

const duplicateEntry = (host: Host) => entry('duplicate', t('menu.duplicate'), () => duplicateHost(host.id))

const moveEntry = (screen: Screen, hosts: readonly Host[]) =>
  entry('move-group', t('menu.moveToGroup'), () => askForGroup(screen, hosts))

/**
 * The rights are checked by the callers: `openEntries` tests the vault, and `detailEntries` gets
 * an editable host.
 */
const installKeyEntry = (screen: Screen, host: Host) =>
  entry('install-key', t('menu.installKey'), () => openForHosts(screen, 'installKey', [host]))

const deleteEntry = (screen: Screen, hosts: readonly Host[]): ActionEntry => ({
  ...entry('delete', t('menu.delete'), () => askToDeleteHosts(screen, hosts)),
  danger: true,
})

/** `run` shows its own errors. */
const entry = (id: string, label: string, run: () => unknown): ActionEntry => ({
  id,
  label,
  // `void` drops the result, also a promise, so the menu does not wait for the action.
  onSelect: () => void run(),
})

/**
 * Lets a list be written with conditions in place. A false or undefined candidate becomes an empty
 * array, which `flatMap` flattens away; the order of the others is kept.
 */
const offered = (...entries: (ActionEntry | false | undefined)[]): ActionEntry[] =>
  entries.flatMap((candidate) => candidate || [])
