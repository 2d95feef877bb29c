import { type ConnectProgress, isAutomaticReconnect } from '#core-model/connect/connect-progress'
import { isMidLine, loseTyping } from '../../../kit/layers/keyboard.ts'
import { type Prompt, promptProgressId, usePromptsStore } from '../../../state/prompts.ts'
import { stopAll } from '../../../state/subscriptions.ts'
import { skipConnectScreen, useConnectProgress } from '../../../workspace/connect-progress.ts'
import { registerTerminalAddon } from '../../../workspace/runtime/addons.ts'
import { typeAheadInto } from '../../../workspace/runtime/input.ts'
import { sessionOfPane } from '../../../workspace/runtime/runtimes.ts'
import { paneStatus, useWorkspaceStatus } from '../../../workspace/status.ts'
import { tabOfPane } from '../../../workspace/tabs-store.ts'
import { tabs } from '../../../workspace/tabs.ts'
import { type TypeAhead, keepTypeAhead } from './type-ahead.ts'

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
 * Keeps what is typed into a terminal until its first shell has started. The terminal has the keyboard behind the connect
 * screen, so that the browser composes what is typed. Once the session is up, the first key closes the screen.
 */
export function registerTypeAhead(): () => void {
  return stopAll(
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

/** Returns whether the text is kept for later. */
function holdInput(paneId: string, input: string): boolean {
  if (!isHolding(paneId)) return false
  const parts = held.get(paneId) ?? []
  const isShared = tabOfPane(paneId)?.broadcast === true
  let last = parts.at(-1)
  if (!last || (last.isShared !== isShared && isLineStart(last.text))) parts.push((last = { text: '', isShared }))
  last.text = keepTypeAhead(last.text, input)
  held.set(paneId, last.text === null ? [last] : parts)
  return true
}

const skipScreenOf = (paneId: string): boolean => skipConnectScreen(sessionOfPane(paneId) ?? '')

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
    for (const { text, isShared } of parts)
      if (text !== null) typeAheadInto(paneId, text, isShared)
      // A key was among them that cannot wait. What is typed on would be another line without it.
      else if (!isAsking(paneId)) loseTyping({ isMidLine: isMidLine(document.activeElement!), paneId })
  }
}

/**
 * Only until the first shell of a session. Later, and during a question, keys go to the main process immediately. It
 * drops them, and then also the rest of their line.
 */
function isHolding(paneId: string): boolean {
  const progress = progressOf(paneId)
  const hasDropped = progress && isAutomaticReconnect(progress)
  if (isAsking(paneId) || hasDropped || !tabs.getPane(paneId)) return false
  return ['idle', 'connecting', 'authenticating'].includes(progress?.phase ?? paneStatus(paneId).state)
}

function isAsking(paneId: string): boolean {
  const wait = progressOf(paneId)?.wait
  return wait !== undefined && !answered.has(wait)
}

const isLineStart = (text: TypeAhead): boolean => text !== null && /(?:^|\r)$/.test(text)

const progressOf = (paneId: string): ConnectProgress | undefined =>
  useConnectProgress.getState().byId[sessionOfPane(paneId) ?? '']
