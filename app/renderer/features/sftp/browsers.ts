import { create } from 'zustand'
import { on } from '../../bridge.ts'
import { reportError } from '../../kit/layers/toast.ts'
import { onAppUnblocked } from '../../state/lock.ts'
import { stopAll } from '../../state/subscriptions.ts'
import { without } from '../../state/without.ts'
import { useFileConnections } from '../../workspace/files/connections.ts'
import {
  LOCAL,
  type PaneTarget,
  fsTargetsEqual,
  isRemote,
  releasePaneChannels,
  sftpIdOf,
} from '../../workspace/files/targets.ts'
import { type FsTarget, type TransferItem, onTransferDone } from '../../workspace/files/transfers.ts'
import { sftpLabel } from '../../workspace/open-sftp.ts'
import {
  type Panes,
  type SftpPane,
  type TerminalPane,
  type TerminalSpec,
  isWaitingForFiles,
} from '../../workspace/panes.ts'
import { paneStatus, useWorkspaceStatus } from '../../workspace/status.ts'
import { useTabsStore } from '../../workspace/tabs-store.ts'
import { tabs } from '../../workspace/tabs.ts'
import { PaneModel, usePane } from './pane/pane-model.ts'
import type { SftpPaneState } from './pane/pane-state.ts'

/** The two sides of one SFTP pane. They exist as long as the pane, even while its tab is hidden. */
export interface Browser {
  left: PaneModel
  right: PaneModel
  /** The latest record of the pane. */
  record: SftpPane
}

/** By the id of the SFTP pane. */
export const useBrowsers = create<Record<string, Browser>>(() => ({}))

/** The terminal that was opened to reconnect to the machine, for each SFTP pane whose session has ended. */
const awaitingSession = new Map<string, string>()

export const filePanes = (): PaneModel[] =>
  Object.values(useBrowsers.getState()).flatMap(({ left, right }) => [left, right])

export function otherPane({ owner, side }: PaneModel): PaneModel | undefined {
  return useBrowsers.getState()[owner]?.[side === 'left' ? 'right' : 'left']
}

/** What the other pane of the browser shows. */
export function useOtherKind(pane: PaneModel): 'none' | 'local' | 'remote' {
  return usePane(otherPane(pane) ?? pane, ({ target }) => (isRemote(target) ? 'remote' : target.kind))
}

export function showsTarget({ state: { fsTarget } }: PaneModel, target: FsTarget): boolean {
  return fsTarget !== null && fsTargetsEqual(fsTarget, target)
}

export function followSftpPanes(): () => void {
  syncPanes()
  return stopAll(
    useTabsStore.subscribe(({ panes }, before) => panes !== before.panes && syncPanes()),
    useWorkspaceStatus.subscribe(attachAwaitedSessions),
    onTransferDone(refreshAfter),
    on('sftp.state', showState),
    onAppUnblocked(refreshFailed),
    () => Object.keys(useBrowsers.getState()).forEach(closeBrowser),
  )
}

/** Opens a terminal to the session that the pane came from. The pane uses that session once it is ready. */
export function connectAgain(paneId: string, origin: TerminalSpec): void {
  const awaited = awaitingSession.get(paneId)
  if (awaited) return tabs.focusPane(awaited)
  try {
    awaitingSession.set(paneId, tabs.openSession(origin))
  } catch (error) {
    reportError(error)
  }
}

export function terminalOfSession(panes: Panes, sessionId: string | null): TerminalPane | undefined {
  const terminals = Object.values(panes).filter((pane) => pane.kind === 'terminal')
  return sessionId ? terminals.find((pane) => pane.sessionId === sessionId) : undefined
}

export function useSessionLive(sessionId: string | null): boolean {
  const paneId = useTabsStore(({ panes }) => terminalOfSession(panes, sessionId)?.paneId)
  const state = useWorkspaceStatus(({ panes }) => paneId && panes[paneId]?.state)
  return paneId !== undefined && state !== 'closed' && state !== 'error' && state !== 'disconnected'
}

/** Reading the folder again fails once the channel is lost, and the pane then offers to reconnect. */
function showState({ sftpId, isReturning = false }: { sftpId: string; isReturning?: boolean | undefined }): void {
  for (const pane of filePanes()) {
    if (sftpIdOf(pane.state.fsTarget) !== sftpId) continue
    pane.dispatch({ type: 'returning', isReturning })
    void pane.refresh()
  }
}

/** What was to be read under the lock was refused. */
function refreshFailed(): void {
  for (const pane of filePanes()) if (pane.state.error !== null) void pane.refresh()
}

/** Even a cancelled transfer leaves files. After an error, either side may be the one that lost its connection. */
function refreshAfter({ status, src, dst }: TransferItem): void {
  const ends = status === 'failed' ? [src, dst] : [dst]
  for (const pane of filePanes()) if (ends.some(({ target }) => showsTarget(pane, target))) void pane.refresh()
}

function syncPanes(): void {
  const { panes } = useTabsStore.getState()
  for (const paneId of Object.keys(useBrowsers.getState())) if (!panes[paneId]) closeBrowser(paneId)
  for (const pane of Object.values(panes)) {
    if (pane.kind === 'sftp' && !pane.picker && !isWaitingForFiles(pane)) syncBrowser(pane)
  }
  attachAwaitedSessions()
}

function syncBrowser(record: SftpPane): void {
  const { paneId } = record
  const known = useBrowsers.getState()[paneId]
  if (known?.record === record) return
  const { left, right } = known ?? { left: new PaneModel(paneId, 'left'), right: new PaneModel(paneId, 'right') }
  useBrowsers.setState({ [paneId]: { left, right, record } })
  if (!known) {
    left.show(LOCAL)
    right.store.subscribe((state) => reportConnection(paneId, state))
  }

  const isSameHost = known?.record.hostId === record.hostId
  if (isSameHost && known.record.sessionId === record.sessionId)
    right.dispatch({ type: 'relabel', label: sftpLabel(record.title) })
  else right.replace(targetOf(record), isSameHost ? right.lastPath : undefined)
}

function reportConnection(paneId: string, { fsTarget, status, isChannelLost }: SftpPaneState): void {
  const ended = status === 'error' ? 'failed' : 'closed'
  const state = isChannelLost ? 'closed' : fsTarget ? 'connected' : status === 'connecting' ? 'connecting' : ended
  if (useFileConnections.getState()[paneId] !== state) useFileConnections.setState({ [paneId]: state })
}

function closeBrowser(paneId: string): void {
  const { left, right } = useBrowsers.getState()[paneId]!
  useBrowsers.setState((browsers) => without(browsers, paneId), true)
  awaitingSession.delete(paneId)
  left.dispose()
  right.dispose()
  useFileConnections.setState((states) => without(states, paneId), true)
  releasePaneChannels(paneId)
}

function attachAwaitedSessions(): void {
  for (const [paneId, terminalId] of awaitingSession) {
    const terminal = tabs.getPane(terminalId)
    if (terminal?.kind !== 'terminal') awaitingSession.delete(paneId)
    else if (terminal.sessionId && paneStatus(terminalId).state === 'ready') {
      // First, because attaching changes the store and so calls this listener again.
      awaitingSession.delete(paneId)
      tabs.attachSession(paneId, terminal.sessionId)
      tabs.focusPane(paneId)
    }
  }
}

function targetOf({ paneId, title, hostId, sessionId, origin }: SftpPane): PaneTarget {
  const own = { label: sftpLabel(title), connectionId: paneId }
  const quick = origin && 'quick' in origin.target && { quick: origin.target.quick }
  if (sessionId) return { kind: 'session', sessionId, ...own, ...(hostId ? { hostId } : quick) }
  if (hostId) return { kind: 'host', hostId, ...own }
  return quick ? { kind: 'quick', ...quick, ...own } : { kind: 'none' }
}
