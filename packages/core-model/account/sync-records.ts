import { z } from 'zod'

const Count = z.int().min(0)

/** Deletions by other devices that wait for the person's decision. */
export const HeldDeletions = z.object({
  total: Count,
  /** By entity type: how many would be deleted, and how many there are. */
  byType: z.record(z.string(), z.object({ remove: Count, of: Count })),
  vaultIds: z.array(z.string()),
  /** The accounts that have deleted them, as far as the server tells. */
  deletedBy: z.array(z.string()),
})
export type HeldDeletions = z.infer<typeof HeldDeletions>

/** A vault of the account that takes no part in sync on this device now. */
export const ClosedVault = z.object({
  vaultId: z.string(),
  teamId: z.string().nullable(),
  /** Null if the vault was never open on this device. */
  name: z.string().nullable(),
  /** The error code that says why. */
  code: z.string(),
  /** Its items are not shown here. Otherwise they stay in use, but are not synced. */
  isHidden: z.boolean(),
})
export type ClosedVault = z.infer<typeof ClosedVault>

export const SyncState = z.object({
  status: z.enum(['idle', 'syncing', 'offline', 'error']),
  lastSyncAt: z.number().optional(),
  /** The error code of the last run, if it failed. */
  error: z.string().optional(),
  /** The number of local changes that are not pushed yet. */
  pending: Count,
  held: HeldDeletions.optional(),
  teamsAttention: Count.optional(),
  closedVaults: z.array(ClosedVault).optional(),
  /** Changes that stay on this device until they can be sent, by the error code that says why. */
  refused: z.array(z.object({ code: z.string(), names: z.array(z.string()), count: Count })).optional(),
  /** The number of items for which the server returned an older version than this device has. */
  rolledBack: Count.optional(),
  /** The name of an item that is too large for the server, and stays on this device. */
  tooLarge: z.string().optional(),
})
export type SyncState = z.infer<typeof SyncState>

/** A device that writes to the shared folder, according to its files. */
export const FolderSyncDevice = z.object({
  id: z.string(),
  name: z.string(),
  current: z.boolean(),
  /** According to that device's own clock. */
  lastWriteAt: z.number().nullable(),
  lastReadAt: z.number().nullable(),
  files: Count,
  /** Null if the clocks differ by less than a few minutes. */
  clockAheadMs: z.number().nullable(),
})
export type FolderSyncDevice = z.infer<typeof FolderSyncDevice>

export const FolderSyncStatus = z.object({
  enabled: z.boolean(),
  /** Folder sync is off because an account is signed in. */
  blockedByAccount: z.boolean(),
  label: z.string().nullable(),
  state: SyncState.nullable(),
  items: Count,
  lastReadAt: z.number().nullable(),
  lastWriteAt: z.number().nullable(),
  devices: z.array(FolderSyncDevice),
  /** Normally there is one key file, and none of the others. */
  problems: z.object({ partial: Count, unreadable: Count, duplicates: Count, keyFiles: Count }),
})
export type FolderSyncStatus = z.infer<typeof FolderSyncStatus>

/** The result of one sync run. */
export const SyncReport = z.object({
  pulled: Count,
  pushed: Count,
  conflicts: Count,
  quarantined: Count,
  errors: z.array(z.string()),
  /** The number of items whose type only a newer version knows. */
  skippedUnknown: Count.optional(),
  tooLarge: SyncState.shape.tooLarge,
})
export type SyncReport = z.infer<typeof SyncReport>
