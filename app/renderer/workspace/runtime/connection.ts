import { isVelmarchError, messageOf } from '#core-model/errors'
import type { SessionTarget } from '#core-model/connect/session-request'
import { invoke } from '../../bridge.ts'
import { i18n } from '../../i18n/i18n.ts'
import { toast } from '../../kit/layers/toast.ts'
import { usePromptsStore } from '../../state/prompts.ts'
import { currentSettings } from '../../state/settings.ts'
import { stopAll } from '../../state/subscriptions.ts'
import { shellOf } from '../local-shells.ts'
import { hostIdOf, isWaitingForFiles, sessionIdOf } from '../panes.ts'
import { takeRestoreSpec } from '../restore-specs.ts'
import {
  bindSession,
  failPane,
  paneStatus,
  patchPane,
  setPendingConnect,
  unbindSession,
  useWorkspaceStatus,
} from '../status.ts'
import { tabOps } from '../tab-ops.ts'
import { useTabsStore } from '../tabs-store.ts'
import { tabs } from '../tabs.ts'
import { sendSize } from './input.ts'
import { loadHostOverrides } from './look.ts'
import { ensureRuntime } from './runtime.ts'
import { logger, sessionOfPane } from './runtimes.ts'

/**
 * Pending openings by pane id. One that is no longer in here was cancelled, and must not connect its session to the
 * pane.
 */
const openings = new Map<string, symbol>()

/** Opens a new session. Settles when that exists, not when the host is reached; an error becomes the pane's status. */
export async function connect(paneId: string): Promise<void> {
  const pane = tabs.getPane(paneId)
  if (pane?.kind !== 'terminal' || openings.has(paneId)) return
  const opening = Symbol(paneId)
  const isWanted = () => openings.get(paneId) === opening && tabs.getPane(paneId) !== undefined
  openings.set(paneId, opening)
  setPendingConnect(paneId, false)
  patchPane(paneId, { state: 'connecting', error: undefined, attempt: undefined, byUser: undefined })

  try {
    const { protocol, tmuxSession } = pane.spec
    const [runtime, target] = await Promise.all([ensureRuntime(paneId), checkedLocalShell(pane.spec.target)])
    // The host's character set must be known before its first output.
    if (runtime) await loadHostOverrides(runtime)
    if (!runtime || !isWanted()) return
    // The text of the last session stays, and its last line may be a prompt.
    runtime.ctl.startOver(protocol === 'mosh')
    const { cols, rows } = runtime.ctl.raw
    const tmux = protocol === 'ssh' && tmuxSession ? { tmuxSession } : {}
    const { sessionId } = await invoke('session.open', { target, protocol, cols, rows, paneId, ...tmux })
    if (!isWanted()) return closeSession(sessionId)
    tabs.attachSession(paneId, sessionId)
    bindSession(paneId, sessionId)
    if (cols !== runtime.ctl.raw.cols || rows !== runtime.ctl.raw.rows) sendSize(paneId)
    enterSavedFolder(paneId, sessionId)
  } catch (error) {
    if (isWanted()) failPane(paneId, error)
  } finally {
    if (openings.get(paneId) === opening) openings.delete(paneId)
  }
}

/** Reconnects the same session. It is replaced by a new one only if the main process no longer knows it. */
export async function reconnect(paneId: string): Promise<void> {
  const sessionId = sessionOfPane(paneId)
  if (!sessionId) return connect(paneId)
  // An old notification may offer it. No event would follow that ends the state below.
  if (paneStatus(paneId).state === 'ready') return
  patchPane(paneId, { state: 'reconnecting', error: undefined, attempt: undefined })
  try {
    await invoke('session.reconnect', { sessionId })
  } catch (error) {
    if (sessionOfPane(paneId) !== sessionId) return
    // The event of a failed attempt has more details than this error.
    const { state, error: told } = paneStatus(paneId)
    if (state === 'closed' || told) return
    if (!isVelmarchError(error, 'NOT_FOUND')) return failPane(paneId, error)
    logger.info('session.reconnect failed; opening a new session')
    return connectAnew(paneId)
  }
}

/** With a new session: the old one keeps the target that it was opened with. */
export function connectAnew(paneId: string): Promise<void> {
  const sessionId = sessionOfPane(paneId)
  if (sessionId) release(paneId, sessionId)
  return connect(paneId)
}

/**
 * Connects every restored pane that is still waiting. Several of one machine wait for the first of them, and its files
 * for a terminal: the password that it may ask for is then known to all.
 */
export function reconnectAll(): void {
  const { getState } = useWorkspaceStatus
  const terminals = tabOps.inViewFirst(Object.keys(getState().pendingConnect))
  const machineOf = (paneId: string) => {
    const pane = tabs.getPane(paneId)
    return pane?.kind === 'terminal' ? JSON.stringify(pane.spec.target) : paneId
  }
  for (const [first, ...others] of Map.groupBy(terminals, machineOf).values()) {
    void connect(first!)
    void readySession(first!).then(() => {
      for (const paneId of others) if (getState().pendingConnect[paneId]) void connect(paneId)
    })
  }
  for (const { paneId, hostId } of Object.values(useTabsStore.getState().panes).filter(isWaitingForFiles)) {
    const terminal = terminals.find((id) => hostIdOf(tabs.getPane(id)!) === hostId)
    if (terminal) void readySession(terminal).then(() => connectFiles(paneId))
    else connectFiles(paneId)
  }
}

function connectFiles(paneId: string): void {
  const pane = tabs.getPane(paneId)
  if (isWaitingForFiles(pane)) tabs.retargetSftp(paneId, pane.hostId)
}

/** Null if the attempt fails or the pane is closed first. */
export function readySession(paneId: string): Promise<string | null> {
  return new Promise((resolve) => {
    const stop = stopAll(useTabsStore.subscribe(check), useWorkspaceStatus.subscribe(check))
    function check(): void {
      const pane = tabs.getPane(paneId)
      const { state } = paneStatus(paneId)
      const sessionId = state === 'ready' ? sessionIdOf(pane) : null
      if (pane && !sessionId && state !== 'error' && state !== 'closed') return
      stop()
      resolve(sessionId)
    }
    check()
  })
}

/** Closes the session but keeps the pane. */
export function disconnect(paneId: string): void {
  const sessionId = sessionOfPane(paneId)
  openings.delete(paneId)
  if (sessionId) release(paneId, sessionId)
  patchPane(paneId, {
    state: 'closed',
    byUser: true,
    endedAt: Date.now(),
    error: undefined,
    connectedAt: undefined,
    exitCode: undefined,
    exitSignal: undefined,
    awaitingInput: false,
    asking: false,
    running: false,
  })
}

export function closeSession(sessionId: string): void {
  usePromptsStore.getState().withdraw(sessionId)
  invoke('session.close', { sessionId }).catch((error: unknown) =>
    logger.info('session.close failed', { error: messageOf(error) }),
  )
}

/** Detached first, so that the session's last event does not reach the pane. */
function release(paneId: string, sessionId: string): void {
  unbindSession(sessionId)
  tabs.attachSession(paneId, null)
  closeSession(sessionId)
}

function enterSavedFolder(paneId: string, sessionId: string): void {
  const saved = takeRestoreSpec(paneId)
  const pane = tabs.getPane(paneId)
  if (!saved || !pane) return
  // The host may have moved to another vault since.
  const hostId = hostIdOf(pane) ?? saved.hostId
  invoke('workspace.restorePane', { sessionId, pane: { ...saved, hostId } }).catch((error: unknown) =>
    logger.warn('workspace.restorePane failed', { error: messageOf(error) }),
  )
}

/**
 * A workspace from another device may name any program, so only shells that were found or chosen on this computer are
 * started.
 */
async function checkedLocalShell(target: SessionTarget): Promise<SessionTarget> {
  if (!('local' in target)) return target
  const { shell, ...local } = target.local
  if (!shell || shell === currentSettings().localShellPath) return target
  const { shells } = await invoke('terminal.shells')
  if (shellOf(shell, shells)) return target
  toast({
    title: i18n.t('terminal:restore.shellRefusedTitle'),
    description: i18n.t('terminal:restore.shellRefusedBody', { shell }),
  })
  return { local }
}
