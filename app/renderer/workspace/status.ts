import { useSyncExternalStore } from 'react'
import { create } from 'zustand'
import { useShallow } from 'zustand/react/shallow'
import type { EventPayload } from '#contract/ipc/messages'
import { faultOf } from '#core-model/connect/connect-fault'
import type { ConnectFault } from '#core-model/connect/connect-progress'
import { isVelmarchError, messageOf } from '#core-model/errors'
import { asksForPassword } from '#core-model/terminal/last-line'
import { errorText } from '../format/connect.ts'
import { without } from '../state/without.ts'

type SessionStateEvent = EventPayload<'session.state'>

export interface PaneStatus {
  /** "disconnected" waits until the person connects it. */
  state: SessionStateEvent['state'] | 'idle' | 'disconnected'
  /** There was output while the pane was hidden. */
  unread: boolean
  /** The last line asks for a password. */
  awaitingInput: boolean
  /** The connection waits for the answer to a question. */
  asking?: boolean
  /** A command is running, according to the shell's marks. */
  running?: boolean
  /** The shell's current folder, if it reports that. */
  cwd?: string
  /** The folder in which the shell has started, until the person has left it. Empty after that. */
  startedIn?: string
  /** The folder to return to: the saved one, until the person has gone to another. */
  workFolder?: string
  remoteTitle?: string
  attempt?: number
  /** The first, quick attempts to reconnect have failed; from now on they are less frequent. */
  steady?: boolean
  error?: { code: number | string; message: string; kind?: string; fault?: ConnectFault }
  connectedAt?: number
  endedAt?: number
  exitCode?: number
  exitSignal?: string
  byUser?: boolean
}

interface WorkspaceStatus {
  panes: Record<string, PaneStatus>
  sessionToPane: Record<string, string>
  /** Restored panes that are not connected yet. */
  pendingConnect: Record<string, true>
  /** The latest state of sessions without a pane, since an event may arrive before the answer to "session.open". */
  early: Record<string, SessionStateEvent>
}

/** Worst first. */
const DOTS = ['error', 'awaiting', 'unread', 'connecting', 'ready'] as const
export type StatusDot = (typeof DOTS)[number] | 'none'

/** The text for each state of a session. */
export const STATE_WORDS = {
  idle: 'connecting',
  connecting: 'connecting',
  authenticating: 'connecting',
  ready: 'connected',
  reconnecting: 'reconnecting',
  error: 'failed',
  closed: 'closed',
  disconnected: 'closed',
} as const

const IDLE: PaneStatus = { state: 'idle', unread: false, awaitingInput: false }

/** States of other windows' sessions are never used. This is more than can be open at once: 32 tabs of 16 panes. */
const EARLY_MAX = 512

/** Titles and folders change on the screen this often at most. */
const REPORT_MS = 100

export const useWorkspaceStatus = create<WorkspaceStatus>(() => ({
  panes: {},
  sessionToPane: {},
  pendingConnect: {},
  early: {},
}))
const { getState, setState } = useWorkspaceStatus

export const paneStatus = (paneId: string): PaneStatus => getState().panes[paneId] ?? IDLE
export const usePaneStatus = (paneId: string): PaneStatus => useWorkspaceStatus(({ panes }) => panes[paneId] ?? IDLE)
/** Only a connected session accepts input. */
export const useIsConnected = (paneId: string | undefined): boolean =>
  useWorkspaceStatus(({ panes }) => panes[paneId ?? '']?.state === 'ready')
export const useIsAnyConnected = (): boolean =>
  useWorkspaceStatus(({ panes }) => Object.values(panes).some(({ state }) => state === 'ready'))
export const useConnectedPanes = (): string[] =>
  useWorkspaceStatus(useShallow(({ panes }) => Object.keys(panes).filter((paneId) => panes[paneId]?.state === 'ready')))
export const paneOfSession = (sessionId: string): string | undefined => getState().sessionToPane[sessionId]

/**
 * For titles and folders, which a program may report with each line that it prints: drawn that often, they would hold up
 * the echo of keys in another terminal.
 */
export const useReported = (read: (status: WorkspaceStatus) => string | undefined): string | undefined =>
  useSyncExternalStore(subscribeCalmly, () => read(getState()))

function subscribeCalmly(notify: () => void): () => void {
  let timer: number | undefined
  const stop = useWorkspaceStatus.subscribe(() => {
    timer ??= window.setTimeout(() => {
      timer = undefined
      notify()
    }, REPORT_MS)
  })
  return () => {
    stop()
    clearTimeout(timer)
  }
}

/** Does not notify subscribers if nothing changes, because this is called for every chunk of output. */
export function patchPane(paneId: string, patch: Partial<PaneStatus>): void {
  const status = paneStatus(paneId)
  if ((Object.keys(patch) as (keyof PaneStatus)[]).every((field) => patch[field] === status[field])) return
  setState(({ panes }) => ({ panes: { ...panes, [paneId]: { ...status, ...patch } } }))
}

export const enterFolder = (paneId: string, cwd: string): void => patchPane(paneId, entered(paneStatus(paneId), cwd))

/** A new shell starts in its own folder, and returns to the saved one only later or not at all. */
function entered(status: PaneStatus, cwd: string): Partial<PaneStatus> {
  const { startedIn = cwd } = status
  return cwd === startedIn ? { cwd, startedIn } : { cwd, startedIn: '', workFolder: cwd }
}

export function failPane(paneId: string, error: unknown): void {
  const code = isVelmarchError(error) ? error.code : 'ERROR'
  patchPane(paneId, {
    state: 'error',
    error: { code, kind: code, message: messageOf(error), fault: faultOf(Object(error)) },
  })
}

export function applySessionState(event: SessionStateEvent): void {
  const paneId = paneOfSession(event.sessionId)
  if (paneId) return applyEvent(paneId, event)
  const others = Object.entries(without(getState().early, event.sessionId)).slice(1 - EARLY_MAX)
  setState({ early: Object.fromEntries([...others, [event.sessionId, event]]) })
}

export function applyEvent(paneId: string, event: SessionStateEvent): void {
  const { state, error, cwd, title, attempt } = event
  const patch: Partial<PaneStatus> = { state, steady: event.steady === true }
  if (cwd !== undefined) Object.assign(patch, entered(paneStatus(paneId), cwd))
  if (title !== undefined) patch.remoteTitle = title
  if (attempt !== undefined) patch.attempt = attempt

  const hasEnded = state === 'closed' || state === 'error'
  if (hasEnded) {
    const endedAt = event.endedAt ?? Date.now()
    const { exitCode, exitSignal } = event
    Object.assign(patch, { awaitingInput: false, endedAt, exitCode, exitSignal, byUser: false })
  } else if (state === 'ready' || state === 'connecting') {
    for (const key of ['error', 'endedAt', 'exitCode', 'exitSignal', 'byUser'] as const) patch[key] = undefined
  }
  if (state !== 'ready') patch.running = false
  if (hasEnded || state === 'connecting') patch.connectedAt = undefined
  if (state !== 'ready') patch.startedIn = undefined
  if (state === 'ready' && paneStatus(paneId).state !== 'ready') patch.connectedAt = Date.now()
  if (error) patch.error = { code: error.code, message: errorText(error), kind: error.kind, fault: faultOf(error) }
  patchPane(paneId, patch)
}

export function bindSession(paneId: string, sessionId: string): void {
  const { early, sessionToPane } = getState()
  setState({ sessionToPane: { ...sessionToPane, [sessionId]: paneId }, early: without(early, sessionId) })
  if (early[sessionId]) applyEvent(paneId, early[sessionId])
}

export function unbindSession(sessionId: string): void {
  setState(({ sessionToPane }) => ({ sessionToPane: without(sessionToPane, sessionId) }))
}

export function markOutput(paneId: string, line: string, visible: boolean): void {
  patchPane(paneId, { awaitingInput: asksForPassword(line), ...(!visible && { unread: true }) })
}

export const markAnswered = (paneId: string): void => patchPane(paneId, { awaitingInput: false })
export const markSeen = (paneId: string): void => patchPane(paneId, { unread: false })

export function setPendingConnect(paneId: string, pending: boolean): void {
  const { pendingConnect } = getState()
  setState({ pendingConnect: pending ? { ...pendingConnect, [paneId]: true } : without(pendingConnect, paneId) })
  if (pending) patchPane(paneId, { state: 'disconnected' })
}

export function forgetPane(paneId: string): void {
  setState(({ panes, pendingConnect, sessionToPane }) => ({
    panes: without(panes, paneId),
    pendingConnect: without(pendingConnect, paneId),
    sessionToPane: Object.fromEntries(Object.entries(sessionToPane).filter(([, bound]) => bound !== paneId)),
  }))
}

export function statusDot({ state, error, awaitingInput, asking, unread }: PaneStatus = IDLE): StatusDot {
  // A shell that exits, or a session that the person closed, is no error.
  if (state === 'error' || (state === 'closed' && error)) return 'error'
  if (awaitingInput || asking) return 'awaiting'
  if (unread) return 'unread'
  if (state === 'connecting' || state === 'authenticating' || state === 'reconnecting') return 'connecting'
  return state === 'ready' ? 'ready' : 'none'
}

export const worstDot = (dots: StatusDot[]): StatusDot => DOTS.find((dot) => dots.includes(dot)) ?? 'none'
