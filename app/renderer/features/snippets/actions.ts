import type { TFunction } from 'i18next'
import { messageOf } from '#core-model/errors'
import { invoke } from '../../bridge.ts'
import { i18n } from '../../i18n/i18n.ts'
import { copyText } from '../../kit/clipboard.ts'
import { pickPath, pickSavePath } from '../../kit/file-dialogs.ts'
import type { MenuEntry } from '../../kit/layers/menu-entries.ts'
import { attempt, toast } from '../../kit/layers/toast.ts'
import { newPersonalRecord } from '../../state/entities.ts'
import { deleteRecords } from '../../workspace/deletion.ts'
import { openSnippetEditor } from '../../workspace/snippets/editor.ts'
import {
  type RunInAllRequest,
  type Snippet,
  type SnippetValues,
  hasVariables,
  isMacro,
  isNote,
  runInAllRequest,
  sendSnippet,
} from '../../workspace/snippets/sending.ts'
import { freeShortcuts, shortcutsToRestore } from '../../workspace/snippets/shortcuts.ts'
import { targetOf } from '../../workspace/snippets/targets.ts'
import type { SendTarget } from '../../workspace/snippets/typing.ts'
import type { SnippetRow } from './rows.ts'

export type SnippetAction = 'run' | 'paste' | 'runInAll' | 'runOnHosts'

export type SnippetsDialog =
  | { kind: 'variables'; snippet: Snippet; action: SnippetAction; target: SendTarget | null }
  | { kind: 'runInAll'; run: RunInAllRequest }
  | { kind: 'runOnHosts'; snippet: Snippet; values: SnippetValues }
  | { kind: 'delete' | 'moveToPackage' | 'copyToVault' | 'moveToVault'; rows: readonly SnippetRow[] }
  | { kind: 'packages' }
  | { kind: 'results'; runId: string }

type Open = (dialog: SnippetsDialog) => void

export interface SnippetContext {
  open: Open
  /** Whether any terminal is connected. */
  isAnyConnected: boolean
  reveal: (snippetId: string) => void
}

const t = i18n.getFixedT(null, 'snippets')
const FILTERS = [{ name: 'JSON', extensions: ['json'] }]

/** Asks for the variables first if the script has any. */
function startSnippet(snippet: Snippet, action: SnippetAction, target: SendTarget | null, open: Open): void {
  if (hasVariables(snippet.script)) return open({ kind: 'variables', snippet, action, target })
  applySnippet(snippet, action, {}, target, open).catch((error: unknown) =>
    toast({ title: t('toast.runFailed'), description: messageOf(error), variant: 'error' }),
  )
}

/** Uses the snippet with the given variables. */
export async function applySnippet(
  snippet: Snippet,
  action: SnippetAction,
  values: SnippetValues,
  target: SendTarget | null,
  open: Open,
): Promise<void> {
  if (action === 'runOnHosts') open({ kind: 'runOnHosts', snippet, values })
  else if (action === 'runInAll') open({ kind: 'runInAll', run: await runInAllRequest(snippet, values) })
  else await sendSnippet(snippet, action, values, target)
}

/** Says where the snippet goes. The other actions ask for that. */
export const placeText = (t: TFunction<'snippets'>, action: SnippetAction, target: SendTarget | null) =>
  target && (action === 'run' || action === 'paste') ? t(`detail.${action}In`, { name: target.label }) : undefined

/** The ways to use a snippet. A note can only be pasted, and a macro only run. */
export function sendingEntries(t: TFunction<['snippets', 'macro']>, snippet: Snippet, context: SnippetContext) {
  const { open, isAnyConnected } = context
  const target = targetOf(snippet)
  const entry = (action: SnippetAction, label: string, disabled: boolean) => ({
    id: action,
    label,
    disabled,
    onSelect: () => startSnippet(snippet, action, target, open),
  })
  const paste = entry('paste', t('actions.paste'), !target)
  if (isNote(snippet)) return [paste]
  if (isMacro(snippet)) return [entry('run', t('macro:run'), !target)]
  return [
    entry('run', t('actions.run'), !target),
    paste,
    entry('runInAll', t('actions.runInAllTabs'), !isAnyConnected),
    entry('runOnHosts', t('actions.runOnHosts'), false),
  ]
}

/** Actions for the record itself. */
export function recordEntries(t: TFunction<['snippets', 'common']>, row: SnippetRow, context: SnippetContext) {
  const { snippet, viewOnly } = row
  const edit = () => openSnippetEditor({ snippetId: snippet.id })
  return [
    { id: 'edit', label: t('common:actions.edit'), onSelect: edit },
    { id: 'copy', label: t('detail.copy'), onSelect: () => void copyText(snippet.script, t('toast.copied')) },
    ...(viewOnly
      ? []
      : [{ id: 'duplicate', label: t('detail.duplicate'), onSelect: () => void duplicate(snippet, context) }]),
  ]
}

/** Actions for one or more rows. Delete is added by the list. */
export function placeEntries(t: TFunction<'snippets'>, rows: readonly SnippetRow[], { open }: SnippetContext) {
  const isWritable = rows.every(({ viewOnly }) => !viewOnly)
  const opening = (kind: 'moveToPackage' | 'copyToVault' | 'moveToVault', label: string) => ({
    id: kind,
    label,
    onSelect: () => open({ kind, rows }),
  })
  return [
    ...(isWritable ? [opening('moveToPackage', t('packages.moveEntry'))] : []),
    opening('copyToVault', t('vault.copy')),
    ...(isWritable ? [opening('moveToVault', t('vault.move'))] : []),
    { id: 'export', label: t('exchange.export'), onSelect: () => void exportSnippets(rows) },
  ]
}

/** The actions for which the detail has no button. */
export function moreEntries(t: TFunction<['snippets', 'common']>, row: SnippetRow, context: SnippetContext) {
  const remove: MenuEntry = {
    id: 'delete',
    label: t('common:actions.delete'),
    danger: true,
    onSelect: () => context.open({ kind: 'delete', rows: [row] }),
  }
  return [...placeEntries(t, [row], context), ...(row.viewOnly ? [] : [remove])]
}

export function menuOf(t: TFunction<['snippets', 'common', 'macro']>, row: SnippetRow, context: SnippetContext) {
  const target = targetOf(row.snippet)
  const sending = sendingEntries(t, row.snippet, context)
  return [
    ...sending.map((entry) => ({ ...entry, label: placeText(t, entry.id, target) ?? entry.label })),
    { id: 'sending-end', type: 'separator' },
    ...recordEntries(t, row, context),
    { id: 'record-end', type: 'separator' },
    ...moreEntries(t, row, context),
  ] satisfies MenuEntry[]
}

export async function exportSnippets(rows: readonly SnippetRow[]): Promise<void> {
  const options = { title: t('exchange.exportTitle'), defaultPath: 'velmarch-snippets.json', filters: FILTERS }
  const path = await pickSavePath(options)
  if (!path) return
  const ids = rows.map(({ id }) => id)
  if (await attempt(() => invoke('snippets.exportJson', { path, ids })))
    toast({ title: t('exchange.exported', { count: ids.length }), variant: 'success' })
}

/** Imports into the personal vault. */
export async function importSnippets(): Promise<void> {
  const path = await pickPath({ title: t('exchange.importTitle'), filters: FILTERS })
  if (!path) return
  try {
    const { vaultId } = await newPersonalRecord()
    const { snippets, skipped } = await invoke('snippets.importJson', { path, vaultId })
    toast({
      title: snippets > 0 ? t('exchange.imported', { count: snippets }) : t('exchange.nothingNew'),
      description: skipped > 0 ? t('exchange.skipped', { count: skipped }) : undefined,
      variant: snippets > 0 ? 'success' : 'info',
    })
  } catch (error) {
    toast({ title: t('exchange.importFailed'), description: messageOf(error), variant: 'error' })
  }
}

/** Deletes both snippets and packages. */
export async function deleteSnippets(ids: string[], title: string): Promise<boolean> {
  const restoreShortcuts = shortcutsToRestore(ids)
  return (await deleteRecords(ids, title, restoreShortcuts)) && attempt(() => freeShortcuts(ids))
}

async function duplicate({ id }: Snippet, { reveal }: SnippetContext): Promise<void> {
  try {
    const copy = await invoke('entities.duplicate', { id })
    reveal(copy.id)
    if (copy.type === 'snippet') toast({ title: t('toast.duplicated', { name: copy.name }), variant: 'success' })
  } catch (error) {
    toast({ title: t('toast.duplicateFailed'), description: messageOf(error), variant: 'error' })
  }
}
