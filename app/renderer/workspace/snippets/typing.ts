import type { TypingGoal } from '#core-model/terminal/prompt'
import { i18n } from '../../i18n/i18n.ts'
import { toast } from '../../kit/layers/toast.ts'
import { openDialog } from '../dialogs.ts'
import { notifyError } from '../notices.ts'
import { type Typed, typeText } from '../runtime/input.ts'
import { getController, sessionOfPane } from '../runtime/runtimes.ts'
import { tabs } from '../tabs.ts'
import { LINE_BREAK, pasteGuard } from '../terminal/paste-guard.ts'

/** Where something goes that is sent to terminals. What people read before it, and the sending itself, take it from here. */
export interface SendTarget {
  /** The terminal that comes into view. */
  paneId: string
  /** All that get it: several if the tab broadcasts. */
  paneIds: string[]
  /** "web", or "3 terminals (broadcast): web, db, mail". */
  label: string
}

/**
 * Types a text for the person into each terminal of the target, in the order of its panes. Unless `run` is set, no line
 * is run: several lines are pasted at once, and if a program would run them one by one, the person is asked first.
 */
export async function insertScripts(target: SendTarget, scripts: readonly string[], run: boolean): Promise<void> {
  const { paneIds } = target
  const texts = scripts.map((script) => script.replace(/[\r\n]+$/, ''))
  const unmarked = run ? -1 : texts.findIndex((text, at) => LINE_BREAK.test(text) && !takesPaste(paneIds[at]!))
  if (unmarked >= 0) {
    const { sanitized, lineCount, byteLength } = pasteGuard(texts[unmarked]!)
    const insert = () => void typeIntoEach(target, texts, run, 'anywhere').catch(notifyError)
    openDialog({ kind: 'paste', paneId: paneIds[unmarked]!, text: sanitized, lineCount, byteLength, insert })
  } else if (paneIds.length === 1) await insertHere(paneIds[0]!, texts[0]!, run)
  else await typeIntoEach(target, texts, run)
}

/** What the person may want typed all the same. */
const ASKED: readonly Typed['problem'][] = ['login', 'line', 'program', 'elsewhere']

/** Types a text into this terminal only, even if its tab broadcasts. */
export async function insertHere(paneId: string, text: string, run = false): Promise<void> {
  const typed = await typeText(paneId, text, run, 'view')
  const { problem, hasBegun } = typed
  const proceed = () => void typeIntoEach({ paneIds: [paneId] }, [text], run, 'anywhere').catch(notifyError)
  if (problem && ASKED.includes(problem) && !hasBegun)
    openDialog({ kind: 'typeAnyway', paneId, text, problem, proceed })
  else tellProblems([paneId], [typed])
}

/** By default, terminals without an empty prompt are left out and named. Returns the number of the others. */
export async function typeIntoEach(
  { paneId, paneIds }: { paneId?: string; paneIds: string[] },
  texts: readonly string[],
  run: boolean,
  goal: TypingGoal = 'prompt',
): Promise<number> {
  // Only a line that is not run goes on.
  const sourceId = (!run && paneId && sessionOfPane(paneId)) || undefined
  const typed = await Promise.all(paneIds.map((id, at) => typeText(id, texts[at]!, run, goal, sourceId)))
  return tellProblems(paneIds, typed)
}

/** Returns how many terminals had no problem. */
function tellProblems(paneIds: string[], typed: Typed[]): number {
  const failed = typed.flatMap((result, at) => (result.problem ? { ...result, paneId: paneIds[at]! } : []))
  const isNothing = failed.length === typed.length && !typed.some(({ hasBegun }) => hasBegun)
  const title = i18n.t(isNothing ? 'terminal:typing.nothing' : 'terminal:typing.title')
  const alike = Map.groupBy(failed, ({ problem, hasBegun }) => `${problem} ${hasBegun}`)
  const description = [...alike.values()].map(problemText).join('\n')
  if (failed.length > 0) toast({ title, description, variant: 'error' })
  return typed.length - failed.length
}

function problemText(alike: (Typed & { paneId: string })[]): string {
  const { problem, hasBegun } = alike[0]!
  const reason = i18n.t(`terminal:typing.problem.${problem!}`)
  const name = alike.map(({ paneId }) => tabs.getPane(paneId)?.title).join(', ')
  return i18n.t(hasBegun ? 'terminal:typing.partly' : 'terminal:typing.notAtAll', { name, reason })
}

const takesPaste = (paneId: string): boolean => getController(paneId)?.modes().bracketedPaste ?? false
