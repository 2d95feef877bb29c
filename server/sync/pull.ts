import { PULL_LIMIT, type SyncPullResponse } from '#contract/api/sync'
import { type OpenVault, openVaults } from '../access.ts'
import type { ServerContext, ServerRequest } from '../handler.ts'
import { refuseClient } from '../refusal.ts'
import { closedByPolicies } from '../teams/policies.ts'
import { lossesBetween } from './losses.ts'
import { ANSWER_MAX_LENGTH, ITEM_COLUMNS, type ItemRow, lengthOf, toWire } from './items.ts'

/** How far a device has read a vault. */
interface Cursor {
  floor: number
  revision: number
  /** Up to this revision, the device knows which changes the server has lost. */
  told: number
}

/** Returns the next changes of the requested vaults. Skips vaults that are not open to the account. */
export function pull(context: ServerContext, { body, session }: ServerRequest<'sync.pull'>): SyncPullResponse {
  const asked = new Map(Object.entries(body.cursors))
  const open = openVaults(context, session.userId).filter(({ id }) => asked.has(id))
  const closed = closedByPolicies(context, session, open)
  const vaults = open.filter(({ id }) => !closed.has(id))
  const read = vaults.map((vault) => ({ vault, cursor: parseCursor(asked.get(vault.id)!, vault) }))
  const expired = read.filter(({ vault, cursor }) => isExpired(cursor, vault))
  if (expired.length > 0)
    refuseClient('CURSOR_EXPIRED', 'Read these vaults from their beginning', {
      vaultIds: expired.map(({ vault }) => vault.id),
    })

  const items: ItemRow[] = []
  const reached: (typeof read)[number][] = []
  let room = ANSWER_MAX_LENGTH
  let hasMore = false
  for (const { vault, cursor } of read) {
    let { revision } = cursor
    if (!hasMore && revision < vault.revision) {
      const rows = context.database.iterate<ItemRow>(
        `SELECT ${ITEM_COLUMNS} FROM items WHERE vault_id = ? AND revision > ? ORDER BY revision`,
        vault.id,
        revision,
      )
      for (const item of rows) {
        room -= lengthOf(item)
        hasMore = items.length === (body.limit ?? PULL_LIMIT) || (room < 0 && items.length > 0)
        if (hasMore) break
        items.push(item)
        revision = item.revision
      }
      // The newest revision may belong to a deletion that is no longer stored.
      if (!hasMore) revision = vault.revision
    }
    reached.push({ vault, cursor: { ...cursor, revision } })
    if (revision < vault.revision) hasMore = true
  }

  const cursors: Record<string, string> = {}
  const lost: NonNullable<SyncPullResponse['lost']> = {}
  for (const { vault, cursor } of reached) {
    // Reported only with the last page, when the device has seen what others have uploaded again, changed or deleted
    // since.
    const told = hasMore ? cursor.told : cursor.revision
    const losses = told === cursor.told ? [] : lossesBetween(context, cursor.told, told)
    if (losses.length > 0) lost[vault.id] = losses
    cursors[vault.id] = `${vault.floor}.${cursor.revision}.${told}`
  }
  return { items: items.map(toWire), cursors, hasMore, lost }
}

function parseCursor(text: string, { floor, revision: newest }: OpenVault): Cursor {
  if (text === '0') return { floor, revision: 0, told: 0 }
  const [, before, revision, told = revision] = /^(\d{1,15})\.(\d{1,15})(?:\.(\d{1,15}))?$/.exec(text) ?? []
  // A cursor that this server did not create counts as older than all deletions that are no longer stored.
  const cursor = { floor: Number(before ?? -1), revision: Number(revision ?? -1), told: Number(told ?? -1) }
  // The server was restored from a backup, and its clock had been ahead before. What was stored since then lies anywhere
  // below, but the device misses no deletion.
  return cursor.revision > newest ? { ...cursor, floor, revision: 0 } : cursor
}

/**
 * Whether the device may have missed a deletion that is no longer stored. A device that started reading after that
 * deletion was removed is still catching up, and misses nothing.
 */
const isExpired = (cursor: Cursor, { floor }: OpenVault): boolean => cursor.revision < floor && cursor.floor !== floor
