/*
 * Converts between a stored snippet and the draft that the editor's form works on. `draftOf` fills
 * the draft, `draftErrors` checks it, and `saveDraft` writes it back. The shortcut travels with
 * the draft but is kept in the settings under the snippet's id, so it is read, checked and saved
 * separately. `withStoredKind` gives the stored form of the fields, and checking, comparing and
 * saving all use it, so they agree on what will be written.
 */
import type { TFunction } from 'i18next'
import { parseMacro } from '#core-model/snippets/macro'
import { macroProblemText } from '#core-model/snippets/macro-text'
import { Snippet as StoredSnippet } from '#core-model/snippets/snippets'
import { formatAccelerator } from '../../../commands/accelerators.ts'
import { shortcutPlatform } from '../../../commands/shortcuts.ts'
import { invoke } from '../../../bridge.ts'
import { reportError } from '../../../kit/layers/toast.ts'
import { newPersonalRecord, saveWritten } from '../../../state/entities.ts'
import { currentSettings, patchSettings } from '../../../state/settings.ts'
import { validateSnippetForm } from '../../../validation/forms.ts'
import { withSchemaErrors } from '../../../validation/schema-errors.ts'
import type { Snippet } from '../../../workspace/snippets/sending.ts'
import { snippetShortcutProblem, withSnippetShortcut } from '../../../workspace/snippets/shortcuts.ts'
import type { SnippetPackage } from '../rows.ts'

export interface SnippetDraft {
  name: string
  description: string
  packageId: string | null
  kind: NonNullable<Snippet['kind']>
  script: string
  /** An accelerator, stored in this device's settings; empty for none. */
  shortcut: string
}

type T = TFunction<['snippets', 'macro', 'forms', 'forwarding']>

/**
 * An existing snippet's own package wins, even if it is null; the `packageId` argument counts for
 * a new snippet. A missing `kind` reads as command, the reverse of `withStoredKind`.
 */
export const draftOf = (snippet: Snippet | undefined, packageId: string | null): SnippetDraft => ({
  name: snippet?.name ?? '',
  description: snippet?.description ?? '',
  packageId: snippet ? snippet.packageId : packageId,
  kind: snippet?.kind ?? 'command',
  script: snippet?.script ?? '',
  shortcut: (snippet && currentSettings().snippetShortcuts[snippet.id]) ?? '',
})

/** Translated messages for everything that prevents saving. */
export function draftErrors(t: T, draft: SnippetDraft, snippetId: string | undefined) {
  // These are translation keys. A script key takes precedence, so a macro is parsed just when this
  // first check finds nothing wrong with the script.
  const { name, script } = validateSnippetForm(draft)
  const errors = {
    name: name && t(name),
    description: undefined,
    script: script ? [t(script)] : draft.kind === 'macro' ? macroProblems(t, draft.script) : undefined,
    shortcut: draft.shortcut === '' ? undefined : shortcutError(t, draft.shortcut, snippetId),
  }
  // The schema is checked against the stored form, with the trimmed name and without `kind` for a
  // command.
  return withSchemaErrors(errors, StoredSnippet, withStoredKind(draft))
}

/**
 * Returns undefined and not an empty list when there is nothing to report. Problems for which
 * `macroProblemText` gives no text are dropped.
 */
function macroProblems(t: T, script: string): string[] | undefined {
  const texts = parseMacro(script).problems.flatMap(
    (problem) => macroProblemText(problem, (key, parameters) => t(`macro:${key}`, parameters ?? {})) ?? [],
  )
  return texts.length > 0 ? texts : undefined
}

/**
 * A new snippet has no id yet, so the check gets the empty default. No problem, or a kind without
 * a case here, gives undefined.
 */
function shortcutError(t: T, accelerator: string, snippetId = ''): string | undefined {
  const platform = shortcutPlatform()
  const problem = snippetShortcutProblem(accelerator, snippetId, currentSettings(), platform)
  const shortcut = formatAccelerator(accelerator, platform)
  switch (problem?.kind) {
    case 'modifier':
      return t('form.shortcutNeedsModifier')
    case 'app':
      return t('form.shortcutTakenByApp', { shortcut })
    case 'snippet':
      return t('form.shortcutTakenBySnippet', { shortcut })
    case 'terminal':
      return t('form.shortcutTerminalKey', { shortcut })
    default:
      return undefined
  }
}

/** What saving the draft makes of the snippet that it was opened with. */
export function editedSnippet(opened: Snippet, draft: SnippetDraft): Snippet {
  // The shortcut is left out because it belongs to the settings.
  const { shortcut: _shortcut, ...fields } = withStoredKind(draft)
  // The old `kind` has to go first. A macro changed to a command has no `kind` in `fields`, so a
  // plain spread over `opened` would leave it a macro.
  const { kind: _kind, ...others } = opened
  return { ...others, ...fields }
}

/** Returns the snippet's id. */
export async function saveDraft(
  draft: SnippetDraft,
  initial: SnippetDraft,
  opened: Snippet | undefined,
  snippetPackage: SnippetPackage | undefined,
): Promise<string> {
  const { shortcut, ...fields } = withStoredKind(draft)
  // The record is saved before the shortcut, because a new snippet's shortcut needs the id that
  // comes back from here.
  const { id } = await (opened ? saveWritten(opened, editedSnippet(opened, draft)) : create())
  // An unchanged shortcut causes no write to the settings.
  if (shortcut !== initial.shortcut)
    // The snippet itself is saved: an error here must not make the person save a new one twice.
    await patchSettings({
      snippetShortcuts: withSnippetShortcut(currentSettings().snippetShortcuts, id, shortcut),
    }).catch(reportError)
  return id

  async function create() {
    // The new record supplies the base fields and a default vault. The package's vault replaces
    // that default, since it is spread in later, and so the snippet lands beside its package.
    const record = await newPersonalRecord()
    const vaultId = snippetPackage?.vaultId ?? record.vaultId
    const type = 'snippet' as const
    return invoke('entities.save', { entity: { ...record, vaultId, type, ...fields, targetHostIds: [] } })
  }
}

/** A command is stored without `kind`. */
const withStoredKind = ({ kind, ...draft }: SnippetDraft) => ({
  ...draft,
  name: draft.name.trim(),
  ...(kind !== 'command' && { kind }),
})
