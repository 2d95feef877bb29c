import { z } from 'zod'
import { boundedRecord } from '#core-model/bounded-record'
import type { RouteTable } from './route.ts'
import { B64U, Empty, EpochMs, Id, TextNumber } from './values.ts'

const RevisionString = z.string().regex(/^\d+$/, 'must be a decimal integer string')
/** Includes types that only a newer version knows. */
const WireEntityType = z.string().regex(/^[a-z][a-z\d_]{0,63}$/, 'must be an entity type name')

/** An item as the server stores it. */
export const ItemWire = z.object({
  id: Id,
  vaultId: Id,
  type: WireEntityType,
  revision: RevisionString,
  /** The version of the vault key that encrypted the item. */
  keyVersion: z.int().min(0),
  deleted: z.boolean(),
  /** The encrypted record. Of a deleted one, what its deletion says about itself, or null. */
  data: B64U.nullable(),
  updatedAt: EpochMs,
  /** The account that sent this version. Missing from older servers. */
  writtenBy: Id.optional(),
})
export type ItemWire = z.infer<typeof ItemWire>

const MAX_VAULTS = 10_000
/** By vault id. "0" reads a vault from the beginning. The format of other cursors is internal to the server. */
const Cursors = boundedRecord(MAX_VAULTS, Id, z.string())
export const PULL_LIMIT = 1000

export const SyncPullBody = z.object({ cursors: Cursors, limit: z.int().min(1).max(PULL_LIMIT).optional() })
export type SyncPullBody = z.infer<typeof SyncPullBody>
export const SyncPullResponse = z.object({
  items: z.array(ItemWire),
  cursors: Cursors,
  hasMore: z.boolean(),
  /**
   * By vault id. If the server was restored from a backup, it has lost all changes whose revisions are between these.
   */
  lost: boundedRecord(MAX_VAULTS, Id, z.array(z.object({ after: RevisionString, before: RevisionString }))).optional(),
})
export type SyncPullResponse = z.infer<typeof SyncPullResponse>

const PUSH_LIMIT = 500
/** 256 KiB in Base64url. */
export const ITEM_DATA_MAX = 349_526

export const SyncPushChange = z.object({
  id: Id,
  vaultId: Id,
  /** The records of issued certificates stay on their device. */
  type: WireEntityType.refine((type) => type !== 'ca_issued'),
  /** The revision that the change is based on; "0" for a new item. */
  baseRevision: RevisionString,
  keyVersion: z.int().min(0),
  deleted: z.boolean(),
  data: B64U.max(ITEM_DATA_MAX).nullable(),
})
export type SyncPushChange = z.infer<typeof SyncPushChange>

export const SyncPushBody = z.object({
  /** The same for a repeated batch, so that the server does not store it twice. */
  idempotencyKey: Id,
  changes: z.array(SyncPushChange).max(PUSH_LIMIT),
})
export type SyncPushBody = z.infer<typeof SyncPushBody>

export const SyncPushResult = z.object({
  id: Id,
  status: z.enum(['ok', 'conflict']),
  /** The new revision, or in a conflict the current one. */
  revision: RevisionString,
  /** Set in a conflict. */
  server: ItemWire.optional(),
})
export type SyncPushResult = z.infer<typeof SyncPushResult>

/** Part of a session log. */
const LogChunk = z.object({ keyVersion: z.int().min(0), data: B64U })
const OneLog = z.object({ id: Id, logId: Id })
const OneChunk = OneLog.extend({ idx: TextNumber.min(0) })

export const syncRoutes = {
  'sync.pull': { method: 'POST', path: '/sync/pull', auth: 'user', body: SyncPullBody, response: SyncPullResponse },
  'sync.push': {
    method: 'POST',
    path: '/sync/push',
    auth: 'user',
    body: SyncPushBody,
    response: z.object({ results: z.array(SyncPushResult) }),
  },
  'logs.chunks.put': {
    method: 'PUT',
    path: '/vaults/:id/logs/:logId/chunks/:idx',
    auth: 'user',
    params: OneChunk,
    body: LogChunk,
    response: Empty,
  },
  'logs.chunks.get': {
    method: 'GET',
    path: '/vaults/:id/logs/:logId/chunks/:idx',
    auth: 'user',
    params: OneChunk,
    response: LogChunk,
  },
  'logs.delete': {
    method: 'DELETE',
    path: '/vaults/:id/logs/:logId',
    auth: 'user',
    params: OneLog,
    response: Empty,
  },
} as const satisfies RouteTable
