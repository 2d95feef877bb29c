import type { EntityType } from '#core-model/base'
import { fromUtf8, utf8 } from '#core-model/bytes'
import { internalError } from '#core-model/errors'
import { newId } from '#core-model/ids'
import { SessionRecording } from '#core-model/terminal/session-recording'
import { ROW_TYPES } from '#crypto/labels'
import type { PinnedMemberKey, PinStore } from '#crypto/member-keys'
import { readable, type RowSeal } from './row-seal.ts'
import type { SecretName, ValueName } from './stored-names.ts'
import type { SqlHandle } from './types.ts'

const ID_LENGTH = 36

export type OutboxEntry = {
  seq: number
  itemId: string
  vaultId: string
  type: EntityType
  op: 'upsert' | 'delete'
  baseRevision: number
  idemKey: string
  createdAt: number
  attempts: number
  lastError: string | null
}

/** Leaves out changes of these types or items, and those that failed with one of these errors. */
export interface Without {
  /** Their deletions are not left out. */
  types?: readonly EntityType[]
  errors?: readonly string[]
  ids?: readonly string[]
}

/** The number of rows to decrypt at once. This takes about 2 ms, after which the event loop can continue. */
export const PAGE_ROWS = 100

const OUTBOX_COLUMNS = `seq, item_id AS itemId, vault_id AS vaultId, type, op, base_revision AS baseRevision,
  idem_key AS idemKey, created_at AS createdAt, attempts, last_error AS lastError`
const isAmong = (column: string) => `${column} IN (SELECT value FROM json_each(?))`

/** The changes that wait for the next push. Saving or deleting a record adds them. */
export const outboxTable = (sql: SqlHandle) => ({
  peek: (limit: number) => sql.all<OutboxEntry>(`SELECT ${OUTBOX_COLUMNS} FROM outbox ORDER BY seq LIMIT ?`, [limit]),

  /** Queues deletions again that the server had confirmed and has lost. */
  async deleteAgain(itemIds: readonly string[]): Promise<void> {
    await sql.run(
      `INSERT INTO outbox (item_id, vault_id, type, op, base_revision, idem_key, created_at)
       SELECT id, vault_id, type, 'delete', revision, ?, ? FROM items WHERE deleted = 1 AND ${isAmong('id')}
       ON CONFLICT DO NOTHING`,
      [newId(), Date.now(), JSON.stringify(itemIds)],
    )
  },

  /** Tells the server to forget the content of records that it had and that stay on this device from now on. */
  async withdraw(itemIds: readonly string[]): Promise<void> {
    await sql.run(
      `INSERT INTO outbox (item_id, vault_id, type, op, base_revision, idem_key, created_at)
       SELECT id, vault_id, type, 'upsert', revision, ?, ? FROM items
       WHERE local_only = 1 AND revision > 0 AND ${isAmong('id')}
       ON CONFLICT DO NOTHING`,
      [newId(), Date.now(), JSON.stringify(itemIds)],
    )
  },

  /** The waiting changes of these vaults. Those that failed come last, so that they never block the rest. */
  waiting: (vaultIds: readonly string[], limit: number, { errors = [], types = [], ids = [] }: Without = {}) =>
    sql.all<OutboxEntry>(
      `SELECT ${OUTBOX_COLUMNS} FROM outbox WHERE ${isAmong('vault_id')} AND (op = 'delete' OR NOT ${isAmong('type')})
       AND NOT ${isAmong("coalesce(last_error, '')")} AND NOT ${isAmong('item_id')} ORDER BY attempts, seq LIMIT ?`,
      [JSON.stringify(vaultIds), JSON.stringify(types), JSON.stringify(errors), JSON.stringify(ids), limit],
    ),

  /** Treats changes that failed like new ones. */
  async retry(seqs: readonly number[]): Promise<void> {
    await sql.run(`UPDATE outbox SET attempts = 0, last_error = NULL WHERE ${isAmong('seq')}`, [JSON.stringify(seqs)])
  },

  failed: () => sql.all<OutboxEntry>(`SELECT ${OUTBOX_COLUMNS} FROM outbox WHERE last_error IS NOT NULL ORDER BY seq`),

  /** The waiting changes by item id. Reads a few at a time, since there may be tens of thousands. */
  async find(itemIds: readonly string[]): Promise<Map<string, OutboxEntry>> {
    const found = new Map<string, OutboxEntry>()
    for (let at = 0; at < itemIds.length; at += PAGE_ROWS) {
      const rows = await sql.all<OutboxEntry>(`SELECT ${OUTBOX_COLUMNS} FROM outbox WHERE ${isAmong('item_id')}`, [
        JSON.stringify(itemIds.slice(at, at + PAGE_ROWS)),
      ])
      for (const row of rows) found.set(row.itemId, row)
    }
    return found
  },

  async count(vaultIds: readonly string[], { types = [] }: Pick<Without, 'types'> = {}): Promise<number> {
    const row = await sql.get<{ count: number }>(
      `SELECT count(*) AS count FROM outbox WHERE ${isAmong('vault_id')} AND (op = 'delete' OR NOT ${isAmong('type')})`,
      [JSON.stringify(vaultIds), JSON.stringify(types)],
    )
    return row?.count ?? 0
  },

  async ack(seqs: readonly number[]): Promise<void> {
    if (seqs.length === 0) return
    // The whole list is a single parameter, because a push can have more entries than a statement accepts parameters.
    await sql.run(`DELETE FROM outbox WHERE ${isAmong('seq')}`, [JSON.stringify(seqs)])
  },

  async ackVault(vaultId: string): Promise<void> {
    await sql.run('DELETE FROM outbox WHERE vault_id = ?', [vaultId])
  },

  async fail(seq: number, error: string): Promise<void> {
    await sql.run('UPDATE outbox SET attempts = attempts + 1, last_error = ? WHERE seq = ?', [error, seq])
  },

  /** The server has stored an earlier change of the item, so this one is now based on the new revision. */
  async rebase(seq: number, baseRevision: number): Promise<void> {
    await sql.run('UPDATE outbox SET base_revision = ? WHERE seq = ?', [baseRevision, seq])
  },
})

/** How far each vault was read from the account server. */
export const cursorTable = (sql: SqlHandle) => ({
  async get(vaultId: string): Promise<string | null> {
    const row = await sql.get<{ cursor: string }>('SELECT cursor FROM sync_cursors WHERE vault_id = ?', [vaultId])
    return row?.cursor ?? null
  },

  async set(vaultId: string, cursor: string): Promise<void> {
    await sql.run(
      `INSERT INTO sync_cursors (vault_id, cursor) VALUES (?, ?)
       ON CONFLICT (vault_id) DO UPDATE SET cursor = excluded.cursor`,
      [vaultId, cursor],
    )
  },
})

export function logChunkTable(sql: SqlHandle, rows: RowSeal) {
  const chunks = chunkTable(sql, rows, {
    table: 'log_chunks',
    owner: 'log_id',
    rowType: ROW_TYPES.logChunk,
    missing: (index, id) => internalError('STORE_LOG_CHUNK_NOT_FOUND', `No chunk ${index} for log ${id}`),
  })
  const deleteFrom = async (logId: string, from: number) => {
    await sql.run('DELETE FROM log_chunks WHERE log_id = ? AND idx >= ?', [logId, from])
  }
  const deleteBefore = async (logId: string, end: number) => {
    await sql.run('DELETE FROM log_chunks WHERE log_id = ? AND idx < ?', [logId, end])
  }
  return { ...chunks, deleteBefore, deleteFrom, deleteLog: (logId: string) => deleteFrom(logId, 0) }
}

export function recordingTable(sql: SqlHandle, rows: RowSeal) {
  type Row = { id: string; enc: Uint8Array }
  const read = ({ id, enc }: Row) => Object.freeze(SessionRecording.parse(rows.openJson(ROW_TYPES.recording, id, enc)))
  /** Everything that was listed or saved: decrypting thousands takes longer than the rest of opening their list. */
  const known = new Map<string, Readonly<SessionRecording>>()
  const chunks = chunkTable(sql, rows, {
    table: 'recording_chunks',
    owner: 'rec_id',
    rowType: ROW_TYPES.recordingChunk,
    missing: (index, id) => internalError('STORE_RECORDING_CHUNK_NOT_FOUND', `No chunk ${index} for recording ${id}`),
  })
  return {
    putChunk: chunks.put,
    getChunk: chunks.get,
    chunks: chunks.list,

    async put(recording: SessionRecording): Promise<void> {
      const record = SessionRecording.parse(recording)
      await sql.run(
        `INSERT INTO recordings (id, started_at, enc) VALUES (?, ?, ?)
         ON CONFLICT (id) DO UPDATE SET started_at = excluded.started_at, enc = excluded.enc`,
        [record.id, record.startedAt, rows.sealJson(ROW_TYPES.recording, record.id, record)],
      )
      known.set(record.id, Object.freeze(record))
    },

    async get(id: string): Promise<SessionRecording | undefined> {
      const row = await sql.get<Row>('SELECT id, enc FROM recordings WHERE id = ?', [id])
      return row && read(row)
    },

    /** Newest first. */
    async list(): Promise<SessionRecording[]> {
      const all = await sql.get<{ ids: string }>(
        'SELECT json_group_array(id ORDER BY started_at DESC, id) AS ids FROM recordings',
      )
      const ids: string[] = JSON.parse(all?.ids ?? '[]')
      const unread = ids.filter((id) => !known.has(id))
      for (let at = 0; at < unread.length; at += PAGE_ROWS) {
        const page = await sql.all<Row>(`SELECT id, enc FROM recordings WHERE ${isAmong('id')}`, [
          JSON.stringify(unread.slice(at, at + PAGE_ROWS)),
        ])
        // What was saved since then is newer.
        for (const recording of readable(page, read, ({ id }) => ({ type: ROW_TYPES.recording, id })))
          if (!known.has(recording.id)) known.set(recording.id, recording)
      }
      return ids.flatMap((id) => known.get(id) ?? [])
    },

    async delete(id: string): Promise<void> {
      await sql.transaction(async (tx) => {
        await tx.run('DELETE FROM recording_chunks WHERE rec_id = ?', [id])
        await tx.run('DELETE FROM recordings WHERE id = ?', [id])
      })
      known.delete(id)
    },

    async deleteOrphanChunks(): Promise<void> {
      await sql.run('DELETE FROM recording_chunks WHERE rec_id NOT IN (SELECT id FROM recordings)')
    },
  }
}

/** Small values that the parts of the application store under a name, as JSON. */
export function metaTable(sql: SqlHandle, rows: RowSeal, peek = sql.get) {
  const writing = new Map<ValueName, Promise<unknown>>()

  async function read(key: ValueName, get: SqlHandle['get']): Promise<unknown> {
    const row = await get<{ value: Uint8Array }>('SELECT value FROM meta WHERE key = ?', [key])
    return row && rows.openJson(ROW_TYPES.meta, key, row.value)
  }

  return {
    get: (key: ValueName): Promise<unknown> => read(key, sql.get),

    /** Does not wait for a transaction, but for an earlier `set` of the same key. */
    async peek(key: ValueName): Promise<unknown> {
      await writing.get(key)?.catch(() => {})
      return read(key, peek)
    },

    /** Values cannot be deleted: null clears one. */
    async set(key: ValueName, value: unknown): Promise<void> {
      const written = sql.run(
        'INSERT INTO meta (key, value) VALUES (?, ?) ON CONFLICT (key) DO UPDATE SET value = excluded.value',
        [key, rows.sealJson(ROW_TYPES.meta, key, value)],
      )
      writing.set(key, written)
      await written.finally(() => writing.get(key) === written && writing.delete(key))
    },

    /** Of the keys that consist of this prefix and a record's id, deletes those of deleted records, except of one type. */
    async deleteOrphans(prefix: ValueName, keptType: EntityType | null = null): Promise<void> {
      await sql.run(
        `DELETE FROM meta WHERE key >= ? AND key < ? AND length(key) = ? AND NOT EXISTS
           (SELECT 1 FROM items WHERE id = substr(key, ?) AND (deleted = 0 OR type = ?))`,
        [prefix, `${prefix}\u{10ffff}`, prefix.length + ID_LENGTH, prefix.length + 1, keptType],
      )
    },
  }
}

/** Named secrets that stay on this device. */
export const secretTable = (sql: SqlHandle, rows: RowSeal) => ({
  async get(name: SecretName): Promise<string | null> {
    const row = await sql.get<{ enc: Uint8Array }>('SELECT enc FROM local_secrets WHERE name = ?', [name])
    return row ? fromUtf8(rows.open(ROW_TYPES.localSecret, name, row.enc)) : null
  },

  async set(name: SecretName, text: string): Promise<void> {
    await sql.run(
      'INSERT INTO local_secrets (name, enc) VALUES (?, ?) ON CONFLICT (name) DO UPDATE SET enc = excluded.enc',
      [name, rows.seal(ROW_TYPES.localSecret, name, utf8(text))],
    )
  },

  async delete(name: SecretName): Promise<void> {
    await sql.run('DELETE FROM local_secrets WHERE name = ?', [name])
  },

  /** Of the names that begin with this prefix and a record's id, deletes those of records that were deleted earlier. */
  async deleteOrphans(prefix: SecretName, deletedBefore: number): Promise<void> {
    await sql.run(
      `DELETE FROM local_secrets WHERE name >= ? AND name < ? AND EXISTS
         (SELECT 1 FROM items WHERE id = substr(name, ?, ?) AND deleted = 1 AND updated_at < ?)`,
      [prefix, `${prefix}\u{10ffff}`, prefix.length + 1, ID_LENGTH, deletedBefore],
    )
  },
})

/** The public keys of team members, as this device first saw them. */
export const pinnedKeyTable = (sql: SqlHandle): PinStore => ({
  get: (userId) =>
    sql.get<{ [Column in keyof PinnedMemberKey]: string }>(
      'SELECT user_id AS userId, fingerprint, box_pk AS boxPk, sign_pk AS signPk FROM pinned_keys WHERE user_id = ?',
      [userId],
    ),

  async put({ userId, fingerprint, boxPk, signPk }) {
    await sql.run(
      `INSERT INTO pinned_keys (user_id, fingerprint, box_pk, sign_pk) VALUES (?, ?, ?, ?)
       ON CONFLICT (user_id) DO UPDATE
         SET fingerprint = excluded.fingerprint, box_pk = excluded.box_pk, sign_pk = excluded.sign_pk`,
      [userId, fingerprint, boxPk, signPk],
    )
  },
})

interface ChunkTable {
  table: string
  owner: string
  rowType: string
  missing: (index: number, id: string) => Error
}

function chunkTable(sql: SqlHandle, rows: RowSeal, { table, owner, rowType, missing }: ChunkTable) {
  return {
    put: async (id: string, index: number, bytes: Uint8Array): Promise<void> => {
      await sql.run(
        `INSERT INTO ${table} (${owner}, idx, enc) VALUES (?, ?, ?)
         ON CONFLICT (${owner}, idx) DO UPDATE SET enc = excluded.enc`,
        [id, index, rows.seal(rowType, `${id}:${index}`, bytes)],
      )
    },

    get: async (id: string, index: number): Promise<Uint8Array> => {
      const text = `SELECT enc FROM ${table} WHERE ${owner} = ? AND idx = ?`
      const row = await sql.get<{ enc: Uint8Array }>(text, [id, index])
      if (!row) throw missing(index, id)
      return rows.open(rowType, `${id}:${index}`, row.enc)
    },

    list: async (id: string): Promise<number[]> => {
      const found = await sql.all<{ idx: number }>(`SELECT idx FROM ${table} WHERE ${owner} = ? ORDER BY idx`, [id])
      return found.map(({ idx }) => idx)
    },
  }
}
