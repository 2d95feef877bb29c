import { type ConnectProgress, isAutomaticReconnect } from '#core-model/connect/connect-progress'
import { platform } from '../../../bridge.ts'
import { isInTerminal, takeKey } from '../../../commands/shortcuts.ts'
import { isEditable, overlayOpen } from '../../../kit/layers/key-target.ts'
import { mustWait } from '../../../kit/layers/keyboard.ts'
import { isAppBlocked } from '../../../state/lock.ts'
import { type Prompt, promptProgressId, usePromptsStore } from '../../../state/prompts.ts'
import { stopAll } from '../../../state/subscriptions.ts'
import { skipConnectScreen, useConnectProgress } from '../../../workspace/connect-progress.ts'
import { registerTerminalAddon } from '../../../workspace/runtime/addons.ts'
import { targetsOf, typeAheadInto, writeTo } from '../../../workspace/runtime/input.ts'
import { getController, sessionOfPane } from '../../../workspace/runtime/runtimes.ts'
import { paneStatus, useWorkspaceStatus } from '../../../workspace/status.ts'
import { tabOps } from '../../../workspace/tab-ops.ts'
import { tabOfPane } from '../../../workspace/tabs-store.ts'
import { tabs } from '../../../workspace/tabs.ts'
import { NOT_TYPED, type TypeAhead, keepTypeAhead, typeAheadKey } from './type-ahead.ts'

/** Stands for a key that has no text. */
const LOST_KEY = ' '
interface Held {
  text: TypeAhead
  /** Whether the tab was broadcasting when these lines were begun. Otherwise they are for this terminal only. */
  isShared: boolean
}

/** By pane id. */
const held = new Map<string, Held[]>()
/** Waits for an answer that has been given. The main process ends them a moment later. */
const answered = new WeakSet<object>()

/**
 * Keys typed before the connect screen shows are kept like those typed on it: without its first letters, a command
 * would be a different one. Once the session is up, the first key closes the screen.
 */
export function registerTypeAhead(): () => void {
  addEventListener('keydown', onKeyDown, true)
  return stopAll(
    () => removeEventListener('keydown', onKeyDown, true),
    registerTerminalAddon({
      order: 0,
      attach: ({ paneId }) => ({
        onKey: ({ key }) => key === 'Escape' && skipScreenOf(paneId),
        onInput(text, origin) {
          if (origin !== 'keyboard') return false
          skipScreenOf(paneId)
          return holdInput(paneId, text)
        },
        dispose: () => void held.delete(paneId),
      }),
    }),
    usePromptsStore.subscribe(followAnswers),
    // A subscription and not an effect of the screen, so that no later key can overtake the kept ones.
    useConnectProgress.subscribe(settleHeldInput),
    useWorkspaceStatus.subscribe(settleHeldInput),
  )
}

/**
 * Whether the pane keeps the key for later. `input` is null for a key that cannot be kept. From then on the main process
 * gets the keys, and drops them with the rest of their line.
 */
export function holdInput(paneId: string, input: string | null): boolean {
  if (!isHolding(paneId)) return false
  const parts = held.get(paneId) ?? []
  const isShared = tabOfPane(paneId)?.broadcast === true
  let last = parts.at(-1)
  if (!last || (last.isShared !== isShared && isLineStart(last.text))) parts.push((last = { text: '', isShared }))
  last.text = keepTypeAhead(last.text, input)
  held.set(paneId, last.text === null ? [last] : parts)
  if (last.text === null) writeTo(targetsOf([paneId]), input ?? LOST_KEY)
  return true
}

export const skipScreenOf = (paneId: string): boolean => skipConnectScreen(sessionOfPane(paneId) ?? '')

function onKeyDown(event: KeyboardEvent): void {
  const pane = tabOps.focusedPane()
  if (mustWait(event) || pane?.kind !== 'terminal' || !tabOps.isPaneVisible(pane.paneId)) return
  if (getController(pane.paneId)) noteLostKey(pane.paneId, event)
  else holdEarlyKey(pane.paneId, event)
}

/** Until a new pane has its terminal, the focus is still on a button, in another terminal, or nowhere. */
function holdEarlyKey(paneId: string, event: KeyboardEvent): void {
  const isForOthers = isAppBlocked() || overlayOpen() || (isEditable(event.target) && !isInTerminal(event.target))
  if (isForOthers || event.defaultPrevented || NOT_TYPED.has(event.key)) return
  if (holdInput(paneId, typeAheadKey(event, platform()))) takeKey(event)
}

/**
 * While a dropped session reconnects, a box over the terminal has the focus. The main process has to know that somebody
 * is typing on: the rest of that text must not reach the next shell.
 */
function noteLostKey(paneId: string, event: KeyboardEvent): void {
  const { target } = event
  const progress = progressOf(paneId)
  // While the connection asks something, the keys may be the answer.
  if (!hasDropped(progress) || progress?.phase === 'ready' || progress?.wait || !(target instanceof Element)) return
  const isOverTerminal = target.closest('[data-terminal-surface]') && !isInTerminal(target) && !isEditable(target)
  const input = isOverTerminal && !target.closest('button') && typeAheadKey(event, platform())
  if (input) typeAheadInto(paneId, input)
}

function followAnswers({ queue }: { queue: Prompt[] }, before: { queue: Prompt[] }): void {
  for (const prompt of before.queue) {
    const wait = useConnectProgress.getState().byId[promptProgressId(prompt) ?? '']?.wait
    if (wait && !queue.includes(prompt)) answered.add(wait)
  }
}

function settleHeldInput(): void {
  for (const [paneId, parts] of held) {
    if (isHolding(paneId)) continue
    held.delete(paneId)
    for (const { text, isShared } of parts) if (text !== null) typeAheadInto(paneId, text, isShared)
  }
}

/**
 * Only until the first shell of a session. Later, and during a question, keys go to the main process immediately. It
 * drops them, and then also the rest of their line.
 */
function isHolding(paneId: string): boolean {
  const progress = progressOf(paneId)
  const isAsking = progress?.wait && !answered.has(progress.wait)
  if (isAsking || hasDropped(progress) || !tabs.getPane(paneId)) return false
  return ['idle', 'connecting', 'authenticating'].includes(progress?.phase ?? paneStatus(paneId).state)
}

const isLineStart = (text: TypeAhead): boolean => text !== null && /(?:^|\r)$/.test(text)

const hasDropped = (progress: ConnectProgress | undefined) => progress && isAutomaticReconnect(progress)

const progressOf = (paneId: string) => useConnectProgress.getState().byId[sessionOfPane(paneId) ?? '']
