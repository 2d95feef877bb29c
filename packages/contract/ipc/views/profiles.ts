import { z } from 'zod'
import { boundedText } from '#core-model/text/bounded-text'
import { UInt } from '../conventions.ts'

export const ProfileId = z.string().regex(/^[a-z0-9][a-z0-9-]{0,63}$/)
export const ProfileName = boundedText(64, z.string().trim()).min(1)

export const ProfileView = z.object({
  id: ProfileId,
  name: ProfileName,
  createdAt: UInt,
  /** Whether this is the profile that the application has opened. */
  active: z.boolean(),
})
export type ProfileView = z.infer<typeof ProfileView>

export const ProfileFailureView = z.object({
  /** "key-mismatch" means that the secrets file does not belong to the database. */
  reason: z.enum(['keychain', 'secrets-corrupt', 'database-corrupt', 'key-mismatch', 'newer', 'disk', 'unknown']),
  code: z.string(),
  detail: z.string(),
})
export type ProfileFailureView = z.infer<typeof ProfileFailureView>

export const ProfileStatus = z.object({
  state: z.enum(['ready', 'unavailable']),
  dir: z.string(),
  failure: ProfileFailureView.nullable(),
  /**
   * Returned once: the new location of the profile that could not be opened, and the result of restoring the chosen
   * backup.
   */
  recovered: z
    .object({
      backupDir: z.string(),
      /** "pending" means that the new profile needs its passphrase first. */
      backup: z.enum(['none', 'restored', 'pending']),
      /** Why the backup was not restored. */
      error: z.string().optional(),
    })
    .nullable(),
  /** Why the last attempt to move the profile aside failed. */
  recoveryError: z.string().nullable(),
})
export type ProfileStatus = z.infer<typeof ProfileStatus>

/** What is missing because the stored data was damaged, until the person has read it. */
export const DamageView = z.object({
  /** Whether something was lost that a backup may still have. */
  isLost: z.boolean(),
  /** The records that are there, but cannot be read. */
  damaged: UInt,
  /** The records that only a newer version can read. */
  newer: UInt,
})
export type DamageView = z.infer<typeof DamageView>
