import type { InvokeAnswer } from '#contract/ipc/invoke'
import type { QuickTarget } from '#core-model/connect/session-request'
import { internalError, isVelmarchError } from '#core-model/errors'
import { shownName } from '#core-model/text/shown-name'
import { invoke } from '../../bridge.ts'
import { currentSettings, patchSettings, useSettings } from '../../state/settings.ts'
import { ignoreFailure } from '../../state/subscriptions.ts'
import { setConnectOwner } from '../connect-progress.ts'
import { type FsTarget, isRunning, transfers, usesChannel } from './transfers.ts'

interface Remote {
  label: string
  /** The id of a pane that needs a channel of its own. Without it, all panes with this target share one. */
  connectionId?: string
  asRoot?: boolean
}

/** A session without a host or an address cannot be replaced by a connection of the pane's own. */
export type RemoteTarget =
  | (Remote & { kind: 'host'; hostId: string; quick?: undefined })
  | (Remote & { kind: 'session'; sessionId: string; hostId?: string; quick?: QuickTarget })
  | (Remote & { kind: 'quick'; quick: QuickTarget; connectionId: string; hostId?: undefined })

/** The target of one side of a file browser. */
export type PaneTarget = { kind: 'none' } | { kind: 'local' } | RemoteTarget

export interface OpenedTarget {
  fsTarget: FsTarget
  home: string
  transport: 'local' | 'sftp' | 'scp'
  asRoot: boolean
}

/** A channel and the panes that use it. The last one closes it. */
interface Hold {
  target: RemoteTarget
  owners: Set<string>
  opening?: Promise<OpenedTarget>
  sftpId?: string
}

export const LOCAL = { kind: 'local' } as const

const holds = new Map<string, Hold>()

export const isRemote = (target: PaneTarget): target is RemoteTarget =>
  target.kind === 'host' || target.kind === 'session' || target.kind === 'quick'

/** As in `scp`, since several hosts may have the same path: "North · web:/srv". */
export const shownPlace = (target: PaneTarget, path: string): string =>
  isRemote(target) ? `${target.label}:${shownName(path)}` : shownName(path)

function paneTargetKey(target: PaneTarget): string {
  if (!isRemote(target)) return target.kind
  const id = target.kind === 'session' ? target.sessionId : target.hostId
  return [target.kind, id, target.connectionId, target.asRoot && 'root'].filter(Boolean).join(':')
}

/** Only what a file pane connects itself has progress to show. */
export const sftpProgressIdOf = (target: PaneTarget): string | undefined =>
  isRemote(target) && (target.hostId || target.quick) ? `sftp:${paneTargetKey(target)}` : undefined

export const sftpIdOf = (target: FsTarget | null): string | null => (target?.kind === 'sftp' ? target.sftpId : null)
export const fsTargetsEqual = (a: FsTarget, b: FsTarget): boolean => sftpIdOf(a) === sftpIdOf(b)

/** All callers with the same target share a channel. */
export async function openPaneTarget(target: PaneTarget, owner?: string): Promise<OpenedTarget> {
  if (target.kind === 'none') throw internalError('VALIDATION', 'No target chosen')
  if (target.kind === 'local') {
    const { path } = await invoke('fs.home', { target: LOCAL })
    return { fsTarget: LOCAL, home: path, transport: 'local', asRoot: false }
  }
  const key = paneTargetKey(target)
  const hold = holds.get(key) ?? { target, owners: new Set() }
  holds.set(key, hold)
  if (owner) hold.owners.add(owner)
  return (hold.opening ??= open(hold, owner ?? key))
}

/**
 * Forgets a failed channel, so that the next `openPaneTarget` opens a new one for the same owners. If another owner has
 * already replaced the `failed` one, that channel and its transfers stay.
 */
export function forgetPaneTarget(target: PaneTarget, failed: FsTarget | null): void {
  const hold = holds.get(paneTargetKey(target))
  if (!hold?.sftpId || hold.sftpId !== sftpIdOf(failed)) return
  holds.set(paneTargetKey(target), { target: hold.target, owners: hold.owners })
  closeChannel(hold.sftpId)
}

export function releasePaneTarget(owner: string | undefined, target: PaneTarget): void {
  const hold = holds.get(paneTargetKey(target))
  if (!hold || (owner && !hold.owners.delete(owner)) || hold.owners.size > 0) return
  holds.delete(paneTargetKey(target))
  if (hold.sftpId) closeChannel(hold.sftpId)
  // An attempt that nobody waits for must not ask for a password.
  cancelConnect(target)
}

/** Cancels a running attempt, and closes its connect screen. */
export function cancelConnect(target: PaneTarget): void {
  const id = sftpProgressIdOf(target)
  if (!id) return
  setConnectOwner(id, null)
  ignoreFailure(invoke('session.cancelConnect', { id }))
}

export function releasePaneChannels(owner: string): void {
  for (const { target } of holds.values()) releasePaneTarget(owner, target)
}

/** The channels that would close with these owners. */
export function paneChannels(...closing: string[]): string[] {
  return [...holds.values()].flatMap(({ owners, sftpId }) =>
    sftpId && owners.size > 0 && [...owners].every((owner) => closing.includes(owner)) ? sftpId : [],
  )
}

/** Cancels its transfers first, which would otherwise end with an error. */
function closeChannel(sftpId: string): void {
  const running = transfers.list().filter((item) => isRunning(item) && usesChannel(item, sftpId))
  const cancels = running.map(({ xferId }) => transfers.cancel(xferId))
  ignoreFailure(Promise.allSettled(cancels).then(() => invoke('sftp.close', { sftpId })))
}

export const getRememberedPath = (hostId: string): string | undefined => currentSettings().lastSftpPaths[hostId]?.remote

export function setRememberedPath(hostId: string, remote: string): void {
  if (getRememberedPath(hostId) === remote) return
  const settings = currentSettings()
  const lastSftpPaths = { ...settings.lastSftpPaths, [hostId]: { ...settings.lastSftpPaths[hostId], remote } }
  // Updated before saving, because the other pane may save its own folder meanwhile.
  useSettings.setState({ settings: { ...settings, lastSftpPaths } })
  ignoreFailure(patchSettings({ lastSftpPaths }))
}

async function open(hold: Hold, owner: string): Promise<OpenedTarget> {
  const { target } = hold
  const progressId = sftpProgressIdOf(target)
  if (progressId) setConnectOwner(progressId, owner)
  try {
    const { sftpId, home, transport = 'sftp', asRoot = false } = await openChannel(target)
    if (holds.get(paneTargetKey(target)) === hold) hold.sftpId = sftpId
    else closeChannel(sftpId)
    return { fsTarget: { kind: 'sftp', sftpId }, home, transport, asRoot }
  } catch (error) {
    hold.opening = undefined
    throw error
  }
}

async function openChannel(target: RemoteTarget): Promise<InvokeAnswer<'sftp.open'>> {
  const { hostId, quick, asRoot } = target
  const rights = asRoot && { asRoot }
  const address = hostId ? { hostId } : quick && { quick }
  if (target.kind === 'session')
    try {
      return await invoke('sftp.open', { sessionId: target.sessionId, ...rights })
    } catch (error) {
      const isSessionGone = isVelmarchError(error, 'NOT_FOUND') || isVelmarchError(error, 'NOT_CONNECTED')
      if (!isSessionGone || !address) throw error
    }
  return invoke('sftp.open', { ...address!, progressId: sftpProgressIdOf(target), ...rights })
}
