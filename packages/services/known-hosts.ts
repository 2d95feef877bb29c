/*
 * Imports known_hosts files into a vault and searches the saved entries. The importer turns the
 * text into drafts, and the commit computes a fingerprint for each, drops those without a usable
 * key and saves those whose identity the vault lacks. The counts and warnings of both steps are
 * merged into one report.
 */
import { hash } from 'node:crypto'
import { fromB64 } from '#core-model/bytes'
import { newId } from '#core-model/ids'
import type { ImportDraft, ImportReport, ImportWarning } from '#core-model/records/import-records'
import { assertWritable, getVault } from './vault-rules.ts'
import type { RecordOf } from '#store/types'
import type { EntityService, ImporterPort } from './context.ts'

export type KnownHostDraft = ImportDraft['knownHosts'][number]

/**
 * `created` and `skipped` add up to the number of drafts. An entry with an invalid key counts as
 * skipped and also has a warning.
 */
export interface KnownHostsReport {
  created: number
  skipped: number
  warnings: ImportWarning[]
}

export class KnownHostService {
  readonly #entities: EntityService
  readonly #importer: ImporterPort

  constructor(entities: EntityService, importer: ImporterPort) {
    this.#entities = entities
    this.#importer = importer
  }

  async importFile(content: string, vaultId: string): Promise<ImportReport> {
    // Checked before parsing, so a vault that cannot be written to is refused without further
    // work.
    assertWritable(await getVault(this.#entities.context, vaultId))
    const draft = await this.#importer.parse('known_hosts', { content }, async () => null)
    // The parser and the commit each skip entries for their own reasons, so the report adds the
    // two numbers.
    const { created, skipped, warnings } = await commitKnownHosts(this.#entities, draft.knownHosts, vaultId)
    return {
      created: created > 0 ? { known_host: created } : {},
      updated: 0,
      skipped: draft.stats.skipped + skipped,
      warnings: [...draft.warnings, ...warnings],
    }
  }

  /**
   * Ignores case and outer spaces. An empty query finds every entry, since any text includes the
   * empty one. Without a vault id, the entries of all vaults are searched.
   */
  async search(query: string, vaultId?: string): Promise<RecordOf<'known_host'>[]> {
    const wanted = query.trim().toLowerCase()
    const entities = this.#entities
    const entries = await (vaultId ? entities.list('known_host', vaultId) : entities.listAll('known_host'))
    return entries.filter(({ hostPattern, keyType, fingerprintSha256, comment = '' }) =>
      [hostPattern, keyType, fingerprintSha256, comment].some((text) => text.toLowerCase().includes(wanted)),
    )
  }
}

/** Saves the entries that the vault does not have yet, in one transaction. */
export function commitKnownHosts(
  entities: EntityService,
  drafts: readonly KnownHostDraft[],
  vaultId: string,
): Promise<KnownHostsReport> {
  return entities.transaction(async (inner) => {
    // Read inside the transaction, so that the comparison and the saves belong together.
    const known = new Set((await inner.list('known_host', vaultId)).map(identityOf))
    const now = inner.context.clock()
    const base = { type: 'known_host', vaultId, createdAt: now, updatedAt: now } as const
    const warnings = []
    let created = 0
    for (const draft of drafts) {
      const fingerprintSha256 = sshFingerprintSha256(draft.publicKey)
      if (!fingerprintSha256) warnings.push({ message: `Invalid public key for ${draft.hostPattern}` })
      else if (!known.has(identityOf(draft))) {
        // `base` follows the draft, so its type, vault and times win over fields of the same name.
        // The key is stored trimmed, just as the identity compares it.
        await inner.save({ ...draft, ...base, id: newId(), publicKey: draft.publicKey.trim(), fingerprintSha256 })
        // Of two equal entries in one file, the first is saved with its comment, and the second is
        // skipped.
        known.add(identityOf(draft))
        created++
      }
    }
    return { created, skipped: drafts.length - created, warnings }
  })
}

/** The fingerprint of a base64 public key, as OpenSSH prints it. Undefined if the text is not a key. */
function sshFingerprintSha256(publicKey: string): string | undefined {
  try {
    const blob = fromB64(publicKey.trim())
    // A SHA-256 hash has 32 bytes, which are 44 characters in base64 with a single '=' at the end,
    // so replacing one is enough and leaves 43. Empty bytes are ruled out first because they would
    // have a valid hash, too.
    return blob.length > 0 ? `SHA256:${hash('sha256', blob, 'base64').replace('=', '')}` : undefined
  } catch {
    return undefined
  }
}

/** Entries that differ only in their comments are equal. */
function identityOf({ hostPattern, port, keyType, publicKey, marker }: KnownHostDraft): string {
  // JSON quotes each text, so a separator within a pattern cannot make two different entries look
  // equal.
  return JSON.stringify([hostPattern, port, keyType, publicKey.trim(), marker])
}
