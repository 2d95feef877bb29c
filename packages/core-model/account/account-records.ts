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
      /** In the directory of public keys. */
      handle: z.string().nullable().optional(),
      emailVerified: z.boolean().optional(),
      /** The server can mail a code. */
      canVerifyEmail: z.boolean().optional(),
    })
    .optional(),
  /** The password was changed on another device; nothing syncs until this one is given the new one. */
  locked: z.boolean(),
})
export type AccountStatus = z.infer<typeof AccountStatus>
