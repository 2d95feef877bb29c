import type { InvokeAnswer } from '#contract/ipc/invoke'
import { invoke, platform, send } from '../../bridge.ts'
import { commandLetter } from '../../commands/accelerators.ts'
import { copyText } from '../../kit/clipboard.ts'
import { overlayOpen } from '../../kit/layers/key-target.ts'
import { ignoreFailure } from '../../state/subscriptions.ts'
import { currentSettings } from '../../state/settings.ts'
import { openDialog } from '../dialogs.ts'
import { markAnswered, paneStatus } from '../status.ts'
import { tabOps } from '../tab-ops.ts'
import { tabOfPane } from '../tabs-store.ts'
import { pasteGuard } from '../terminal/paste-guard.ts'
import type { TypingGoal } from '#core-model/terminal/prompt'
import { isTerminalReport } from '#core-model/terminal/reports'
import { isTakenByAddon } from './addons.ts'
import {
  type InputOrigin,
  type SharedLine,
  focusTerminal,
  getController,
  lineAtCursor,
  runtimes,
  sessionOfPane,
} from './runtimes.ts'

/** What became of a text that was to be typed for the person. */
export type Typed = InvokeAnswer<'session.type'>

/** The most sessions in one "session.write". */
const SESSIONS_PER_WRITE = 16

/** The panes and sessions that get the input, in the same order. */
export interface Targets {
  paneIds: string[]
  sessionIds: string[]
  /** The one of several sessions in which the person types. The others only get lines that they have from the beginning. */
  sourceId?: string
}

/** Handles all text from the widget: keys, pastes, and its replies to programs. */
export function handleInput(paneId: string, data: string, origin: InputOrigin = 'keyboard'): void {
  // A reply is for one program only. In the other shells of the tab it would appear as typed text.
  if (isTerminalReport(data)) return sendReport(paneId, data)
  const targets = inputTargets(paneId)
  const line = sharedLine(paneId, targets, data)
  // Add-ons would show the password, or remember it as a command.
  const isForOthers = line !== undefined && line.asking.length > 0 && !line.asking.includes(paneId)
  if (!isForOthers && isTakenByAddon(paneId, (hooks) => hooks.onInput?.(data, origin))) return
  if (line) sendShared(paneId, targets, line, data)
  else writeTo(targets, data)
}

/**
 * Types what the person entered while the session was connecting. Unless `isShared`, it is for this terminal only, even
 * if its tab broadcasts by now.
 */
export function typeAheadInto(paneId: string, text: string, isShared = true): void {
  if (text === '') return
  if (isShared) handleInput(paneId, text, 'typeAhead')
  else if (!isTakenByAddon(paneId, (hooks) => hooks.onInput?.(text, 'typeAhead'))) writeTo(targetsOf([paneId]), text)
}

/**
 * Types or runs a text for the person. Everything that is not typed by the person goes this way. `sourceId`: the session in
 * which the person goes on with a line that several get.
 */
export async function typeText(
  paneId: string,
  text: string,
  run: boolean,
  goal: TypingGoal,
  sourceId?: string,
): Promise<Typed> {
  const sessionId = sessionOfPane(paneId)
  if (!sessionId) return { problem: 'disconnected', hasBegun: false }
  const typed = await invoke('session.type', { sessionId, row: lineAtCursor(paneId), text, run, goal, sourceId })
  if (!typed.problem) afterTyping(paneId, run ? `${text}\r` : text)
  return typed
}

/** The main process has typed a text. Add-ons follow the line, and the person continues it. */
export function afterTyping(paneId: string, text: string): void {
  isTakenByAddon(paneId, (hooks) => hooks.onInput?.(text, 'inserted'))
  if (tabOps.focusedPane()?.paneId === paneId && !overlayOpen()) focusTerminal(paneId)
}

/** Why there is no empty prompt of the pane's own machine; null if there is one. */
export async function typingProblemOf(paneId: string): Promise<Typed['problem']> {
  const sessionId = sessionOfPane(paneId)
  if (!sessionId) return 'disconnected'
  return (await invoke('session.typingProblem', { sessionId, row: lineAtCursor(paneId) })).problem
}

const CTRL_C = '\x03'
/** Enter, Ctrl-C, Ctrl-D or Ctrl-U, also with the end mark of a paste behind it. */
const ENDS_LINE = /[\r\n\x03\x04\x15]/

/**
 * The line that these keys belong to, if it is for several terminals. Its beginning decides who gets it: a command may end
 * like a question for a moment, and an answer may be shown in masks. Ctrl-C is for all.
 */
function sharedLine(paneId: string, { paneIds, sourceId }: Targets, data: string): SharedLine | undefined {
  // Once something is typed into one terminal only, the line is over, wherever it was begun.
  const inTab = paneIdsInTab(paneId).flatMap((id) => runtimes.get(id) ?? [])
  const runtime = inTab.find(({ line }) => line) ?? runtimes.get(paneId)
  const asking = data === CTRL_C ? [] : (runtime?.line?.asking ?? awaitingOf(paneIds))
  const line = sourceId === undefined ? undefined : { asking, typed: (runtime?.line?.typed ?? '') + data }
  // Its echo may only come while the next line is typed.
  const next = line && isLikeQuestion(line) ? { asking: [], typed: '' } : undefined
  if (runtime) runtime.line = ENDS_LINE.test(data) ? next : line
  return line
}

/** Typed into an editor, "password:" is no question. */
const isLikeQuestion = ({ asking, typed }: SharedLine) => asking.length === 0 && /[:：]\s*$/.test(typed)

/** Half of the typed line may look like a question while its echo is late: `read -p "Password: "`. */
function isEchoed(paneId: string, typed: string): boolean {
  const [question] = /^.*[:：]/.exec(typed) ?? []
  return question !== undefined && lineAtCursor(paneId).includes(question)
}

const awaitingOf = (paneIds: string[]) => paneIds.filter((id) => paneStatus(id).awaitingInput)

/** Before a terminal takes the line for its password, the person is asked. */
function sendShared(paneId: string, targets: Targets, line: SharedLine, data: string): void {
  const isAnswer = line.asking.length > 0
  const isAsking = (id: string) => !isEchoed(id, line.typed)
  const asking = isAnswer || isLikeQuestion(line) ? line.asking : awaitingOf(targets.paneIds).filter(isAsking)
  if (data.includes('\r') && asking.length > 0) {
    const others = targets.paneIds.filter((id) => !asking.includes(id))
    return openDialog({
      kind: 'broadcast',
      paneId,
      asking,
      others,
      data,
      withheld: isAnswer ? line.typed : undefined,
    })
  }
  const receivers = isAnswer ? targetsOf(asking) : targets
  const erase = eraseOf(paneId)
  const swapped = ERASE_KEY.test(data) ? receivers.paneIds.filter((id) => eraseOf(id) !== erase) : []
  const { sourceId } = receivers
  // The pane itself gets its input last: see `writeTo`.
  if (swapped.length > 0)
    writeTo(
      { ...targetsOf(swapped), sourceId },
      data.replace(/[\x7f\b]/, (code) => (code === '\b' ? '\x7f' : '\b')),
    )
  writeTo({ ...targetsOf(receivers.paneIds.filter((id) => !swapped.includes(id))), sourceId }, data)
}

/** Backspace, with the code that the host of the focused pane expects. */
const ERASE_KEY = /^\x1b?[\x7f\b]$/
const eraseOf = (paneId: string) => runtimes.get(paneId)?.options.backspace

/** The pane's session, or all sessions of its tab while that broadcasts. */
export function inputTargets(paneId: string): Targets {
  const targets = targetsOf(tabOfPane(paneId)?.broadcast ? paneIdsInTab(paneId) : [paneId])
  return targets.sessionIds.length > 1 ? { ...targets, sourceId: sessionOfPane(paneId) ?? undefined } : targets
}

/** All terminals of the pane's tab. */
function paneIdsInTab(paneId: string): string[] {
  const tab = tabOfPane(paneId)
  return tab ? tabOps.terminalPanesOf(tab.id).map((pane) => pane.paneId) : [paneId]
}

export function writeTo({ paneIds, sessionIds, sourceId }: Targets, data: string): void {
  // Until the source has got the input, its line is the one that the others need.
  const ordered = sessionIds.toSorted((a, b) => Number(a === sourceId) - Number(b === sourceId))
  const source = sourceId === undefined ? {} : { sourceId }
  for (let at = 0; at < ordered.length; at += SESSIONS_PER_WRITE)
    send('session.write', { sessionIds: ordered.slice(at, at + SESSIONS_PER_WRITE), data, ...source })
  if (data.includes('\r')) paneIds.forEach(markAnswered)
}

function sendReport(paneId: string, data: string): void {
  const sessionId = sessionOfPane(paneId)
  if (sessionId) send('session.report', { sessionId, data })
}

/** Each character represents one byte. */
export function handleBinary(paneId: string, text: string): void {
  const sessionId = sessionOfPane(paneId)
  if (sessionId) send('session.writeBytes', { sessionId, data: Uint8Array.from(text, (byte) => byte.charCodeAt(0)) })
}

export function sendSize(paneId: string): void {
  const sessionId = sessionOfPane(paneId)
  const widget = getController(paneId)?.raw
  // An ended session needs no size, and one that was refused while locked is sent again.
  if (sessionId && widget) ignoreFailure(invoke('session.resize', { sessionId, cols: widget.cols, rows: widget.rows }))
}

export function requestPaste(paneId: string, clipboard: string): void {
  const disabled = currentSettings().pasteWarning === 'never'
  const { needsConfirm, sanitized: text, lineCount, byteLength } = pasteGuard(clipboard, { disabled })
  if (needsConfirm) openDialog({ kind: 'paste', paneId, text, lineCount, byteLength })
  else if (text !== '') pasteApproved(paneId, text)
}

/** The text comes back from the widget as input. */
export function pasteApproved(paneId: string, text: string): void {
  const widget = getController(paneId)
  if (inputTargets(paneId).paneIds.length <= 1) return widget?.paste(text)
  // The main process removes the marks for each program that has not asked for them.
  widget?.raw.input(`\x1b[200~${text.replace(/\r?\n/g, '\r')}\x1b[201~`)
}

export function copySelection(paneId: string): void {
  const selection = getController(paneId)?.getSelection()
  if (selection) void copyText(selection)
}

type Keys = Pick<KeyboardEvent, 'key' | 'code' | 'ctrlKey' | 'shiftKey' | 'altKey' | 'metaKey'>

/** Plain Ctrl+C is sent to the session. */
export function isCopyKey(event: Keys): boolean {
  const { ctrlKey, shiftKey, altKey, metaKey } = event
  if (commandLetter(event) !== 'c' || altKey) return false
  return platform() === 'darwin' ? metaKey && !ctrlKey : ctrlKey && shiftKey
}

export function targetsOf(paneIds: string[]): Targets {
  const bySession = new Map<string, string>()
  for (const paneId of paneIds) {
    const sessionId = sessionOfPane(paneId)
    if (sessionId && !bySession.has(sessionId)) bySession.set(sessionId, paneId)
  }
  return { paneIds: [...bySession.values()], sessionIds: [...bySession.keys()] }
}
