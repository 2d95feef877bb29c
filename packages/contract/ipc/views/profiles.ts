import { z } from 'zod'
import { boundedText } from '#core-model/text/bounded-text'
import { UInt } from '../conventions.ts'

export const ProfileId = z.string().regex(/^[a-z0-9][a-z0-9-]{0,63}$/)
export const ProfileName = boundedText(64, z.string().trim()).min(1)

export const ProfileView = z.object({
  id: ProfileId,
  name: ProfileName,
  createdAt: UInt,
  /** This run of the application opened it. */
  active: z.boolean(),
})
export type ProfileView = z.infer<typeof ProfileView>

export const ProfileFailureView = z.object({
  /** "key-mismatch": the secrets file and the database do not belong together. */
  reason: z.enum(['keychain', 'secrets-corrupt', 'database-corrupt', 'key-mismatch', 'disk', 'unknown']),
  code: z.string(),
  detail: z.string(),
})
export type ProfileFailureView = z.infer<typeof ProfileFailureView>

export const ProfileStatus = z.object({
  state: z.enum(['ready', 'unavailable']),
  dir: z.string(),
  failure: ProfileFailureView.nullable(),
  /** Told once: where the profile that did not open lies, and what became of the chosen backup. */
  recovered: z
    .object({
      backupDir: z.string(),
      /** "pending": the new profile waits for its passphrase. */
      backup: z.enum(['none', 'restored', 'pending']),
      /** Why the backup was not restored. */
      error: z.string().optional(),
    })
    .nullable(),
  /** Why the last attempt to move the profile aside failed. */
  recoveryError: z.string().nullable(),
})
export type ProfileStatus = z.infer<typeof ProfileStatus>
