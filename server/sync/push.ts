import type { SyncPushChange, SyncPushResult } from '#contract/api/sync'
import { isHistoryType } from '#core-model/records/history'
import { openVault } from '../access.ts'
import { auditItem } from '../audit.ts'
import type { ServerContext, ServerRequest, Session } from '../handler.ts'
import { notifyChange } from '../live/notify.ts'
import { refuseClient } from '../refusal.ts'
import { closedByPolicies, mayNotAddHosts } from '../teams/policies.ts'
import { ANSWER_MAX_LENGTH, ITEM_COLUMNS, type ItemRow, lengthOf, toWire } from './items.ts'

/** The revision that this batch gave each item. */
type Stored = Record<string, string>

/**
 * Stores all changes of a batch, or none if it is refused. If an item has a newer revision, its change is returned as a
 * conflict.
 */
export function push(
  context: ServerContext,
  { body, session }: ServerRequest<'sync.push'>,
): { results: SyncPushResult[] } {
  const { idempotencyKey, changes } = body
  // A repeated batch means that the response was lost. It was encrypted again, so only the idempotency key identifies
  // it.
  const stored = storedBefore(context, session, idempotencyKey)
  assertWritable(
    context,
    session,
    changes.filter(({ id }) => !(id in stored)),
  )

  const results: SyncPushResult[] = []
  const changed = new Set<string>()
  let hasStored = false
  let room = ANSWER_MAX_LENGTH
  for (const change of changes) {
    const before = stored[change.id]
    if (before !== undefined) {
      results.push({ id: change.id, status: 'ok', revision: before })
      continue
    }
    const current = readItem(context, change)
    if (current && current.revision !== Number(change.baseRevision)) {
      room -= lengthOf(current)
      // The device sends a change without a result again later.
      if (room < 0 && results.length > 0) break
      results.push({ id: change.id, status: 'conflict', revision: String(current.revision), server: toWire(current) })
      continue
    }
    // The policy on hosts and the audit log rely on it: the deletion of a host must not pass as one of history.
    if (current && current.type !== change.type) refuseClient('VALIDATION', 'An item keeps its type')
    const revision = String(store(context, session, change))
    stored[change.id] = revision
    hasStored = true
    results.push({ id: change.id, status: 'ok', revision })
    // What the application notes by itself all day is no news. Other devices get it with their next pull.
    if (isHistoryType(change.type)) continue
    changed.add(change.vaultId)
    // Neither is a session log that it writes, and replaces when the person connects again.
    if (change.type === 'session_log' && (!current?.data || current.writtenBy === session.userId)) continue
    const action = change.deleted ? 'deleted' : (current?.data ?? null) === null ? 'created' : 'updated'
    auditItem(context, session.userId, { vaultId: change.vaultId, itemType: change.type, action })
  }
  if (hasStored) remember(context, session, idempotencyKey, stored)
  for (const vaultId of changed) notifyChange(context, vaultId, session)
  return { results }
}

/**
 * The device reacts to each error code differently. After "FORBIDDEN" it discards its changes, so that code is used
 * only for read-only vaults.
 */
function assertWritable(context: ServerContext, session: Session, changes: SyncPushChange[]): void {
  const { userId } = session
  const byVault = Map.groupBy(changes, ({ vaultId }) => vaultId)
  const vaults = new Map([...byVault.keys()].map((id) => [id, openVault(context, userId, id)]))
  const where = (test: (vaultId: string) => boolean) => ({ vaultIds: [...byVault.keys()].filter(test) })

  const closed = where((id) => !vaults.get(id))
  if (closed.vaultIds.length > 0) refuseClient('NOT_FOUND', 'These vaults are not open to this account', closed)
  const readOnly = where((id) => vaults.get(id)?.permission === 'view')
  if (readOnly.vaultIds.length > 0) refuseClient('FORBIDDEN', 'These vaults may only be read', readOnly)

  const open = [...vaults.values()].filter((vault) => vault !== undefined)
  const unmet = closedByPolicies(context, session, open)
  const [code] = unmet.values()
  if (code)
    refuseClient(
      code,
      'A policy of the team is not met',
      where((id) => unmet.get(id) === code),
    )
  const guarded = new Set(open.filter((vault) => mayNotAddHosts(context, userId, vault)).map(({ id }) => id))
  const isNewHost = (change: SyncPushChange) =>
    change.type === 'host' && !change.deleted && (readItem(context, change)?.data ?? null) === null
  const hosts = changes.filter((change) => guarded.has(change.vaultId) && isNewHost(change))
  if (hosts.length > 0)
    refuseClient('TEAM_POLICY_HOSTS', 'The team leaves adding hosts to others', {
      vaultIds: [...new Set(hosts.map(({ vaultId }) => vaultId))],
      itemIds: hosts.map(({ id }) => id),
    })

  const keyVersionOf = (id: string) => vaults.get(id)?.keyVersion ?? 0
  const ahead = where((id) => byVault.get(id)!.some(({ keyVersion }) => keyVersion > keyVersionOf(id)))
  if (ahead.vaultIds.length > 0) refuseClient('CONFLICT', 'These vaults do not have that key yet', ahead)
  if (changes.some(({ vaultId, keyVersion }) => keyVersion < keyVersionOf(vaultId)))
    refuseClient('STALE_KEY_VERSION', 'A vault has a newer key')
}

function readItem({ database }: ServerContext, { vaultId, id }: SyncPushChange): ItemRow | undefined {
  return database.get<ItemRow>(`SELECT ${ITEM_COLUMNS} FROM items WHERE vault_id = ? AND id = ?`, vaultId, id)
}

/**
 * Returns the new revision. Revisions follow the clock, so that a database restored from a backup never assigns one
 * twice.
 */
function store(
  { database, now }: ServerContext,
  { userId }: Session,
  { id, vaultId, type, keyVersion, deleted, data }: SyncPushChange,
): number {
  if (!deleted && data === null) refuseClient('VALIDATION', 'A change holds the sealed item, or deletes it')
  const { revision } = database.get<{ revision: number }>(
    'UPDATE vaults SET revision = max(revision + 1, ?) WHERE id = ? RETURNING revision',
    now(),
    vaultId,
  )!
  database.run(
    `INSERT INTO items (vault_id, id, type, revision, key_version, data, deletion, updated_at, written_by)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)
     ON CONFLICT DO UPDATE SET revision = excluded.revision, key_version = excluded.key_version,
       data = excluded.data, deletion = excluded.deletion, updated_at = excluded.updated_at,
       -- A log stays that of its author, whoever comments on it.
       written_by = iif(type = 'session_log' AND data IS NOT NULL AND excluded.data IS NOT NULL, written_by, excluded.written_by)`,
    vaultId,
    id,
    type,
    revision,
    keyVersion,
    deleted ? null : data,
    deleted ? data : null,
    now(),
    userId,
  )
  if (deleted && type === 'session_log')
    database.run('DELETE FROM log_chunks WHERE vault_id = ? AND log_id = ?', vaultId, id)
  return revision
}

function storedBefore({ database }: ServerContext, { userId, deviceId }: Session, key: string): Stored {
  const last = database.get<{ stored: string }>(
    'SELECT stored FROM pushes WHERE user_id = ? AND device_id = ? AND key = ?',
    userId,
    deviceId,
    key,
  )
  return last ? JSON.parse(last.stored) : {}
}

function remember({ database }: ServerContext, { userId, deviceId }: Session, key: string, stored: Stored): void {
  database.run(
    'INSERT OR REPLACE INTO pushes (user_id, device_id, key, stored) VALUES (?, ?, ?, ?)',
    userId,
    deviceId,
    key,
    JSON.stringify(stored),
  )
}
