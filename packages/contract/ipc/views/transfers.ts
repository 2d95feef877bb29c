import { z } from 'zod'
import { FsTarget, LeftOut, RpcErrorData } from '#rpc/types'
import { UInt } from '../conventions.ts'

export const XferStatus = z.enum(['queued', 'running', 'paused', 'ok', 'cancelled', 'failed'])
export type XferStatus = z.infer<typeof XferStatus>

/** A transfer in the queue. */
export const XferView = z.object({
  xferId: z.string().min(1),
  /** The label is that of the host. */
  src: z.object({ target: FsTarget, paths: z.array(z.string()).min(1), label: z.string().optional() }),
  dst: z.object({ target: FsTarget, dir: z.string(), label: z.string().optional() }),
  status: XferStatus,
  /** Paused because its connection was lost. It goes on once that is back. */
  isCutOff: z.boolean().optional(),
  bytesDone: UInt,
  totalBytes: UInt,
  filesDone: UInt,
  totalFiles: UInt,
  currentPath: z.string(),
  rateBps: UInt,
  etaMs: UInt.nullable(),
  /** The number of skipped files. */
  skipped: UInt,
  error: RpcErrorData.optional(),
  leftOut: LeftOut.optional(),
  mixed: z.array(z.string()).optional(),
  /** How the files were verified after copying. */
  verified: z.enum(['sha256', 'size']).optional(),
  /** Verifies every file, not only those that were resumed. */
  verifyAll: z.boolean().optional(),
  startedAt: UInt,
  finishedAt: UInt.optional(),
})
export type XferView = z.infer<typeof XferView>

export const XferPlaceView = z.discriminatedUnion('kind', [
  z.object({ kind: z.literal('local') }),
  z.object({ kind: z.literal('host'), hostId: z.string(), label: z.string() }),
])
export type XferPlaceView = z.infer<typeof XferPlaceView>

/** A transfer that left part files behind, and that the queue does not show. */
export const UnfinishedXfer = z.object({
  id: z.string().min(1),
  at: UInt,
  ageDays: UInt,
  src: z.object({ place: XferPlaceView, paths: z.array(z.string()).min(1) }),
  dst: z.object({ place: XferPlaceView, dir: z.string() }),
  /** Cancelled. What it left is deleted as soon as its host can be reached. */
  isGivenUp: z.boolean().optional(),
  bytesDone: UInt,
  totalBytes: UInt,
})
export type UnfinishedXfer = z.infer<typeof UnfinishedXfer>

/** The result of pausing or resuming all transfers, with the first error. */
export const XferBulkResult = z.object({ count: UInt, failed: UInt, error: RpcErrorData.optional() })
export type XferBulkResult = z.infer<typeof XferBulkResult>
