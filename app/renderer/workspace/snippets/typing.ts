import { VelmarchError } from '#core-model/errors'
import { keysOf } from '#core-model/snippets/script-keys'
import { i18n } from '../../i18n/i18n.ts'
import { overlayOpen } from '../../kit/layers/key-target.ts'
import { openDialog } from '../dialogs.ts'
import { handleInput, inputTargets, sendTo, targetsOf, typeIntoOne } from '../runtime/input.ts'
import { focusTerminal, getController } from '../runtime/runtimes.ts'
import { paneStatus } from '../status.ts'
import { tabOps } from '../tab-ops.ts'
import { LINE_BREAK, pasteGuard } from '../terminal/paste-guard.ts'

/** The text for one pane. */
export type Render = (paneId: string) => Promise<string>

export interface RunInAllRequest {
  script: string
  /** Set if the text differs between terminals. */
  render?: Render
}

export interface RunInAllTarget {
  paneId: string
  name: string
}

/**
 * Types a script as if the person had, so a broadcasting tab gets it in every terminal. Unless `run` is set, no line is
 * run: several lines are pasted at once, and if the program would run them one by one, the person is asked first.
 */
export function insertScript(paneId: string, script: string, run: boolean): void {
  const { paneIds } = inputTargets(paneId)
  const text = script.replace(/[\r\n]+$/, '')
  if (!run && LINE_BREAK.test(text) && !paneIds.every(takesPaste)) {
    const { sanitized, lineCount, byteLength } = pasteGuard(text)
    return openDialog({ kind: 'paste', paneId, text: sanitized, lineCount, byteLength })
  }
  handleInput(paneId, scriptKeys(text, run, paneIds), 'inserted')
  returnTo(paneId)
}

/** The same for a text that differs between hosts. Throws if it could not be typed anywhere. */
export async function insertRendered(paneId: string, render: Render, run: boolean): Promise<void> {
  const { paneIds } = inputTargets(paneId)
  if (paneIds.length <= 1) return insertScript(paneId, await render(paneId), run)
  await typeIntoEach(paneIds, render, run)
  returnTo(paneId)
}

/** One for each connected session, in the order of the tabs. */
export function runInAllTargets(): RunInAllTarget[] {
  const panes = tabOps.allTerminalPanes().filter(({ paneId }) => paneStatus(paneId).state === 'ready')
  const { paneIds } = targetsOf(panes.map(({ paneId }) => paneId))
  return panes.flatMap(({ paneId, title }) => (paneIds.includes(paneId) ? { paneId, name: title } : []))
}

/** Returns whether it was typed immediately; otherwise the person is asked about a password prompt. */
export function runInAllTabs(paneIds: string[], script: string): boolean {
  return sendTo(targetsOf(paneIds), scriptKeys(script, true, paneIds))
}

/** Prepares all texts before typing the first. Never types into a password prompt. */
export async function typeIntoEach(paneIds: string[], render: Render, run: boolean): Promise<void> {
  refuseAwaiting(paneIds)
  const texts = await Promise.all(paneIds.map(render))
  // A prompt may have appeared meanwhile.
  refuseAwaiting(paneIds)
  paneIds.forEach((paneId, at) => typeIntoOne(paneId, scriptKeys(texts[at]!, run, [paneId])))
}

function refuseAwaiting(paneIds: string[]): void {
  if (paneIds.some((paneId) => paneStatus(paneId).awaitingInput))
    throw new VelmarchError('AWAITING_INPUT', i18n.t('terminal:errors.broadcastAwaiting'))
}

function scriptKeys(script: string, run: boolean, paneIds: string[]): string {
  const keys = keysOf(script, paneIds.every(takesPaste), run ? '\r' : ' ')
  return run ? `${keys}\r` : keys
}

const takesPaste = (paneId: string): boolean => getController(paneId)?.modes().bracketedPaste ?? false

function returnTo(paneId: string): void {
  if (tabOps.focusedPane()?.paneId === paneId && !overlayOpen()) focusTerminal(paneId)
}
