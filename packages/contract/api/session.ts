import { z } from 'zod'
import { EpochMs } from './values.ts'

export const SignInFactor = z.enum(['password', 'totp', 'recovery', 'passkey', 'sso', 'saml'])
export type SignInFactor = z.infer<typeof SignInFactor>

export const GetSessionResponse = z.object({
  factor: SignInFactor.nullable(),
  scope: z.literal('full'),
  /** Until then a sensitive change needs no fresh proof of who asks. */
  stepUpUntil: EpochMs.nullable(),
})
export type GetSessionResponse = z.infer<typeof GetSessionResponse>
