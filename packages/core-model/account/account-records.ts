import { z } from 'zod'

export const AccountStatus = z.object({
  mode: z.enum(['local', 'account']),
  serverUrl: z.string().optional(),
  user: z
    .object({
      id: z.string(),
      email: z.string(),
      name: z.string(),
      totpEnabled: z.boolean(),
      /** The name in the public directory of SSH keys. */
      handle: z.string().nullable().optional(),
      emailVerified: z.boolean().optional(),
      /** Whether the server can send a code by mail. */
      canVerifyEmail: z.boolean().optional(),
    })
    .optional(),
  /** While signed out: the account that this profile had last. */
  last: z.object({ serverUrl: z.string(), email: z.string() }).optional(),
  /** The password was changed on another device. Nothing syncs until the new one is entered here. */
  locked: z.boolean(),
})
export type AccountStatus = z.infer<typeof AccountStatus>
