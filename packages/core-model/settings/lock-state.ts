import { z } from 'zod'

export const LockState = z.object({
  locked: z.boolean(),
  /** Whether a PIN or passphrase is set. */
  hasPin: z.boolean(),
  /** "passphrase" if the system has no secret store: the passphrase then also encrypts the profile's own. */
  mode: z.enum(['pin', 'passphrase']),
  /** No attempt is accepted before this time. */
  backoffUntil: z.number().optional(),
  failedAttempts: z.int().min(0),
})
export type LockState = z.infer<typeof LockState>
