import type { EntityType } from '#core-model/base'
import type { Identity, SshKey } from '#core-model/keys/credentials'
import type { Entity } from '#core-model/records/entities'
import type { Group, Host, Tag } from '#core-model/hosts/hosts'
import type { ImportDraft, ImportKind } from '#core-model/records/import-records'
import type { EffectivePolicy } from '#core-model/policy/policy'
import type { PolicyScope } from '#core-model/policy/policy-catalogue'
import type { ResolvedHostConfig } from '#core-model/hosts/resolve-host'
import type { Settings } from '#core-model/settings/settings'
import type { CryptoProvider } from '#crypto/provider'
import type { Store } from '#store/store'
import type { ChangeEvent, RecordOf, StoredRecord } from '#store/types'

/** What the services of an open profile have at hand. */
export interface ServiceContext {
  /** Within a transaction, the store of that transaction. */
  readonly store: Store
  readonly crypto: CryptoProvider
  readonly platform: string
  clock(): number
  /** As they apply to the member's own data. */
  settings(): Settings
  /** Fails for a team whose policy cannot be read now. */
  policy(scope: PolicyScope): EffectivePolicy
  /** Also hears, with every type and no id, that an account ended on this device. Gives the way to stop. */
  onChange(listener: (event: ChangeEvent) => void): () => void
}

export interface SaveOptions {
  /** The record never leaves the device. */
  localOnly?: boolean
  /** The person saved it in its editor, so that no other member's change is suspected behind it. */
  approve?: boolean
  /** Off keeps the record's own times, as a restore does. */
  touch?: boolean
}

/**
 * The one door to the records of a profile. They come with their secrets and without those of held vaults, and are
 * never changed in place.
 */
export interface EntityService {
  readonly context: ServiceContext
  list<Type extends EntityType>(type: Type, vaultId?: string): Promise<RecordOf<Type>[]>
  get(id: string): Promise<StoredRecord | undefined>
  /** Fails when there is none. */
  require(id: string): Promise<StoredRecord>
  save<Saved extends Entity>(record: Saved, options?: SaveOptions): Promise<RecordOf<Saved['type']>>
  /** What depends on a record goes with it, or moves up when it lay in a deleted group. `cascade` deletes that too. */
  delete(ids: readonly string[], options?: { cascade?: boolean }): Promise<void>
  /** A copy beside it, with another name. */
  duplicate(id: string): Promise<StoredRecord>
  /**
   * Everything that the body does through the service it is given commits together, and is heard of once; when the body
   * fails, nothing of it was done. The body uses only that service and its `context`. A transaction within it can fail
   * alone.
   */
  transaction<Result>(body: (entities: EntityService) => Promise<Result>): Promise<Result>
}

/** What a plaintext export is written from. */
export interface ExportSource {
  hosts: Host[]
  groups: Group[]
  tags: Tag[]
  identities: Identity[]
  keys: SshKey[]
  resolve(hostId: string): ResolvedHostConfig
  /** The file that may be named for a key. */
  keyPath?(keyId: string): string
}

export interface ImportInput {
  /** Empty for a folder of session files. */
  content: string
  /** As the person gave it. */
  path?: string
  /** Texts that were read beforehand, by path. */
  files?: Record<string, string>
  /** From the header of a CSV column to the field it stands for. */
  mapping?: Record<string, string>
  /** The paths that a pattern of an Include line names. */
  glob?: (pattern: string) => Promise<string[]>
}

/** For a path as an import writes it. Null when the file cannot or may not be read. */
export type ReadFile = (path: string) => Promise<string | null>

/** Reads and writes the formats of other programs. */
export interface ImporterPort {
  parse(kind: ImportKind, input: ImportInput, readFile: ReadFile): Promise<ImportDraft>
  toSshConfig(source: ExportSource): Promise<string>
  toCsv(source: ExportSource): Promise<string>
}
