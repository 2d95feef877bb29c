import { z } from 'zod'

export const LockState = z.object({
  locked: z.boolean(),
  /** A PIN or passphrase is set up. */
  hasPin: z.boolean(),
  /** "passphrase" where the system keeps no secrets: the passphrase then seals the profile's own as well. */
  mode: z.enum(['pin', 'passphrase']),
  /** No attempt is taken before this time. */
  backoffUntil: z.number().optional(),
  failedAttempts: z.int().min(0),
})
export type LockState = z.infer<typeof LockState>
