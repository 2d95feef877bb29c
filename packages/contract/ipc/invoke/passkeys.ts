/*
 * Request and response schemas for signing in with a passkey and for managing the passkeys of an
 * account. Starting a sign-in returns a state, which the exchange or the cancellation must then
 * carry to name the same flow. Adding and removing a passkey take the password again, while
 * listing and renaming do not.
 */
import { z } from 'zod'
import { PasskeyName, PasskeyView } from '../../api/sign-in.ts'
import { EpochMs } from '../../api/values.ts'
import { type InvokeTable, Nothing, Password, ServerUrl, secondFactor } from '../conventions.ts'

const OneFlow = z.object({ state: z.string() })
const OnePasskey = z.object({ id: z.string().min(1) })
/**
 * May be left out, but if given it must be a whole number from 1 upwards, so 0 is rejected.
 */
const timeoutMs = z.int().min(1).optional()
/** Changing passkeys requires another proof of the person's identity. */
const Reauth = z.object({ password: Password, ...secondFactor })

export const passkeyInvokes = {
  'auth.passkey.start': {
    in: z.object({ serverUrl: ServerUrl }),
    out: OneFlow.extend({ ceremonyUrl: z.string(), expiresAt: EpochMs }),
  },
  'auth.passkey.exchange': {
    in: OneFlow.extend({ timeoutMs }),
    out: z.object({ passkeyTicket: z.string(), expiresAt: EpochMs, email: z.string() }),
  },
  'auth.passkey.cancel': { in: OneFlow, out: Nothing },
  'account.passkeys.list': { in: Nothing, out: z.array(PasskeyView) },
  'account.passkeys.add': { in: Reauth.extend({ name: PasskeyName, timeoutMs }), out: PasskeyView },
  'account.passkeys.cancelAdd': { in: Nothing, out: Nothing },
  'account.passkeys.rename': { in: OnePasskey.extend({ name: PasskeyName }), out: PasskeyView },
  'account.passkeys.remove': { in: Reauth.extend(OnePasskey.shape), out: Nothing },
} satisfies InvokeTable
