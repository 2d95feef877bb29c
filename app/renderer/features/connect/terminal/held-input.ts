import { platform } from '../../../bridge.ts'
import { isInTerminal, takeKey } from '../../../commands/shortcuts.ts'
import { isEditable, overlayOpen } from '../../../kit/layers/key-target.ts'
import { isAppBlocked } from '../../../state/lock.ts'
import { stopAll } from '../../../state/subscriptions.ts'
import { skipConnectScreen, useConnectProgress } from '../../../workspace/connect-progress.ts'
import { registerTerminalAddon } from '../../../workspace/runtime/addons.ts'
import { typeAheadInto } from '../../../workspace/runtime/input.ts'
import { getController, sessionOfPane } from '../../../workspace/runtime/runtimes.ts'
import { paneStatus, useWorkspaceStatus } from '../../../workspace/status.ts'
import { tabOps } from '../../../workspace/tab-ops.ts'
import { NOTHING_TYPED, NOT_TYPED, type TypeAhead, keepTypeAhead, typeAheadKey } from './type-ahead.ts'

/** By pane id. */
const held = new Map<string, TypeAhead>()

/**
 * Keys typed before the connect screen shows are kept like those typed on it: without its first letters, a command
 * would be a different one. Once the session is up, the first key closes the screen.
 */
export function registerTypeAhead(): () => void {
  addEventListener('keydown', holdEarlyKey, true)
  return stopAll(
    () => removeEventListener('keydown', holdEarlyKey, true),
    registerTerminalAddon({
      order: 0,
      attach: ({ paneId }) => ({
        onKey: ({ key }) => key === 'Escape' && skipScreenOf(paneId),
        onInput(text, origin) {
          if (origin !== 'keyboard') return false
          skipScreenOf(paneId)
          return holdInput(paneId, text)
        },
        dispose: () => dropTypeAhead(paneId),
      }),
    }),
    // A subscription and not an effect of the screen, so that no later key can overtake the kept ones.
    useConnectProgress.subscribe(settleHeldInput),
    useWorkspaceStatus.subscribe(settleHeldInput),
  )
}

/** Whether the pane currently keeps keys for later. `input` is null for a key that cannot be kept. */
export function holdInput(paneId: string, input: string | null): boolean {
  if (fateOfInput(paneId) !== 'hold') return false
  const progress = progressOf(paneId)
  // The person was typing into the shell that is gone: the start of the line is lost, and the new shell is in another
  // folder.
  const isAfterDrop = progress?.reconnect && progress.attempt !== undefined
  held.set(paneId, keepTypeAhead(held.get(paneId) ?? NOTHING_TYPED, isAfterDrop && input === '\r' ? null : input))
  return true
}

export const dropTypeAhead = (paneId: string): void => void held.delete(paneId)

export const skipScreenOf = (paneId: string): boolean => skipConnectScreen(sessionOfPane(paneId) ?? '')

/** Until a new pane has its terminal, the focus is still on a button, in another terminal, or nowhere. */
function holdEarlyKey(event: KeyboardEvent): void {
  const pane = tabOps.focusedPane()
  if (pane?.kind !== 'terminal' || getController(pane.paneId) || !tabOps.isPaneVisible(pane.paneId)) return
  const isForOthers = isAppBlocked() || overlayOpen() || (isEditable(event.target) && !isInTerminal(event.target))
  if (isForOthers || event.defaultPrevented || NOT_TYPED.has(event.key)) return
  if (holdInput(pane.paneId, typeAheadKey(event, platform()))) takeKey(event)
}

function settleHeldInput(): void {
  for (const [paneId, { text }] of held) {
    const fate = fateOfInput(paneId)
    if (fate !== 'hold') held.delete(paneId)
    if (fate === 'type') typeAheadInto(paneId, text)
  }
}

/** Kept keys never become the answer to a question, or input to a later attempt. */
function fateOfInput(paneId: string): 'hold' | 'type' | 'drop' {
  const progress = progressOf(paneId)
  const stand = progress?.phase ?? paneStatus(paneId).state
  if (stand === 'ready') return 'type'
  return !progress?.wait && ['idle', 'connecting', 'authenticating'].includes(stand) ? 'hold' : 'drop'
}

const progressOf = (paneId: string) => useConnectProgress.getState().byId[sessionOfPane(paneId) ?? '']
