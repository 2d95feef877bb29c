/*
 * Imports known_hosts files in up to two rounds and searches the saved entries. After parsing, the
 * entries that need the person's consent are picked out as extras. If there are some and the
 * caller has not answered yet, they are returned and nothing is written. Otherwise the refused
 * ones are removed, and the rest goes to the commit, which saves in one transaction what the vault
 * lacks. The service keeps nothing between the rounds, so the second one needs the file's content
 * again.
 */
import { errorWithText } from '#core-model/error-text'
import type { FileExtra } from '#core-model/records/file-extras'
import type { ImportReport, ImportWarning } from '#core-model/records/import-records'
import { assertWritable, getVault } from '../vaults/vault-rules.ts'
import type { RecordOf } from '#store/types'
import type { EntityService, ImporterPort } from '../context.ts'
import { extrasOfHostKeys, withoutHostKeyExtras } from '../import/file-extras.ts'
import { hostKeyIdentity, type KnownHostDraft, knownHostRecord } from './known-host-drafts.ts'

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

  /**
   * If the file has entries that need the person's permission, and `allowed` does not answer for them, nothing is saved
   * and the report has these entries, and the number of the others that are new.
   */
  async importFile(
    content: string,
    vaultId: string,
    { allowed, isOwn, signal }: { allowed?: readonly string[]; isOwn?: boolean; signal?: AbortSignal } = {},
  ): Promise<ImportReport & { extras?: FileExtra[]; others?: number }> {
    assertWritable(await getVault(this.#entities.context, vaultId))
    const draft = await this.#importer.parse('known_hosts', { content }, async () => null, signal)
    // Computed anew in each round, so the ids in `allowed` only work if the same entry gets the
    // same id both times.
    const extras = await extrasOfHostKeys(this.#entities, draft.knownHosts, isOwn)
    // A missing `allowed` means that nobody was asked, while an empty list means that all extras
    // are refused. Testing its length instead would ask again after a refusal.
    if (!allowed && extras.length > 0) {
      const saved = new Set((await this.#entities.list('known_host', vaultId)).map(hostKeyIdentity))
      // Entries that the vault has already are left out, so the number tells what would be added
      // besides the extras.
      const others = withoutHostKeyExtras(draft.knownHosts, extras).filter((one) => !saved.has(hostKeyIdentity(one)))
      return { created: {}, updated: 0, skipped: 0, warnings: [], extras, others: others.length }
    }
    // The last point at which the import can be cancelled, as the commit does not get the signal.
    signal?.throwIfAborted()
    // With two extras a and b and `allowed` [a], only b is refused. Ids that match no extra have
    // no effect.
    const refused = extras.filter(({ id }) => !allowed?.includes(id))
    // Refused entries are gone before the commit, so they do not appear in its skipped count.
    const entries = withoutHostKeyExtras(draft.knownHosts, refused)
    const { created, skipped, warnings } = await commitKnownHosts(this.#entities, entries, vaultId)
    return {
      created: created > 0 ? { known_host: created } : {},
      updated: 0,
      skipped: draft.stats.skipped + skipped,
      warnings: [...draft.warnings, ...warnings],
    }
  }

  /**
   * The query is trimmed and put in lower case like the fields, so ' rACK ' finds the comment
   * 'Rack 4'. A blank query returns everything.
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
  // If one save throws, the error leaves the callback, and no report is returned.
  return entities.transaction(async (inner) => {
    const known = new Set((await inner.list('known_host', vaultId)).map(hostKeyIdentity))
    const now = inner.context.clock()
    const warnings = []
    let created = 0
    for (const draft of drafts) {
      // All records of one import share the same time. There is no record if the key cannot be
      // decoded or is empty.
      const record = knownHostRecord(draft, vaultId, now)
      // The warning is stored as plain data with a code and the host, which fits a report better
      // than an error object.
      if (!record) warnings.push(errorWithText('IMPORT_publicKey', { host: draft.hostPattern }).toJSON())
      else if (!known.has(hostKeyIdentity(draft))) {
        await inner.save(record)
        // Keeps the set in step with the saves, so that a repeated line in the same file is
        // skipped.
        known.add(hostKeyIdentity(draft))
        created++
      }
    }
    // Covers duplicates and invalid keys alike: four drafts with one duplicate and one invalid key
    // give 2 created and 2 skipped.
    return { created, skipped: drafts.length - created, warnings }
  })
}
