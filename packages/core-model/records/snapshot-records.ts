import { z } from 'zod'
import {
  BACKGROUND_BLUR_MAX,
  BACKGROUND_IMAGE_MAX_BYTES,
  BACKGROUND_OPACITY_MIN,
} from '../appearance/background-limits.ts'

/** Why a snapshot of the profile was taken. */
export const SNAPSHOT_REASONS = [
  'manual',
  'update',
  'sync',
  'sync-delete',
  'delete',
  'vault-removed',
  'daily',
  'sign-out',
  'import',
  'restore',
  'reset',
  'logging-off',
] as const
export const SnapshotReason = z.enum(SNAPSHOT_REASONS)
export type SnapshotReason = z.infer<typeof SnapshotReason>

/** The data of the device in an encrypted backup, in addition to the vaults. */
export const BackupDevice = z.object({
  terminalBackground: z
    .object({
      /** In base64, which encodes three bytes as four characters. */
      image: z
        .string()
        .max(Math.ceil(BACKGROUND_IMAGE_MAX_BYTES / 3) * 4)
        .regex(/^[A-Za-z0-9+/]*={0,2}$/),
      opacity: z
        .int()
        .min(BACKGROUND_OPACITY_MIN * 100)
        .max(100),
      blur: z.int().min(0).max(BACKGROUND_BLUR_MAX),
    })
    .optional(),
})
export type BackupDevice = z.infer<typeof BackupDevice>
