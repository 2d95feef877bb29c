import type { EntityType } from '#core-model/base'
import type { Identity, SshKey } from '#core-model/keys/credentials'
import type { Entity } from '#core-model/records/entities'
import type { Group, Host, Tag } from '#core-model/hosts/hosts'
import type { ImportDraft, ImportKind } from '#core-model/records/import-records'
import type { EffectivePolicy } from '#core-model/policy/policy'
import type { HostRoute } from '#core-model/hosts/route'
import type { PolicyScope } from '#core-model/policy/policy-catalogue'
import type { ResolvedHostConfig } from '#core-model/hosts/resolve-host'
import type { Settings } from '#core-model/settings/settings'
import type { CryptoProvider } from '#crypto/provider'
import type { Store } from '#store/store'
import type { SecretName } from '#store/stored-names'
import type { ChangeEvent, RecordOf, StoredRecord } from '#store/types'

/** What the services of an open profile share. */
export interface ServiceContext {
  /** Within a transaction, this is the transaction's own store. */
  readonly store: Store
  readonly crypto: CryptoProvider
  readonly platform: string
  clock(): number
  /** The time by which something is old enough to be deleted. It ignores a clock that has just jumped ahead. */
  settledTime(): Promise<number>
  /** The settings that apply to the member's own data. */
  settings(): Settings
  /** Throws if the policy of a team cannot be determined now. */
  policy(scope: PolicyScope): EffectivePolicy
  /** Returns the unsubscribe function. */
  onChange(listener: (event: ChangeEvent) => void): () => void
}

/**
 * Who makes a change here. It needs no approval on this device, unlike what a sync, an import or a restore brings. See
 * `approvals/`.
 */
export type Author = 'person' | 'device'

export interface SaveOptions {
  /** The record is never synced. */
  localOnly?: boolean
  /** The id of the record that this is a copy of. What others have written in it still needs the person's approval. */
  copyOf?: string
  /** For copies and restores: the record keeps its own times, and references to records that are missing. */
  verbatim?: boolean
  /** A new record that the team does not let the person add stays on this device until it does. */
  mayWait?: boolean
}

/** What a deletion needs to be undone. It contains passwords. */
export interface Deletion {
  deleted: readonly StoredRecord[]
  /** The deleted records as they are synced, with the fields that only a newer version knows. */
  whole: ReadonlyMap<string, Entity>
  /** The records that have lost a tag, or were in a deleted group. */
  changed: readonly { before: StoredRecord; after: StoredRecord }[]
  /** The credentials of cloud accounts, by name. */
  secrets: ReadonlyMap<SecretName, string>
}

/**
 * The only access to the records of a profile. Records are returned with their secrets, are never changed in place, and
 * exclude those of hidden vaults.
 */
export interface EntityService {
  readonly context: ServiceContext
  /** The same records. What is written through this service counts as written by the author. */
  by(author: Author): EntityService
  list<Type extends EntityType>(type: Type, vaultId: string): Promise<RecordOf<Type>[]>
  /** Also reads a vault that is neither shown nor used. */
  listEvenHeld<Type extends EntityType>(type: Type, vaultId: string): Promise<RecordOf<Type>[]>
  /** Of all vaults. Only for lists that show or change them all: a record acts only in its own vault. */
  listAll<Type extends EntityType>(type: Type): Promise<RecordOf<Type>[]>
  /**
   * Follows a reference of a record in this vault. Undefined if there is no such record in the same vault: otherwise,
   * somebody who can write in one vault could make records of another act for them.
   */
  find<Type extends EntityType>(
    type: Type,
    id: string | null | undefined,
    vaultId: string,
  ): Promise<RecordOf<Type> | undefined>
  /** By an id that the person has chosen, in any vault. */
  get(id: string): Promise<StoredRecord | undefined>
  /** Throws if there is no such record. */
  require(id: string): Promise<StoredRecord>
  save<Saved extends Entity>(record: Saved, options?: SaveOptions): Promise<RecordOf<Saved['type']>>
  /**
   * Also deletes records that belong to a deleted one. The content of a deleted group moves one level up, unless
   * `cascade` deletes it too.
   */
  delete(ids: readonly string[], options?: { cascade?: boolean }): Promise<Deletion>
  /** Creates a copy next to the original, with another name. */
  duplicate(id: string): Promise<StoredRecord>
  /**
   * Everything that the body does with the given service is committed together and reported as one change. If the body
   * throws, nothing is changed. The body may use only that service and its `context`. A nested transaction can fail
   * alone.
   */
  transaction<Result>(body: (entities: EntityService) => Promise<Result>): Promise<Result>
}

/** The records for an export in plain text. */
export interface ExportSource {
  hosts: Host[]
  groups: Group[]
  tags: Tag[]
  identities: Identity[]
  keys: SshKey[]
  resolve(hostId: string): ResolvedHostConfig
  routeTo(host: Host): HostRoute
  /** The file name to write for a key. */
  keyPath?(keyId: string): string
}

export interface ImportInput {
  /** Empty when importing a folder of session files. */
  content: string
  /** As entered by the person. */
  path?: string
  /** Files that were already read, by path. */
  files?: Record<string, string>
  /** Maps the headers of CSV columns to fields. */
  mapping?: Record<string, string>
  /** Returns the paths that match the pattern of an Include line. */
  glob?: (pattern: string) => Promise<string[]>
}

/** Reads a path that occurs in an import. Null if the file cannot or must not be read. */
export type ReadFile = (path: string) => Promise<string | null>

/** Reads and writes the formats of other programs. */
export interface ImporterPort {
  parse(kind: ImportKind, input: ImportInput, readFile: ReadFile, signal?: AbortSignal): Promise<ImportDraft>
  toSshConfig(source: ExportSource): Promise<string>
  toCsv(source: ExportSource): Promise<string>
}
