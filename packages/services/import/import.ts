import { errorWithText } from '#core-model/error-text'
import { isSharedVault } from '#core-model/records/approvals'
import type { Vault } from '#core-model/records/entities'
import { internalError } from '#core-model/errors'
import { newId } from '#core-model/ids'
import type {
  ImportChoices,
  ImportDraft,
  ImportKind,
  ImportPreview,
  ImportReport,
  ImportWarning,
} from '#core-model/records/import-records'
import { yieldIfOverdue } from '#store/time-slice'
import { assertWritable, getVault } from '../vaults/vault-rules.ts'
import type { EntityService, ImporterPort, ImportInput, ReadFile } from '../context.ts'
import { extrasOfDraft, withoutDraftExtras } from './file-extras.ts'
import { commitDraft, type KeyFile, type KeyMaterial, withoutRefused } from './commit.ts'
import { findConflicts, withoutSavedHops } from './conflicts.ts'

const MAX_PREVIEWS = 16

export type KeyParser = (file: Omit<ImportDraft['keysToParse'][number], 'draftId'>) => Promise<KeyMaterial>

interface PreviewOptions {
  readFile?: ReadFile
  /** What `readFile` has left unread, until the person allows it. */
  outside?: ReadonlySet<string>
  /** The person's own `ssh` trusts the host keys already. */
  isOwn?: boolean
  signal?: AbortSignal | undefined
}

interface ImportOptions {
  importer: ImporterPort
  parseKey: KeyParser | undefined
  /** Awaited before existing hosts are replaced. */
  beforeReplace: () => Promise<unknown>
}

/** Imports hosts from other programs into a vault: first as a preview, then as the person chose. */
export class ImportService {
  readonly #entities: EntityService
  readonly #options: ImportOptions
  readonly #previews = new Map<string, ImportPreview>()

  constructor(entities: EntityService, options: ImportOptions) {
    this.#entities = entities
    this.#options = options
  }

  async preview(
    kind: ImportKind,
    input: ImportInput,
    { readFile, outside, isOwn, signal }: PreviewOptions = {},
  ): Promise<ImportPreview> {
    const held = new Map(Object.entries(input.files ?? {}))
    const read: ReadFile = async (path) => held.get(path) ?? readFile?.(path) ?? null
    const parsed = await this.#options.importer.parse(kind, input, read, signal)
    const complete = { ...parsed, warnings: parsed.warnings.map((warning) => explained(warning, outside)) }
    const draft = await withoutRefused(complete)
    const conflicts = await findConflicts(this.#entities, draft)
    // The others become new hosts.
    const known = new Set(conflicts.flatMap((one) => (one.isElsewhere && !one.isMoved ? [] : one.draftId)))

    const preview: ImportPreview = {
      previewId: newId(),
      draft,
      conflicts,
      extras: await extrasOfDraft(this.#entities, draft, known, isOwn),
    }
    signal?.throwIfAborted()
    // The refused hosts are tried again, so that the report names them like everything else that is not saved.
    this.#previews.set(preview.previewId, { ...preview, draft: complete })
    for (const id of [...this.#previews.keys()].slice(0, -MAX_PREVIEWS)) this.#previews.delete(id)
    return { ...preview, draft: await withoutSavedHops(this.#entities, draft) }
  }

  /** Previews contain passwords and private keys. */
  forgetPreviews(): void {
    this.#previews.clear()
  }

  async commit(previewId: string, choices: ImportChoices): Promise<ImportReport> {
    const gone = errorWithText('PREVIEW_NOT_FOUND')
    const preview = this.#previews.get(previewId)
    if (!preview) throw gone
    const vault = await getVault(this.#entities.context, choices.targetVaultId)
    assertWritable(vault)
    if (choices.targetGroupId) {
      const group = await this.#entities.get(choices.targetGroupId)
      if (group?.type !== 'group' || group.vaultId !== vault.id)
        throw internalError('VALIDATION', 'Target group must be a group in the target vault')
    }
    // Another commit of the same preview may have been faster.
    if (!this.#previews.delete(previewId)) throw gone

    if (Object.values(choices.perConflict).includes('replace')) await this.#options.beforeReplace()
    // Comes before the transaction, which would block all other writes while the core parses the keys.
    const keyFiles = await this.#readKeyFiles(preview.draft, choices, vault)
    const refused = preview.extras.filter(({ id }) => !choices.extras?.includes(id))
    const draft = withoutDraftExtras(preview.draft, refused)
    const conflicts = preview.conflicts.filter(({ vaultId }) => vaultId === vault.id)
    return this.#entities.transaction((inner) =>
      commitDraft(inner, { ...preview, draft, conflicts }, choices, keyFiles),
    )
  }

  async #readKeyFiles(draft: ImportDraft, choices: ImportChoices, vault: Vault): Promise<KeyFile[]> {
    const { parseKey } = this.#options
    const chosen = new Map(Object.entries(choices.keys ?? {}))
    const files: KeyFile[] = []
    // Thousands of hosts may refer to the same file.
    const byContent = new Map<string, KeyFile['read']>()
    for (const { draftId, ...file } of draft.keysToParse) {
      const { path, content } = file
      await yieldIfOverdue()
      let read: KeyFile['read'] = { problem: errorWithText('IMPORT_keyNotChosen') }
      if (parseKey && (chosen.get(draftId) ?? !isSharedVault(vault))) {
        read = byContent.get(content) ?? (await parseKey(file).catch((problem: unknown) => ({ problem })))
        byContent.set(content, read)
      }
      files.push({ draftId, path, read })
    }
    return files
  }
}

/** The importer knows only that it did not get the file. */
function explained(warning: ImportWarning, outside: ReadonlySet<string> | undefined): ImportWarning {
  const { path, pattern = path }: { path?: string; pattern?: string } = Object(warning.details)
  if (pattern === undefined || !outside?.has(pattern)) return warning
  return { ...warning, ...errorWithText('IMPORT_outside', { path: pattern }).toJSON() }
}
