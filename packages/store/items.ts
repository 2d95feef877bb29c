import { hash } from 'node:crypto'
import { z } from 'zod'
import type { EntityType } from '#core-model/base'
import { fromUtf8, utf8 } from '#core-model/bytes'
import { Entity, parseStored } from '#core-model/records/entities'
import { internalError } from '#core-model/errors'
import { newId } from '#core-model/ids'
import { createLogger } from '#core-model/logger'
import { isRecord } from '#crypto/envelope'
import type { RowSeal } from './row-seal.ts'
import type { DeleteOptions, SqlHandle, StoredRecord, WriteOptions } from './types.ts'
import { CHECKED_KEY, hasRetiredConfig, withUnknownFieldsOf } from './unknown-fields.ts'

const logger = createLogger('core-store')

export type ItemRow = {
  id: string
  vault_id: string
  type: EntityType
  enc: Uint8Array | null
  revision: number
  local_only: number
  dirty: number
}
export const ITEM_COLUMNS = 'id, vault_id, type, enc, revision, local_only, dirty'

type Meta = Pick<ItemRow, 'revision' | 'local_only' | 'dirty'>

const schemas = hash(
  'sha256',
  JSON.stringify(z.toJSONSchema(Entity, { io: 'input', unrepresentable: 'any' })),
  'base64url',
)
/**
 * Appended to the JSON of a stored record to mark that it was validated with the current schemas, and has no other
 * fields. Validation takes half the time of reading a large library, so it is repeated only if the schemas have changed.
 */
const CHECKED = `,"${CHECKED_KEY}":"${schemas}"}`

/** `retired` means that the record still has settings of an earlier version. */
export function readItem(rows: RowSeal, row: ItemRow): { record: StoredRecord; retired: boolean } {
  if (!row.enc) throw internalError('STORE_ITEM_DELETED', `Item ${row.id} has been deleted`)
  const text = fromUtf8(rows.open(row.type, row.id, row.enc))
  if (text.endsWith(CHECKED)) {
    const entity: Entity = JSON.parse(`${text.slice(0, -CHECKED.length)}}`)
    return { record: withMeta(entity, row), retired: false }
  }
  const stored: unknown = JSON.parse(text)
  const { data, error } = parseStored(stored)
  if (!data) throw error
  return { record: withMeta(data, row), retired: hasRetiredConfig(stored) }
}

const isChecked = (stored: Record<string, unknown>): stored is Entity & { [CHECKED_KEY]: string } =>
  stored[CHECKED_KEY] === schemas

/** A record with the fields that only a newer version knows, and its last synced version if it was edited since. */
export interface WholeItem {
  entity: Entity
  base: Entity | undefined
}

export async function readWhole(sql: SqlHandle, rows: RowSeal, id: string): Promise<WholeItem | undefined> {
  const row = await sql.get<Pick<ItemRow, 'type' | 'enc'> & { base: Uint8Array | null }>(
    'SELECT type, enc, base FROM items WHERE id = ? AND deleted = 0',
    [id],
  )
  const read = (enc: Uint8Array | null) => {
    const stored = row && enc && storedFields(rows, row.type, id, enc)
    if (stored && isChecked(stored)) {
      const { [CHECKED_KEY]: _schemas, ...entity } = stored
      return entity
    }
    const { data } = parseStored(stored || undefined)
    return data && withUnknownFieldsOf(data, [stored])
  }
  const entity = row && read(row.enc)
  return entity && { entity, base: read(row.base) }
}

/** Changes a record, and its last synced version, without making this an edit. */
export async function rewriteItem(
  sql: SqlHandle,
  rows: RowSeal,
  id: string,
  change: (entity: Entity) => Entity,
): Promise<StoredRecord | undefined> {
  const whole = await readWhole(sql, rows, id)
  if (!whole) return undefined
  const changed = (entity: Entity) => rows.sealJson(entity.type, id, change(entity))
  const enc = changed(whole.entity)
  await sql.run('UPDATE items SET enc = ?, base = ? WHERE id = ?', [enc, whole.base ? changed(whole.base) : null, id])
  const row = await sql.get<ItemRow>(`SELECT ${ITEM_COLUMNS} FROM items WHERE id = ?`, [id])
  return row && readItem(rows, row).record
}

/** Saves a record and queues the change for sync. Must run within a transaction. */
export async function writeItem(
  sql: SqlHandle,
  rows: RowSeal,
  input: Entity,
  { fromSync, isWhole, localOnly, isMoved }: WriteOptions,
): Promise<StoredRecord> {
  // Copied as it will be read from the database, so that the object in memory shares nothing with the caller's.
  const entity: Entity = JSON.parse(JSON.stringify(Entity.parse(input)))
  const { id, type, vaultId, updatedAt } = entity
  const row = await sql.get<ItemRow>(`SELECT ${ITEM_COLUMNS} FROM items WHERE id = ?`, [id])
  // Ids are unique only within a vault. Whoever writes to another one must not be able to replace this record.
  if (row?.enc && row.vault_id !== vaultId && !isMoved)
    throw internalError('STORE_OTHER_VAULT', `Item ${id} belongs to another vault`)
  const stored = isWhole || !row?.enc ? undefined : storedFields(rows, type, id, row.enc)
  if (!fromSync && typeof stored?.seq === 'number' && stored.seq > (entity.seq ?? 0)) entity.seq = stored.seq

  const isLocal = localOnly ?? row?.local_only === 1
  const meta: Meta = {
    revision: fromSync?.revision ?? row?.revision ?? 0,
    local_only: Number(isLocal),
    dirty: Number(!fromSync && !isLocal),
  }
  const whole = withUnknownFieldsOf(entity, [stored, input])
  const text = JSON.stringify(whole)
  await sql.run(
    `INSERT INTO items (id, vault_id, type, enc, revision, deleted, local_only, dirty, updated_at)
     VALUES (?, ?, ?, ?, ?, 0, ?, ?, ?)
     ON CONFLICT (id) DO UPDATE SET vault_id = excluded.vault_id, type = excluded.type, enc = excluded.enc,
       revision = excluded.revision, deleted = 0, local_only = excluded.local_only, dirty = excluded.dirty,
       updated_at = excluded.updated_at, base = CASE
         WHEN excluded.dirty = 0 OR excluded.vault_id <> items.vault_id THEN NULL
         WHEN items.dirty = 1 THEN items.base
         WHEN items.revision > 0 AND excluded.updated_at <> items.updated_at THEN items.enc END`,
    [
      id,
      vaultId,
      type,
      rows.seal(type, id, utf8(whole === entity ? text.slice(0, -1) + CHECKED : text)),
      meta.revision,
      meta.local_only,
      meta.dirty,
      updatedAt,
    ],
  )
  const wasLocal = row?.local_only === 1
  if (!fromSync)
    await queueChange(sql, { id, type, vaultId, isLocal, wasLocal, baseRevision: row?.revision ?? 0 }, 'upsert')
  return withMeta(entity, meta)
}

/**
 * Replaces the record by a tombstone, which sync needs. Returns the record's type. Undefined if the server deleted a
 * record that is not here.
 */
export async function deleteItem(
  sql: SqlHandle,
  id: string,
  { fromSync }: DeleteOptions,
): Promise<EntityType | undefined> {
  const row = await sql.get<ItemRow>(`SELECT ${ITEM_COLUMNS} FROM items WHERE id = ? AND deleted = 0`, [id])
  if (!row) {
    if (fromSync) {
      // The server has confirmed a deletion that was made here.
      await sql.run('UPDATE items SET revision = ?, dirty = 0 WHERE id = ?', [fromSync.revision, id])
      return undefined
    }
    throw internalError('STORE_ITEM_NOT_FOUND', `No item with id ${id}`)
  }
  const { type, vault_id: vaultId, revision: baseRevision } = row
  const isLocal = row.local_only === 1
  await sql.run(
    'UPDATE items SET enc = NULL, base = NULL, deleted = 1, revision = ?, dirty = ?, updated_at = ? WHERE id = ?',
    [fromSync?.revision ?? baseRevision, Number(!fromSync && !isLocal), Date.now(), id],
  )
  if (!fromSync) await queueChange(sql, { id, type, vaultId, isLocal, wasLocal: isLocal, baseRevision }, 'delete')
  return type
}

interface QueuedItem {
  id: string
  type: EntityType
  vaultId: string
  isLocal: boolean
  wasLocal: boolean
  baseRevision: number
}

/**
 * Each record has at most one waiting change. A newer one replaces it, with a new key that shows a push in progress
 * that the record has changed.
 */
async function queueChange(sql: SqlHandle, item: QueuedItem, op: 'upsert' | 'delete'): Promise<void> {
  // Otherwise an earlier change would still be pushed, with the current content. What waits for a record that was local
  // before is its withdrawal.
  if (item.isLocal) {
    if (!item.wasLocal) await sql.run('DELETE FROM outbox WHERE item_id = ?', [item.id])
  } else
    await sql.run(
      `INSERT INTO outbox (item_id, vault_id, type, op, base_revision, idem_key, created_at) VALUES (?, ?, ?, ?, ?, ?, ?)
       ON CONFLICT (item_id) DO UPDATE SET vault_id = excluded.vault_id, type = excluded.type, op = excluded.op,
         base_revision = excluded.base_revision, idem_key = excluded.idem_key, created_at = excluded.created_at, attempts = 0, last_error = NULL`,
      [item.id, item.vaultId, item.type, op, item.baseRevision, newId(), Date.now()],
    )
}

function storedFields(rows: RowSeal, type: EntityType, id: string, enc: Uint8Array) {
  try {
    const stored = rows.openJson(type, id, enc)
    return isRecord(stored) ? stored : undefined
  } catch (error) {
    logger.warn('The stored row could not be read; saving without its unknown fields', { type, id, error })
    return undefined
  }
}

function withMeta(entity: Entity, { revision, local_only, dirty }: Meta): StoredRecord {
  return deepFreeze(Object.assign(entity, { revision, dirty: dirty === 1, localOnly: local_only === 1 }))
}

function deepFreeze<T extends object>(value: T): T {
  for (const member of Object.values(value)) if (typeof member === 'object' && member !== null) deepFreeze(member)
  return Object.freeze(value)
}
