import { z } from 'zod'
import { RowMeta } from '#core-model/records/entities'
import { DraftRef, ImportDraft, ImportPreview } from '#core-model/records/import-records'
import { SessionLog } from '#core-model/terminal/session-log'
import { FileExtra } from '#core-model/records/file-extras'
import { SnapshotReason } from '#core-model/records/snapshot-records'
import { UInt } from '../conventions.ts'

const { source, stats, warnings } = ImportDraft.shape
/**
 * The information that a person needs for their decision. The parsed items stay in the main process, because there may
 * be thousands, with passwords and private keys.
 */
export const ImportPreviewView = ImportPreview.extend({
  draft: z.object({
    source,
    stats,
    warnings,
    keysToParse: z.array(z.object({ draftId: DraftRef, path: z.string() })),
    hosts: z
      .array(
        z.object({
          draftId: DraftRef,
          parentDraftId: DraftRef.nullable().optional(),
          label: z.string(),
          address: z.string(),
        }),
      )
      .optional(),
    groups: z.array(z.object({ draftId: DraftRef, parentDraftId: DraftRef.nullable(), name: z.string() })).optional(),
  }),
  /** Not included in the draft's `stats`. */
  knownHostKeys: UInt.optional(),
})
export type ImportPreviewView = z.infer<typeof ImportPreviewView>

export const SnapshotCounts = z.object({ hosts: UInt, keys: UInt, snippets: UInt, total: UInt })
export type SnapshotCounts = z.infer<typeof SnapshotCounts>

export const SnapshotView = z.object({
  id: z.string(),
  createdAt: z.number(),
  reason: SnapshotReason,
  appVersion: z.string(),
  /** For a snapshot after an update, the previous version. */
  fromVersion: z.string().nullable(),
  counts: SnapshotCounts,
  /** In bytes. */
  size: UInt,
})
export type SnapshotView = z.infer<typeof SnapshotView>

/** What a restore would change, by the vault that was saved. */
export const RestorePlanView = z.object({
  vaults: z.array(
    z.object({
      id: z.string(),
      name: z.string(),
      /** Other people would see the changes, or have written the records. Restored only if chosen. */
      isShared: z.boolean(),
      /** Otherwise, its records are added to the personal vault. */
      isHere: z.boolean(),
      add: SnapshotCounts,
      change: SnapshotCounts,
      remove: SnapshotCounts,
      removeIds: z.array(z.string()),
      extras: z.array(FileExtra),
    }),
  ),
  /** The number of items of other people's teams that cannot be restored, because their vaults are not here. */
  refused: z.int(),
})
export type RestorePlanView = z.infer<typeof RestorePlanView>

export const SnapshotRestorePreview = RestorePlanView.extend({
  snapshot: SnapshotView,
  /** A vault of the person's own was replaced since, as by a sign-up. What it held is added to the personal one. */
  isAdded: z.boolean(),
})
export type SnapshotRestorePreview = z.infer<typeof SnapshotRestorePreview>

/** The opened backup stays in the main process until it is restored. */
export const BackupPreview = RestorePlanView.extend({ previewId: z.string() })
export type BackupPreview = z.infer<typeof BackupPreview>

export const SessionLogWithMeta = SessionLog.extend(RowMeta.shape)
export type SessionLogWithMeta = z.infer<typeof SessionLogWithMeta>

/** A device in a tailnet. */
export const TailscaleDeviceView = z.object({
  id: z.string(),
  hostName: z.string(),
  os: z.string(),
  dnsName: z.string().nullable(),
  ipv4: z.string().nullable(),
  ipv6: z.string().nullable(),
  osId: z.string().nullable(),
  online: z.boolean().nullable(),
  /** Whether this is the current computer. */
  self: z.boolean(),
  tailscaleSsh: z.boolean(),
  tags: z.array(z.string()),
})
export type TailscaleDeviceView = z.infer<typeof TailscaleDeviceView>
