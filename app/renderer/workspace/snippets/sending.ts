import type { EntityView } from '#contract/ipc/views/entities'
import { builtinsIn, parseVariables, snippetNeedsRender } from '#core-model/snippets/snippet-template'
import { invoke } from '../../bridge.ts'
import { i18n } from '../../i18n/i18n.ts'
import { openDialog } from '../dialogs.ts'
import { notifyError } from '../notices.ts'
import { hostIdOf } from '../panes.ts'
import { sessionOfPane } from '../runtime/runtimes.ts'
import { paneStatus } from '../status.ts'
import { tabOps } from '../tab-ops.ts'
import { tabs } from '../tabs.ts'
import { openSidePanel } from '../terminal-ui.ts'
import { type RunInAllRequest, insertRendered, insertScript } from './typing.ts'

export type Snippet = EntityView<'snippet'>
export type SnippetValues = Record<string, string>
/** "paste" does not press Enter. */
export type SendMode = 'run' | 'paste'

export const isNote = ({ kind }: Pick<Snippet, 'kind'>): boolean => kind === 'note'
export const isMacro = ({ kind }: Pick<Snippet, 'kind'>): boolean => kind === 'macro'
export const isCommand = (snippet: Pick<Snippet, 'kind'>): boolean => !isNote(snippet) && !isMacro(snippet)

export const hasVariables = (script: string): boolean => parseVariables(script).length > 0
const usesBuiltins = (script: string): boolean => builtinsIn(script).length > 0

/** The script for a pane, with variables and the values of its host filled in. */
async function renderSnippet(snippet: Snippet, values: SnippetValues, paneId: string | null): Promise<string> {
  if (!snippetNeedsRender(snippet.script)) return snippet.script
  const pane = paneId ? tabs.getPane(paneId) : undefined
  const hostId = pane?.kind === 'terminal' ? hostIdOf(pane) : null
  return (await invoke('snippets.render', { snippetId: snippet.id, script: snippet.script, values, hostId })).script
}

/** Returns whether anything was typed or started. A note is never run, and a macro never pasted. */
export async function sendSnippet(
  snippet: Snippet,
  mode: SendMode,
  values: SnippetValues,
  paneId: string | null,
): Promise<boolean> {
  const sessionId = paneId && paneStatus(paneId).state === 'ready' && sessionOfPane(paneId)
  // The caller keeps what the person has filled in.
  if (!sessionId) throw new Error(i18n.t('terminal:errors.notConnected'))
  const { id: snippetId, script } = snippet
  if (isMacro(snippet)) {
    if (mode === 'run') await invoke('macro.start', { snippetId, script, sessionId, values })
    return mode === 'run'
  }
  const run = mode === 'run' && !isNote(snippet)
  const render = (id: string) => renderSnippet(snippet, values, id)
  if (usesBuiltins(script)) await insertRendered(paneId, render, run)
  else await insertScript(paneId, await render(paneId), run)
  return true
}

/** The request for `RunInAllConfirm`. Only a script that uses values of the host differs between terminals. */
export async function runInAllRequest(snippet: Snippet, values: SnippetValues): Promise<RunInAllRequest> {
  if (!usesBuiltins(snippet.script)) return { script: await renderSnippet(snippet, values, null) }
  return { script: snippet.script, render: (paneId) => renderSnippet(snippet, values, paneId) }
}

/** For a shortcut or the palette, which use the defaults of variables. One without a default opens the side panel. */
export function sendToFocusedTerminal(snippet: Snippet, mode: SendMode = 'run'): void {
  const pane = tabOps.focusedPane()
  if (pane?.kind !== 'terminal') return
  if (parseVariables(snippet.script).some((variable) => variable.default === undefined)) openSidePanel('snippets')
  else if (mode === 'run' || isMacro(snippet)) runUnseen(snippet, pane.paneId).catch(notifyError)
  else sendSnippet(snippet, mode, {}, pane.paneId).catch(notifyError)
}

/** What a teammate has written does not run before the person has seen it. */
async function runUnseen(snippet: Snippet, paneId: string): Promise<void> {
  const { id: snippetId, name, script } = snippet
  const run = () => sendSnippet(snippet, 'run', {}, paneId)
  const approval = await invoke('snippets.approval', { snippetId, script })
  if (!approval) {
    await run()
    return
  }
  const approve = () => invoke('snippets.approve', { snippetId, key: approval.key })
  openDialog({ kind: 'sharedSnippet', name, script, approval, proceed: () => approve().then(run).catch(notifyError) })
}
