/*
 * Carries out what the user asks of hosts and groups on the hosts screen. The functions take a
 * snapshot of the screen and either act at once or put a dialog into its state through `set`, with
 * callbacks that finish the work and tidy the selection. Deleting and moving into a group check
 * the rights first, and the linked ssh_config group is kept out of edits. The group dialog and a
 * drop both end in moveInto, so they follow the same rules.
 */
import type { ConnectLink } from '#core-model/connect/connect-input'
import type { Group, Host } from '#core-model/hosts/hosts'
import type { ImportKind } from '#core-model/records/import-records'
import { invoke } from '../../../bridge.ts'
import { hostSshCommand, hostSshUrl } from '../../../format/ssh-text.ts'
import { openSettingsSection } from '../../../frame/navigation.ts'
import { i18n } from '../../../i18n/i18n.ts'
import { copyText } from '../../../kit/clipboard.ts'
import { toast } from '../../../kit/layers/toast.ts'
import { isViewOnly } from '../../../state/entities.ts'
import { hostName } from '../../../state/host-names.ts'
import { requestIntent } from '../../../state/intents.ts'
import { linkedHost } from '../../../state/ssh-config-link.ts'
import { sshRouteTo } from '../../../state/ssh-route.ts'
import { notifyError } from '../../../workspace/notices.ts'
import { openHosts } from '../../../workspace/open-hosts.ts'
import { tabs } from '../../../workspace/tabs.ts'
import { importSshConfig } from '../find/ssh-config.ts'
import { entryKey, hiddenAmong, hostsWithIds } from '../model/entries.ts'
import { groupPath, hostsBelow } from '../model/groups.ts'
import { type Place, defaultVaultId, newItemPlace } from '../model/placement.ts'
import { prefillOf } from '../model/prefill.ts'
import { moveHosts } from '../organize/operations.ts'
import { jumpHostsLeft } from '../organize/routes.ts'
import type { ChosenHosts, HostPrefill, OpenDialog } from './dialog-props.ts'
import { isLinkFolder, rightsOver } from './rights.ts'
import type { Screen } from './screen.ts'
import { leaveHosts, openFolder } from './selecting.ts'

/** Connecting to more hosts than this of a folder asks first. */
const CONNECT_UNASKED_MAX = 20

export const openDialog = (screen: Screen, dialog: OpenDialog): void => screen.set({ dialog })

/** Opens a folder, or shows or opens the terminal of a host. */
export function activate(screen: Screen, entry: Group | Host): void {
  if (entry.type === 'group') return openFolder(screen, entry.id)
  const live = screen.live.get(entry.id)
  // A failed terminal is not worth showing again, so such a host gets a new connection, as does
  // one with no terminal.
  if (live && live.state !== 'failed') tabs.focusPane(live.paneId)
  else void openHosts([entry])
}

export function connectFolder(screen: Screen, group: Group): void {
  const hosts = hostsBelow(group.id, screen.library.hosts, screen.library.index)
  // A folder with 20 hosts connects at once; one with 21 asks first.
  if (hosts.length > CONNECT_UNASKED_MAX) openDialog(screen, { kind: 'connectMany', inputs: { hosts } })
  else void openHosts(hosts)
}

export function placeForNew(screen: Screen): Place {
  // The last group of the trail is the open folder. At the top level the trail is empty, and the
  // place then depends on the vaults alone.
  return newItemPlace(screen.result.trail.at(-1), screen.vaults, screen.vaultId)
}

export function newHost(screen: Screen, prefill?: HostPrefill, onSaved?: (host: Host) => void): void {
  // Runs only once the editor has created the host. The list shows it first, then the caller goes
  // on with it, so dismissing the editor triggers neither.
  const onCreated = (host: Host) => {
    showHost(screen, host)
    onSaved?.(host)
  }
  openDialog(screen, { kind: 'hostEditor', inputs: { host: null, place: placeForNew(screen), prefill, onCreated } })
}

export const saveAsHost = (screen: Screen, link: ConnectLink, onSaved: (host: Host) => void): void =>
  newHost(screen, prefillOf(link), onSaved)

/** Opens its folder and selects it, whatever the search hides. */
export function showHost({ set }: Screen, host: Host): void {
  // One patch changes all of this together. The query and tags are cleared because either could
  // hide the host, and anchor and cursor both point to it, so that the next arrow key or range
  // starts there.
  set({
    query: '',
    tagIds: [],
    openGroupId: host.parentGroupId,
    selection: { ids: new Set([host.id]), anchor: host.id },
    cursor: entryKey(host),
  })
}

/** Never in the linked ssh_config group: turning off the link deletes that with all its contents. */
export function newGroup(screen: Screen, parent = screen.result.trail.at(-1)): void {
  // A linked folder counts as no parent, so the group is placed as it would be at the top level.
  const place = newItemPlace(parent && isLinkFolder(screen, parent) ? undefined : parent, screen.vaults, screen.vaultId)
  openDialog(screen, { kind: 'groupEditor', inputs: { group: null, place } })
}

export function importHosts(screen: Screen): void {
  const vaultId = defaultVaultId(screen.vaults, screen.vaultId)
  const vault = screen.vaults.find(({ id }) => id === vaultId)
  // Without a vault to import into, nothing happens.
  if (vault) void importSshConfig(vault)
}

export function importFrom(kind: ImportKind): void {
  // The request is left before the section opens, so that it is already there when the section
  // looks for it.
  requestIntent('importExport', { kind })
  openSettingsSection('importExport')
}

export function edit(screen: Screen, entry: Group | Host): void {
  // The place comes from the entry and not from the open folder, since a search can list entries
  // of other folders.
  const place = { vaultId: entry.vaultId, parentGroupId: entry.parentGroupId }
  if (entry.type === 'host')
    openDialog(screen, {
      kind: 'hostEditor',
      inputs: { host: entry, place, onDeleted: () => leaveHosts(screen, [entry]) },
    })
  else if (!isLinkFolder(screen, entry)) openDialog(screen, { kind: 'groupEditor', inputs: { group: entry, place } })
}

export function askToDeleteHosts(screen: Screen, hosts: readonly Host[]): void {
  // Refuses silently. The Delete key gets here even when no host is selected, so the empty list is
  // an ordinary case.
  if (hosts.length === 0 || !rightsOver(screen, hosts).deletable) return
  openDialog(screen, {
    kind: 'deleteHosts',
    inputs: { ...chosen(screen, hosts), onDeleted: () => leaveHosts(screen, hosts) },
  })
}

export function askToDeleteGroup(screen: Screen, group: Group): void {
  if (isViewOnly(screen.vaults, group.vaultId) || isLinkFolder(screen, group)) return
  openDialog(screen, { kind: 'deleteGroup', inputs: { group } })
}

export function askForGroup(screen: Screen, hosts: readonly Host[]): void {
  openDialog(screen, {
    kind: 'moveToGroup',
    inputs: { ...chosen(screen, hosts), onMove: (left, target) => moveInto(screen, left, target) },
  })
}

export function askForVault(screen: Screen, hosts: readonly Host[], mode: 'move' | 'copy'): void {
  // Both a move and a copy end by leaving these hosts.
  const inputs = { ...chosen(screen, hosts), mode, onDone: () => leaveHosts(screen, hosts) }
  openDialog(screen, { kind: 'moveCopy', inputs })
}

export const editHosts = (screen: Screen, hosts: readonly Host[]): void =>
  openDialog(screen, { kind: 'bulkEdit', inputs: chosen(screen, hosts) })

const chosen = ({ result }: Screen, hosts: readonly Host[]): ChosenHosts => ({
  hosts,
  hidden: hiddenAmong(result, hosts),
})

export function openForHosts(screen: Screen, kind: 'push' | 'pull' | 'installKey', hosts: readonly Host[]): void {
  openDialog(screen, { kind, inputs: { hostIds: hosts.map(({ id }) => id) } })
}

export function manageTags(screen: Screen): void {
  // A deleted tag must also leave the filter, or the list would stay filtered by a tag that no
  // longer exists. The updater reads the current filter, which may have changed since the dialog
  // opened.
  const onDeleted = (tagId: string) => screen.set(({ tagIds }) => ({ tagIds: tagIds.filter((id) => id !== tagId) }))
  openDialog(screen, { kind: 'tags', inputs: { onDeleted } })
}

/** Null is the top level. */
export function dropHosts(screen: Screen, ids: readonly string[], target: Group | null): void {
  // A drag carries only ids, so the hosts are looked up in the library as it is now.
  moveInto(screen, hostsWithIds(screen.library.hosts, new Set(ids)), target)
}

export async function wakeHost(host: Host): Promise<void> {
  const name = hostName(host)
  try {
    await invoke('hosts.wake', { hostId: host.id })
    // Success means that the wake request went out, not that the machine is up.
    toast({ title: i18n.t('hosts:wake.sent', { name }), variant: 'success' })
  } catch (error) {
    notifyError(error, i18n.t('hosts:wake.failed', { name }))
  }
}

export async function copyLink({ link }: Screen, host: Host, form: ShareForm): Promise<void> {
  try {
    const copied = i18n.t(form === 'url' ? 'hosts:share.linkCopied' : 'hosts:share.commandCopied')
    // A host from the ssh config may be reached through a ProxyCommand, which is known only from
    // the link and not from the host's own record.
    const isByCommand = Boolean(linkedHost(link, host.id)?.proxyCommand)
    await copyText(await hostShareText(host, form, isByCommand), copied)
  } catch (error) {
    notifyError(error, i18n.t('hosts:share.failed'))
  }
}

function moveInto(screen: Screen, hosts: readonly Host[], target: Group | null): void {
  // Rights are judged over all the hosts together, so one that may not be moved stops the whole
  // move. View-only vaults refuse silently, while the linked group explains itself in a toast.
  const { viewOnly, linked } = rightsOver(screen, hosts)
  if (hosts.length === 0 || viewOnly || isViewOnly(screen.vaults, target?.vaultId)) return
  if (linked || (target && isLinkFolder(screen, target))) return void toast({ title: i18n.t('hosts:sshConfig.noMove') })

  const targetName = groupPath(target?.id ?? null, screen.library.index) ?? i18n.t('hosts:select.noGroup')
  const move = () => void moveHosts(hosts, target, targetName)
  // Only hosts that change vault need a question. Of 5 hosts with 2 already in the target's vault,
  // 3 are leaving: the dialog counts 3, but `move` still moves all 5. The top level has no vault
  // of its own, so nothing leaves.
  const leaving = target ? hosts.filter(({ vaultId }) => vaultId !== target.vaultId) : []
  if (!target || leaving.length === 0) return move()
  // Looks at all the hosts, not only the leaving ones, to find jump hosts that would stay behind.
  const jumpsLeft = jumpHostsLeft(hosts, { vaultId: target.vaultId, group: target }, screen.library)
  const inputs = { count: leaving.length, jumpsLeft, onConfirm: move }
  // Moving into a team's vault shares the hosts with others, so it asks even when no jump host is
  // left behind.
  const teamVault = screen.vaults.find(({ id, teamId }) => id === target.vaultId && teamId !== null)
  if (teamVault)
    openDialog(screen, { kind: 'confirmSharing', inputs: { ...inputs, hosts: leaving, vaultName: teamVault.name } })
  else if (jumpsLeft.length > 0) openDialog(screen, { kind: 'confirmMove', inputs })
  else move()
}

type ShareForm = 'url' | 'command'

/** Refuses if the text would lead to another machine than the host does. */
async function hostShareText(host: Host, form: ShareForm, isByCommand: boolean): Promise<string> {
  // The route is resolved first, because the host's own address does not tell whether jump hosts
  // or a proxy lie on the way.
  const { target, jump, hasProxy } = await sshRouteTo(host)
  const label = hostName(host)
  if (hasProxy || isByCommand) throw new Error(i18n.t('hosts:share.noText', { label }))
  // Jump hosts fit into a command but not into a link, so only the link is refused for them. A
  // proxy fits into neither.
  if (form === 'url' && jump.length > 0) throw new Error(i18n.t('hosts:share.noLink', { label }))
  return form === 'url' ? hostSshUrl(target) : hostSshCommand(target, jump)
}
