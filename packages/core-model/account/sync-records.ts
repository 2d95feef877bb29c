import { z } from 'zod'

const Count = z.int().min(0)

/** Deletions from the other side that wait for the person's decision. */
export const HeldDeletions = z.object({
  total: Count,
  /** Per entity type: how many would go, of how many there are. */
  byType: z.record(z.string(), z.object({ remove: Count, of: Count })),
})
export type HeldDeletions = z.infer<typeof HeldDeletions>

export const SyncState = z.object({
  status: z.enum(['idle', 'syncing', 'offline', 'error']),
  lastSyncAt: z.number().optional(),
  /** The code with which the last run failed. */
  error: z.string().optional(),
  /** Local changes that are not pushed yet. */
  pending: Count,
  held: HeldDeletions.optional(),
  teamsAttention: Count.optional(),
  /** Items that the server gave in an older version than this device holds. */
  rolledBack: Count.optional(),
  /** The name of an item that is larger than the server takes, and stays here. */
  tooLarge: z.string().optional(),
})
export type SyncState = z.infer<typeof SyncState>

/** A device that writes to the shared folder, as its files tell. */
export const FolderSyncDevice = z.object({
  id: z.string(),
  name: z.string(),
  current: z.boolean(),
  /** By that device's own clock. */
  lastWriteAt: z.number().nullable(),
  lastReadAt: z.number().nullable(),
  files: Count,
  /** Null while the clocks agree within minutes. */
  clockAheadMs: z.number().nullable(),
})
export type FolderSyncDevice = z.infer<typeof FolderSyncDevice>

export const FolderSyncStatus = z.object({
  enabled: z.boolean(),
  /** The account that is signed in syncs this device instead. */
  blockedByAccount: z.boolean(),
  label: z.string().nullable(),
  state: SyncState.nullable(),
  items: Count,
  lastReadAt: z.number().nullable(),
  lastWriteAt: z.number().nullable(),
  devices: z.array(FolderSyncDevice),
  /** One key file is normal, of the rest none. */
  problems: z.object({ partial: Count, unreadable: Count, duplicates: Count, keyFiles: Count }),
})
export type FolderSyncStatus = z.infer<typeof FolderSyncStatus>

/** The result of one run. */
export const SyncReport = z.object({
  pulled: Count,
  pushed: Count,
  conflicts: Count,
  quarantined: Count,
  errors: z.array(z.string()),
  /** Items of a type that only a later version knows. */
  skippedUnknown: Count.optional(),
  tooLarge: SyncState.shape.tooLarge,
})
export type SyncReport = z.infer<typeof SyncReport>
