import { errorWithText } from '#core-model/error-text'
import type { BackupPreview } from '#contract/ipc/views/data'
import type { Vault } from '#core-model/records/entities'
import { isVelmarchError } from '#core-model/errors'
import { newId } from '#core-model/ids'
import type { ImportReport } from '#core-model/records/import-records'
import type { RestoreChoices } from '#core-model/records/restore-plan'
import { routeOf } from '#core-model/hosts/route'
import { type ExchangeSnippet, writeSnippetsFile } from '#core-model/snippets/snippets-file'
import { createBackup, openBackup } from '#crypto/backup'
import { type KdfCost, KDF_MODERATE, kdfFloorFor } from '#crypto/kdf'
import { CryptoError } from '#crypto/provider'
import { withOrigin } from './origin.ts'
import { BackupPayload, encodePayload, readVaults } from './payload.ts'
import { previewRestore, restoreChosen } from './plan.ts'
import type { EntityService, ExportSource, ImporterPort } from '../context.ts'
import { hostOf, loadResolveSnapshot } from '../hosts/hosts.ts'
import { blocksPlaintext, keepsItemsInTeam, policyRefusal } from '../vaults/vault-policy.ts'

interface ExportOptions {
  importer: ImporterPort
  backupKdf: KdfCost | undefined
  /** Awaited before a restore writes anything. */
  beforeOverwrite: () => Promise<unknown>
}

/** Without a vault id, includes every vault that may be exported. */
type HostSelection = Pick<ExportSource, 'keyPath'> & {
  vaultId?: string | undefined
  /** Those of the person's ssh_config file, by host id. */
  proxyCommands?: ReadonlyMap<string, string | undefined>
}

/** Exports the library as plain text for other programs, or as an encrypted backup that can be restored. */
export class ExportService {
  readonly #entities: EntityService
  readonly #options: ExportOptions
  readonly #cost: KdfCost
  #opened: { previewId: string; payload: BackupPayload } | undefined

  constructor(entities: EntityService, options: ExportOptions) {
    this.#entities = entities
    this.#options = options
    this.#cost = options.backupKdf ?? KDF_MODERATE
  }

  async sshConfig(selection: HostSelection = {}): Promise<string> {
    const source = await this.#source(selection)
    return this.#options.importer.toSshConfig(source)
  }

  async csv(selection: HostSelection = {}): Promise<string> {
    const source = await this.#source(selection)
    return this.#options.importer.toCsv(source)
  }

  async snippetsJson({ vaultId, ids }: { vaultId?: string | undefined; ids?: string[] | undefined }): Promise<string> {
    const isExported = await this.#plaintextFilter(vaultId)
    const packages = (await this.#entities.listAll('snippet_package')).filter(isExported)
    const names = new Map<string | null, string>(packages.map(({ id, name }) => [id, name]))
    const snippets = (await this.#entities.listAll('snippet')).filter(
      (snippet) => isExported(snippet) && (ids?.includes(snippet.id) ?? true),
    )
    const used = new Set(snippets.map(({ packageId }) => packageId))
    return writeSnippetsFile(
      packages.filter(({ id }) => !ids || used.has(id)),
      snippets.map(({ name, description, script, kind, packageId }): ExchangeSnippet => ({
        name,
        description,
        script,
        ...(kind !== 'command' && { kind }),
        package: names.get(packageId) ?? null,
      })),
    )
  }

  /** With `vaultIds`, for somebody who is about to delete these vaults. */
  async backup(password: string, options: { vaultIds?: string[] | undefined; device?: unknown } = {}) {
    const vaults = await readVaults(this.#entities, options.vaultIds)
    const payload = { exportedAt: this.#entities.context.clock(), vaults, device: options.device }
    return this.seal(payload, password, options.vaultIds !== undefined)
  }

  /**
   * A team's policy can exclude its items from the backups of everybody except the owner. `isLastCopy`: the team may be
   * gone, so whoever opens the file can restore the vaults as their own.
   */
  async seal(payload: BackupPayload, password: string, isLastCopy = false): Promise<Uint8Array> {
    const { context } = this.#entities
    const staysInTeam = (vault: Vault) =>
      vault.permission !== 'owner' && orUnknown(() => keepsItemsInTeam(context, vault))
    const vaults = payload.vaults
      .filter(({ vault }) => !staysInTeam(vault))
      .map(({ vault, ...content }) => ({
        ...content,
        vault: isLastCopy ? { ...vault, permission: 'owner' as const } : vault,
      }))
    const proven = await Promise.all(vaults.map((content) => withOrigin(context, content, payload.device)))
    return createBackup(context.crypto, password, await encodePayload({ ...payload, vaults: proven }), this.#cost)
  }

  /** Opens a backup and returns what restoring it would change. */
  async previewBackup(file: Uint8Array, password: string): Promise<BackupPreview> {
    const decrypted = await openBackup(this.#entities.context.crypto, password, file, kdfFloorFor(this.#cost))
    const { data: payload } = BackupPayload.safeParse(decrypted)
    if (!payload) throw new CryptoError('CRYPTO_BAD_VERSION', 'Not a valid velmarchbackup file: bad payload')
    const plan = await previewRestore(this.#entities, payload, 'backup')
    this.#opened = { previewId: newId(), payload }
    return { ...plan, previewId: this.#opened.previewId }
  }

  /** Restores the backup that was opened last. `device` gets the data that is not part of a vault. */
  async restore(
    previewId: string,
    choices: RestoreChoices,
    { device }: { device?: (record: unknown) => Promise<unknown> } = {},
  ): Promise<ImportReport> {
    const opened = this.#opened
    if (opened?.previewId !== previewId) throw errorWithText('PREVIEW_NOT_FOUND')
    await this.#options.beforeOverwrite()
    const done = await this.#entities.transaction((inner) => restoreChosen(inner, opened.payload, 'backup', choices))
    this.#opened = undefined
    if (done.device !== undefined) await device?.(done.device)
    return done.report
  }

  /** An opened backup contains passwords and private keys. */
  forgetBackup(): void {
    this.#opened = undefined
  }

  async #source({ vaultId, keyPath, proxyCommands }: HostSelection): Promise<ExportSource> {
    const isExported = await this.#plaintextFilter(vaultId)
    const snapshot = await loadResolveSnapshot(this.#entities)
    return {
      hosts: [...snapshot.hosts.values()].filter(isExported),
      groups: [...snapshot.groups.values()].filter(isExported),
      tags: (await this.#entities.listAll('tag')).filter(isExported),
      identities: [...snapshot.identities.values()].filter(isExported),
      keys: [...snapshot.keys.values()].filter(isExported),
      resolve: (hostId) => snapshot.resolve(hostOf(snapshot, hostId)),
      routeTo: (host) => {
        return { ...routeOf(host, snapshot.resolve(host), snapshot.hosts), command: proxyCommands?.get(host.id) }
      },
      ...(keyPath && { keyPath }),
    }
  }

  /** When exporting all vaults, those with a policy against it are skipped. Exporting one of them alone throws. */
  async #plaintextFilter(vaultId: string | undefined): Promise<(record: { vaultId: string }) => boolean> {
    const { context } = this.#entities
    const vaults = await context.store.listVaults()
    if (vaultId === undefined) {
      const blocked = vaults.filter((vault) => orUnknown(() => blocksPlaintext(context, vault)))
      return (record) => !blocked.some(({ id }) => id === record.vaultId)
    }
    const vault = vaults.find(({ id }) => id === vaultId)
    if (blocksPlaintext(context, vault)) throw policyRefusal('plaintext')
    return (record) => record.vaultId === vaultId
  }
}

/** A policy that cannot be determined counts as forbidding the export. */
function orUnknown(forbids: () => boolean): boolean {
  try {
    return forbids()
  } catch (error) {
    if (isVelmarchError(error, 'POLICY_UNAVAILABLE')) return true
    throw error
  }
}
