import { z } from 'zod'
import { Id } from '#core-model/base'
import { DisplayName, Email, EpochMs } from './values.ts'

/** An account as the server shows it to its owner. */
export const UserView = z.object({
  id: Id,
  email: Email,
  name: DisplayName,
  totpEnabled: z.boolean(),
  /** In the directory of public keys. */
  handle: z.string().nullable(),
  createdAt: EpochMs,
  emailVerified: z.boolean().optional(),
  /** The server can mail a code. */
  canVerifyEmail: z.boolean().optional(),
})
export type UserView = z.infer<typeof UserView>

export const DeviceView = z.object({
  id: Id,
  name: z.string(),
  platform: z.string(),
  lastSeenAt: EpochMs,
  /** The device that asks. */
  current: z.boolean(),
  appVersion: z.string().nullable().optional(),
})
export type DeviceView = z.infer<typeof DeviceView>
