import type { EntityView } from '#contract/ipc/views/entities'
import { builtinsIn, parseVariables, snippetNeedsRender } from '#core-model/snippets/snippet-template'
import { invoke } from '../../bridge.ts'
import { i18n } from '../../i18n/i18n.ts'
import { openDialog } from '../dialogs.ts'
import { notifyError } from '../notices.ts'
import { hostIdOf } from '../panes.ts'
import { sessionOfPane } from '../runtime/runtimes.ts'
import { paneStatus } from '../status.ts'
import { tabs } from '../tabs.ts'
import { openSidePanel } from '../terminal-ui.ts'
import { type SendTarget, insertScripts } from './typing.ts'

export type Snippet = EntityView<'snippet'>
export type SnippetValues = Record<string, string>
/** "paste" does not press Enter. */
export type SendMode = 'run' | 'paste'

export const isNote = ({ kind }: Pick<Snippet, 'kind'>): boolean => kind === 'note'
export const isMacro = ({ kind }: Pick<Snippet, 'kind'>): boolean => kind === 'macro'
export const isCommand = (snippet: Pick<Snippet, 'kind'>): boolean => !isNote(snippet) && !isMacro(snippet)

export const hasVariables = (script: string): boolean => parseVariables(script).length > 0

/** For `RunInAllConfirm`. */
export interface RunInAllRequest {
  script: string
  /** The text differs between terminals. */
  isPerTab: boolean
  render: (paneId: string) => Promise<string>
}

/** The script for a pane, with variables and the values of its host filled in. */
async function renderSnippet(snippet: Snippet, values: SnippetValues, paneId: string | null): Promise<string> {
  if (!snippetNeedsRender(snippet.script)) return snippet.script
  const pane = paneId ? tabs.getPane(paneId) : undefined
  const hostId = pane?.kind === 'terminal' ? hostIdOf(pane) : null
  return (await invoke('snippets.render', { snippetId: snippet.id, script: snippet.script, values, hostId })).script
}

/** Shows the terminal before anything is typed. A note is never run, and a macro never pasted. */
export async function sendSnippet(
  snippet: Snippet,
  mode: SendMode,
  values: SnippetValues,
  target: SendTarget | null,
): Promise<void> {
  const sessionId = target && paneStatus(target.paneId).state === 'ready' && sessionOfPane(target.paneId)
  // The caller keeps what the person has filled in.
  if (!sessionId) throw new Error(i18n.t('terminal:errors.notConnected'))
  if (isMacro(snippet)) {
    await invoke('macro.start', { snippetId: snippet.id, script: snippet.script, sessionId, values })
    return tabs.focusPane(target.paneId)
  }
  const scripts = await Promise.all(target.paneIds.map((paneId) => renderSnippet(snippet, values, paneId)))
  tabs.focusPane(target.paneId)
  await insertScripts(target, scripts, mode === 'run' && !isNote(snippet))
}

/** Only a script that uses values of the host differs between terminals. */
export async function runInAllRequest(snippet: Snippet, values: SnippetValues): Promise<RunInAllRequest> {
  const isPerTab = builtinsIn(snippet.script).length > 0
  if (isPerTab) return { script: snippet.script, isPerTab, render: (paneId) => renderSnippet(snippet, values, paneId) }
  const script = await renderSnippet(snippet, values, null)
  return { script, isPerTab, render: () => Promise.resolve(script) }
}

/** For a shortcut or the palette, which use the defaults of variables. One without a default opens the side panel. */
export function sendWithDefaults(snippet: Snippet, mode: SendMode, target: SendTarget | null): void {
  if (target) tabs.focusPane(target.paneId)
  if (parseVariables(snippet.script).some((variable) => variable.default === undefined)) openSidePanel('snippets')
  else if (mode === 'run' || isMacro(snippet)) runUnseen(snippet, target).catch(notifyError)
  else sendSnippet(snippet, mode, {}, target).catch(notifyError)
}

/** What a teammate has written does not run before the person has seen it. */
async function runUnseen(snippet: Snippet, target: SendTarget | null): Promise<void> {
  const { id: snippetId, name, script } = snippet
  const run = () => sendSnippet(snippet, 'run', {}, target)
  const approval = await invoke('snippets.approval', { snippetId, script })
  if (!approval) return run()
  const approve = () => invoke('snippets.approve', { snippetId, key: approval.key })
  openDialog({ kind: 'sharedSnippet', name, script, approval, proceed: () => approve().then(run).catch(notifyError) })
}
