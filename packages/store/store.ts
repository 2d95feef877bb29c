import { ZodError } from 'zod'
import { ENTITY_TYPES, type EntityType } from '#core-model/base'
import { Emitter } from '#core-model/emitter'
import type { Entity, Vault } from '#core-model/records/entities'
import type { HistoryType } from '#core-model/records/history'
import { createLogger } from '#core-model/logger'
import { KEY_BYTES } from '#crypto/envelope'
import { ROW_TYPES } from '#crypto/labels'
import type { CryptoProvider } from '#crypto/provider'
import {
  deleteItem,
  ITEM_COLUMNS,
  type ItemRow,
  readItem,
  readWhole,
  rewriteItem,
  type WholeItem,
  writeItem,
} from './items.ts'
import { LocalIds } from './local-ids.ts'
import { Records } from './records.ts'
import { readable, RowSeal } from './row-seal.ts'
import { assertIntact, lossMark } from './salvage.ts'
import { type BeforeMigrate, runMigrations } from './schema.ts'
import {
  cursorTable,
  logChunkTable,
  metaTable,
  outboxTable,
  PAGE_ROWS,
  pinnedKeyTable,
  recordingTable,
  secretTable,
} from './side-tables.ts'
import type { KeyName } from './stored-names.ts'
import { filterInSlices, mapInSlices, yieldIfOverdue } from './time-slice.ts'
import type {
  ChangeEvent,
  DeleteOptions,
  RecordOf,
  SqlDriver,
  SqlHandle,
  StoredRecord,
  Tombstone,
  WriteOptions,
} from './types.ts'
import { readVaults, restoreOwnVaults, SELECT_VAULTS, type VaultRow, writeVault } from './vaults.ts'

const logger = createLogger('core-store')

/** The place where a profile stores keys outside its database. */
export interface SecretStore {
  get(name: KeyName): Promise<Uint8Array | null | undefined>
  set(name: KeyName, bytes: Uint8Array): Promise<void>
}

export interface StoreOptions {
  driver: SqlDriver
  secrets: SecretStore
  crypto: CryptoProvider
  profileId: string
  beforeMigrate?: BeforeMigrate
}

export interface ItemFilter<Type extends EntityType> {
  type: Type | readonly Type[]
  vaultId?: string
}

/** Why a record cannot be read. */
type Unreadable = 'damaged' | 'newer'

const LOCAL_IDS = 'sync.localIds'

/** Shared by a store and those of its transactions. */
interface Profile {
  rows: RowSeal
  flush: SqlDriver['flush']
  peek: SqlDriver['peek']
  changes: Emitter<[ChangeEvent]>
  /** Hosts and groups that still have settings of an earlier version. */
  retired: Set<string>
  /** Records that are left out, by id. */
  unreadable: Map<string, Unreadable>
  /** Of records that have moved to another vault since the start, and of replaced vaults, by the ids before. */
  newIds: Map<string, string>
}

/**
 * Each of these types is read separately, when it is first needed: histories and logs grow for years, the settings are
 * needed before the library is read, and forwarding rules while the first window still waits for its hosts.
 */
const SEPARATE_TYPES: readonly EntityType[] = [
  'connection_history',
  'command_history',
  'session_log',
  'synced_settings',
  'port_forward_rule',
]
/** The first screen needs these. Other types are read after them, and can be several times as long. */
const FIRST_TYPES: readonly EntityType[] = ['host', 'group', 'tag']
const OTHER_TYPES = ENTITY_TYPES.filter((type) => !SEPARATE_TYPES.includes(type) && !FIRST_TYPES.includes(type))

/**
 * The records of one profile, encrypted in its database and in plain text in memory. The body of a `transaction` gets a
 * store of its own, which includes its changes. All others see them after the commit, and get one event. The writer's
 * own promise resolves later, when the change is on the disk.
 */
export class Store {
  readonly outbox
  readonly cursors
  readonly logChunks
  readonly recordings
  readonly meta
  readonly secrets
  readonly pinnedKeys
  readonly loss

  readonly #sql: SqlHandle
  /**
   * For single statements that must survive a power failure. Logs, recordings and sync cursors may lose their last
   * seconds.
   */
  readonly #lasting: SqlHandle
  readonly #profile: Profile
  readonly #outer: Store | undefined
  readonly #records: Records
  readonly #loaded = new Set<EntityType>()
  readonly #loading = new Map<EntityType, Promise<void>>()
  #vaults: Vault[] | undefined
  #localIds = new LocalIds([])

  static async open({ driver, secrets, crypto, profileId, beforeMigrate }: StoreOptions): Promise<Store> {
    await crypto.ready()
    await assertIntact(driver)
    await runMigrations(driver, beforeMigrate)
    const keyName = `velmarch.ddk.${profileId}` as const
    let key = await secrets.get(keyName)
    if (!key) {
      key = crypto.randomBytes(KEY_BYTES)
      await secrets.set(keyName, key)
    }
    const changes = new Emitter<[ChangeEvent]>(logger.error, 'A change listener failed')
    const store = new Store(driver, {
      rows: new RowSeal(crypto, key),
      changes,
      retired: new Set(),
      unreadable: new Map(),
      newIds: new Map(),
      flush: () => driver.flush(),
      peek: driver.peek,
    })
    // If the database was encrypted with another key, this throws here and not at some later read.
    if (await restoreOwnVaults(driver, store.#profile.rows)) await store.loss.set(true)
    // If they are damaged, sync brings the records concerned once more, under other ids.
    store.#localIds = LocalIds.parse(await store.meta.get(LOCAL_IDS).catch(() => undefined))
    return store
  }

  private constructor(sql: SqlHandle, profile: Profile, outer?: Store) {
    this.#sql = sql
    this.#lasting = outer ? sql : { ...sql, run: (...args) => sql.run(...args).finally(profile.flush) }
    this.#profile = profile
    this.#outer = outer
    this.#records = new Records(outer && outer.#records)
    this.#vaults = outer && outer.#vaults
    if (outer) this.#localIds = outer.#localIds
    this.outbox = outboxTable(sql)
    this.cursors = cursorTable(sql)
    this.logChunks = logChunkTable(sql, profile.rows)
    this.recordings = recordingTable(sql, profile.rows)
    this.meta = metaTable(this.#lasting, profile.rows, outer ? sql.get : profile.peek)
    this.secrets = secretTable(this.#lasting, profile.rows)
    this.pinnedKeys = pinnedKeyTable(this.#lasting)
    this.loss = lossMark(sql)
  }

  /**
   * Everything that the body does with the given store is committed together, or not at all if it throws. A nested
   * `transaction` can fail alone, so that one invalid record does not undo a whole import.
   */
  async transaction<T>(body: (store: Store) => Promise<T>): Promise<T> {
    // The whole library: otherwise the body would read it just for itself.
    await Promise.all([this.#load('key'), this.#load('port_forward_rule')])
    return this.#commit(body)
  }

  /** Called after each commit that changed records. Returns the unsubscribe function. */
  onChange(listener: (event: ChangeEvent) => void): () => void {
    return this.#profile.changes.on(listener)
  }

  async getItem(id: string): Promise<StoredRecord | undefined> {
    // A loop over thousands of cached records runs no statement, and would never yield to the event loop.
    await yieldIfOverdue()
    const known = this.#records.get(id)
    if (known) return known
    this.#keep(await this.#sql.all<ItemRow>(`SELECT ${ITEM_COLUMNS} FROM items WHERE id = ? AND deleted = 0`, [id]))
    return this.#records.get(id)
  }

  /** Those that exist, by id. Needs one query for every hundred that are not in memory. */
  async getItems(ids: readonly string[]): Promise<Map<string, StoredRecord>> {
    const missing = await filterInSlices(ids, (id) => !this.#records.get(id))
    for (let at = 0; at < missing.length; at += PAGE_ROWS)
      this.#keep(
        await this.#sql.all<ItemRow>(
          `SELECT ${ITEM_COLUMNS} FROM items WHERE id IN (SELECT value FROM json_each(?)) AND deleted = 0`,
          [JSON.stringify(missing.slice(at, at + PAGE_ROWS))],
        ),
      )
    return new Map((await mapInSlices(ids, (id) => this.#records.get(id) ?? [])).flat().map((item) => [item.id, item]))
  }

  /** The record as it is synced. */
  getWhole(id: string): Promise<WholeItem | undefined> {
    return readWhole(this.#sql, this.#profile.rows, id)
  }

  listItems<Type extends EntityType>(filter: ItemFilter<Type>): Promise<RecordOf<Type>[]>
  listItems(filter?: { vaultId?: string }): Promise<StoredRecord[]>
  async listItems({ type = ENTITY_TYPES, vaultId }: Partial<ItemFilter<EntityType>> = {}): Promise<StoredRecord[]> {
    const types = typeof type === 'string' ? [type] : type
    for (const wanted of types) await this.#load(wanted)
    await yieldIfOverdue()
    // `flatMap` takes a millisecond for 20,000 records.
    const records = ([] as StoredRecord[]).concat(...types.map((wanted) => this.#records.list(wanted)))
    return vaultId === undefined ? records : records.filter((record) => record.vaultId === vaultId)
  }

  /** The history of one host, or without an id, what belongs to no saved host. */
  async listHistory<Type extends HistoryType>(type: Type, hostId: string | null): Promise<RecordOf<Type>[]> {
    await this.#load(type)
    return this.#records.historyOf(type, hostId)
  }

  /** The number of records by type, without decrypting them. */
  async countItems(): Promise<ReadonlyMap<EntityType, number>> {
    const rows = await this.#sql.all<{ type: EntityType; count: number }>(
      'SELECT type, count(*) AS count FROM items WHERE deleted = 0 GROUP BY type',
    )
    return new Map(rows.map(({ type, count }) => [type, count]))
  }

  /**
   * The ids and revisions of a vault's records that the server has had, or of the deleted ones, without decrypting
   * them.
   */
  listSynced(vaultId: string, { deleted = false } = {}): Promise<{ id: string; revision: number }[]> {
    return this.#sql.all(
      'SELECT id, revision FROM items WHERE vault_id = ? AND deleted = ? AND local_only = 0 AND (deleted OR revision > 0)',
      [vaultId, Number(deleted)],
    )
  }

  /** The vaults that have records with these ids, or had them and still sync their deletion. */
  async ownersOf(ids: readonly string[]): Promise<ReadonlyMap<string, string>> {
    const owners = new Map<string, string>()
    for (let at = 0; at < ids.length; at += PAGE_ROWS) {
      const rows = await this.#sql.all<{ id: string; vaultId: string }>(
        `SELECT id, vault_id AS vaultId FROM items WHERE id IN (SELECT value FROM json_each(?))
         AND (deleted = 0 OR vault_id IN (SELECT id FROM vaults WHERE kind <> 'local'))`,
        [JSON.stringify(ids.slice(at, at + PAGE_ROWS))],
      )
      for (const { id, vaultId } of rows) owners.set(id, vaultId)
    }
    return owners
  }

  get localIds(): LocalIds {
    return this.#localIds
  }

  async setLocalIds(ids: LocalIds): Promise<void> {
    await this.meta.set(LOCAL_IDS, ids.table)
    this.#localIds = ids
  }

  /** Changes records that are the same on other devices, which therefore need not hear of it. */
  rewriteItems(ids: readonly string[], change: (entity: Entity) => Entity): Promise<void> {
    return this.#commit(async (inner) => {
      for (const id of ids) {
        const record = await rewriteItem(inner.#sql, inner.#profile.rows, id, change)
        if (record) inner.#records.change(record.type, id, record)
      }
    })
  }

  /** To a source of revisions that has not heard of these deletions. */
  async moveTombstones(from: string, to: string): Promise<void> {
    await this.#sql.run('UPDATE items SET vault_id = ?, revision = 0 WHERE vault_id = ? AND deleted = 1', [to, from])
  }

  async listTombstones(type: EntityType): Promise<Tombstone[]> {
    const rows = await this.#sql.all<ItemRow & { updated_at: number }>(
      `SELECT ${ITEM_COLUMNS}, updated_at FROM items WHERE type = ? AND deleted = 1`,
      [type],
    )
    return rows.map(({ id, vault_id, revision, dirty, local_only, updated_at }) => ({
      id,
      vaultId: vault_id,
      type,
      deletedAt: updated_at,
      revision,
      dirty: dirty === 1,
      localOnly: local_only === 1,
    }))
  }

  putItem(entity: Entity, options?: WriteOptions): Promise<void> {
    return this.putItems([{ entity, options }])
  }

  async putItems(entries: readonly { entity: Entity; options?: WriteOptions | undefined }[]): Promise<void> {
    if (entries.length === 0) return
    await this.#commit(async (inner) => {
      for (const { entity, options = {} } of entries) {
        const record = await writeItem(inner.#sql, inner.#profile.rows, entity, options)
        inner.#records.change(record.type, record.id, record)
        inner.#profile.retired.delete(record.id)
        inner.#profile.unreadable.delete(record.id)
      }
    })
  }

  deleteItem(id: string, options?: DeleteOptions): Promise<void> {
    return this.deleteItems([{ id, options }])
  }

  async deleteItems(entries: readonly { id: string; options?: DeleteOptions | undefined }[]): Promise<void> {
    if (entries.length === 0) return
    await this.#commit(async (inner) => {
      for (const { id, options = {} } of entries) {
        const type = await deleteItem(inner.#sql, id, options)
        if (type) inner.#records.change(type, id)
        inner.#profile.unreadable.delete(id)
      }
    })
  }

  /**
   * Within a transaction: its event tells under which ids records go on in another vault, or a vault itself. Whatever
   * runs with the old ids follows.
   */
  noteMoves(newIds: ReadonlyMap<string, string>): void {
    this.#records.noteMoves(newIds)
  }

  /** For whoever asks for the record by its old id. Unlike after `noteMoves`, nothing follows by itself. */
  rememberMove(from: string, to: string): void {
    const { newIds } = this.#profile
    newIds.set(from, to)
    // Moved back: the chain must not become a ring.
    newIds.delete(to)
  }

  /** The id under which a record goes on that has moved since the application was started. */
  movedTo(id: string): string | undefined {
    const { newIds } = this.#profile
    let newest = newIds.get(id)
    for (let next = newest; next; next = newIds.get(next)) newest = next
    return newest
  }

  /** The ids of hosts and groups that still have settings of an earlier version. Saving one removes them. */
  async itemsWithRetiredConfig(): Promise<string[]> {
    await this.#load('host')
    return [...this.#profile.retired]
  }

  /** The records that were found damaged so far, and those that only a newer version can read. */
  unreadable(): Record<Unreadable, number> {
    const found = [...this.#profile.unreadable.values()]
    const count = (kind: Unreadable) => found.filter((each) => each === kind).length
    return { damaged: count('damaged'), newer: count('newer') }
  }

  async listVaults(): Promise<Vault[]> {
    this.#vaults ??= readVaults(this.#profile.rows, await this.#sql.all<VaultRow>(SELECT_VAULTS))
    return this.#vaults.map((vault) => ({ ...vault }))
  }

  upsertVault(vault: Vault): Promise<void> {
    return this.#commit(async (inner) => {
      await writeVault(inner.#sql, inner.#profile.rows, vault)
      inner.#vaults = undefined
    })
  }

  /** Also deletes the vault's keys. The caller has to remove its records, waiting changes and cursor. */
  deleteVault(id: string): Promise<void> {
    return this.#commit(async (inner) => {
      await inner.#sql.run('DELETE FROM vault_keys WHERE vault_id = ?', [id])
      await inner.#sql.run('DELETE FROM vaults WHERE id = ?', [id])
      const { table } = inner.localIds
      const left = table.filter(({ vaultId }) => vaultId !== id)
      if (left.length < table.length) await inner.setLocalIds(new LocalIds(left))
      inner.#vaults = undefined
    })
  }

  async putVaultKey(vaultId: string, keyVersion: number, key: Uint8Array): Promise<void> {
    await this.#lasting.run(
      `INSERT INTO vault_keys (vault_id, key_version, enc) VALUES (?, ?, ?)
       ON CONFLICT (vault_id, key_version) DO UPDATE SET enc = excluded.enc`,
      [vaultId, keyVersion, this.#profile.rows.seal(ROW_TYPES.vaultKey, `${vaultId}:${keyVersion}`, key)],
    )
  }

  async getVaultKeys(vaultId: string): Promise<Map<number, Uint8Array>> {
    const rows = await this.#sql.all<{ keyVersion: number; enc: Uint8Array }>(
      'SELECT key_version AS keyVersion, enc FROM vault_keys WHERE vault_id = ?',
      [vaultId],
    )
    const open = ({ keyVersion, enc }: (typeof rows)[number]) =>
      [keyVersion, this.#profile.rows.open(ROW_TYPES.vaultKey, `${vaultId}:${keyVersion}`, enc)] as const
    return new Map(readable(rows, open, ({ keyVersion }) => ({ type: ROW_TYPES.vaultKey, vaultId, keyVersion })))
  }

  async deleteVaultKey(vaultId: string, keyVersion: number): Promise<void> {
    await this.#sql.run('DELETE FROM vault_keys WHERE vault_id = ? AND key_version = ?', [vaultId, keyVersion])
  }

  /** Makes the next pull read every vault from the beginning. */
  async clearCursors(): Promise<void> {
    await this.#sql.run('DELETE FROM sync_cursors')
  }

  /** Encrypts data for a file outside the database, like the content of a row. */
  sealSnapshot(rowId: string, parts: readonly Uint8Array[]): Promise<Uint8Array> {
    return this.#profile.rows.sealLong(ROW_TYPES.snapshot, rowId, parts)
  }

  /** Overwrites `sealed` with the decrypted data. */
  openSnapshot(rowId: string, sealed: Uint8Array): Uint8Array {
    return this.#profile.rows.openLong(ROW_TYPES.snapshot, rowId, sealed)
  }

  /**
   * The records in memory are updated immediately after awaiting a statement, because only then is it certain that no
   * other statement has run in between.
   */
  async #commit<T>(body: (inner: Store) => Promise<T>): Promise<T> {
    const [result, inner] = await this.#sql.transaction(async (tx) => {
      const store = new Store(tx, this.#profile, this)
      return [await body(store), store] as const
    })
    inner.#records.commitTo(this.#records)
    this.#vaults = inner.#vaults
    this.#localIds = inner.#localIds
    if (this.#outer) return result
    await yieldIfOverdue()
    this.#announce(this.#records.takeChanges())
    await this.#profile.flush()
    return result
  }

  #announce(event: ChangeEvent): void {
    for (const [from, to] of event.moved ?? []) this.rememberMove(from, to)
    if (event.ids.length > 0 || event.moved) this.#profile.changes.emit(event)
  }

  /** Reads all records of the type into memory, once. Types without a query of their own are read together. */
  #load(type: EntityType): Promise<void> {
    if (this.#hasLoaded(type)) return Promise.resolve()
    const types = [FIRST_TYPES, OTHER_TYPES].find((together) => together.includes(type)) ?? [type]
    const [pass = type] = types
    const read = async () => {
      if (types !== FIRST_TYPES && type !== 'synced_settings') await this.#load('host')
      await this.#readAll(types)
    }
    const loading = this.#loading.get(pass) ?? read().finally(() => this.#loading.delete(pass))
    this.#loading.set(pass, loading)
    return loading
  }

  #hasLoaded(type: EntityType): boolean {
    return this.#loaded.has(type) || (this.#outer !== undefined && this.#outer.#hasLoaded(type))
  }

  async #readAll(types: readonly EntityType[]): Promise<void> {
    const isWanted = 'deleted = 0 AND type IN (SELECT value FROM json_each(?))'
    // The index is enough for this query, so that a type with few records is found without reading the rows of all
    // others.
    const found = await this.#sql.get<{ rowIds: string }>(
      `SELECT json_group_array(rowid ORDER BY rowid) AS rowIds FROM items WHERE ${isWanted}`,
      [JSON.stringify(types)],
    )
    const rowIds: number[] = JSON.parse(found?.rowIds ?? '[]')
    for (let at = 0; at < rowIds.length; at += PAGE_ROWS)
      this.#keep(
        await this.#sql.all<ItemRow>(
          `SELECT ${ITEM_COLUMNS} FROM items WHERE rowid IN (SELECT value FROM json_each(?)) AND ${isWanted} ORDER BY rowid`,
          [JSON.stringify(rowIds.slice(at, at + PAGE_ROWS)), JSON.stringify(types)],
        ),
      )
    for (const type of types) this.#loaded.add(type)
  }

  #keep(rows: readonly ItemRow[]): void {
    const read = (row: ItemRow) => {
      const { record, retired } = readItem(this.#profile.rows, row)
      if (retired) this.#profile.retired.add(row.id)
      return record
    }
    const note = ({ id }: ItemRow, error: unknown) =>
      this.#profile.unreadable.set(id, error instanceof ZodError ? 'newer' : 'damaged')
    for (const record of readable(rows, read, ({ type, id }) => ({ type, id }), note)) this.#records.add(record)
  }
}
