import { i18n } from '../../i18n/i18n.ts'
import { toast } from '../../kit/layers/toast.ts'
import { openDialog } from '../dialogs.ts'
import { notifyError } from '../notices.ts'
import { type Typed, inputTargets, pasteApproved, targetsOf, typeText } from '../runtime/input.ts'
import { getController } from '../runtime/runtimes.ts'
import { paneStatus } from '../status.ts'
import { tabOps } from '../tab-ops.ts'
import { tabs } from '../tabs.ts'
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
 * Types a script for the person, in a broadcasting tab into every terminal. Unless `run` is set, no line is run: several
 * lines are pasted at once, and if the program would run them one by one, the person is asked first.
 */
export async function insertScript(paneId: string, script: string, run: boolean): Promise<void> {
  const { paneIds } = inputTargets(paneId)
  const isAlone = paneIds.length <= 1
  const text = script.replace(/[\r\n]+$/, '')
  if (!run && LINE_BREAK.test(text) && !paneIds.every(takesPaste)) {
    const { sanitized, lineCount, byteLength } = pasteGuard(text)
    const insert = () => (isAlone ? void insertAnyway(paneId, text, run) : pasteApproved(paneId, sanitized))
    return openDialog({ kind: 'paste', paneId, text: sanitized, lineCount, byteLength, insert })
  }
  if (isAlone) await insertHere(paneId, text, run)
  else await typeIntoEach(paneIds, () => Promise.resolve(text), run)
}

/** What the person may want typed all the same. */
const ASKED: readonly Typed['problem'][] = ['login', 'line', 'program', 'elsewhere']

/** Types a text into this terminal only, even if its tab broadcasts. */
export async function insertHere(paneId: string, text: string, run = false): Promise<void> {
  const typed = await typeText(paneId, text, run, 'view')
  const { problem, hasBegun } = typed
  if (problem && ASKED.includes(problem) && !hasBegun)
    openDialog({ kind: 'typeAnyway', paneId, text, problem, proceed: () => void insertAnyway(paneId, text, run) })
  else tellProblems([paneId], [typed])
}

async function insertAnyway(paneId: string, text: string, run: boolean): Promise<void> {
  await typeText(paneId, text, run, 'anywhere').then((typed) => tellProblems([paneId], [typed]), notifyError)
}

/** The same for a text that differs between hosts. */
export async function insertRendered(paneId: string, render: Render, run: boolean): Promise<void> {
  const { paneIds } = inputTargets(paneId)
  if (paneIds.length <= 1) return insertScript(paneId, await render(paneId), run)
  await typeIntoEach(paneIds, render, run)
}

/** One for each connected session, in the order of the tabs. */
export function runInAllTargets(): RunInAllTarget[] {
  const panes = tabOps.allTerminalPanes().filter(({ paneId }) => paneStatus(paneId).state === 'ready')
  const { paneIds } = targetsOf(panes.map(({ paneId }) => paneId))
  return panes.flatMap(({ paneId, title }) => (paneIds.includes(paneId) ? { paneId, name: title } : []))
}

/**
 * Prepares all texts before typing the first. Terminals without an empty prompt are left out and named. Returns the
 * number of the others.
 */
export async function typeIntoEach(paneIds: string[], render: Render, run: boolean): Promise<number> {
  const texts = await Promise.all(paneIds.map(render))
  return tellProblems(paneIds, await Promise.all(paneIds.map((id, at) => typeText(id, texts[at]!, run, 'prompt'))))
}

/** Returns how many terminals had no problem. */
function tellProblems(paneIds: string[], typed: Typed[]): number {
  const problems = typed.flatMap((result, at) => (result.problem ? problemText(paneIds[at]!, result) : []))
  const isNothing = problems.length === typed.length && !typed.some(({ hasBegun }) => hasBegun)
  const title = i18n.t(isNothing ? 'terminal:typing.nothing' : 'terminal:typing.title')
  if (problems.length > 0) toast({ title, description: problems.join('\n'), variant: 'error' })
  return typed.length - problems.length
}

function problemText(paneId: string, { problem, hasBegun }: Typed): string {
  const reason = i18n.t(`terminal:typing.problem.${problem!}`)
  const name = tabs.getPane(paneId)?.title
  return i18n.t(hasBegun ? 'terminal:typing.partly' : 'terminal:typing.notAtAll', { name, reason })
}

const takesPaste = (paneId: string): boolean => getController(paneId)?.modes().bracketedPaste ?? false
