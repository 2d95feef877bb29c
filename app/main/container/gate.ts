/*
 * Decides which requests of a window still get through while its profile cannot serve it, and
 * makes the error for the others. The lifecycle finds the reason, asks `passes`, and answers a
 * refusal with `unavailableError`.
 */
import { errorWithText } from '#core-model/error-text'
import { LOCK_ALLOWED_INVOKES, UNAVAILABLE_ALLOWED_INVOKES } from '#contract/ipc/channels'
import type { VelmarchError } from '#core-model/errors'
import type { GateRequest } from '../ipc/router.ts'

/** Why a container does not serve its windows. "setup": a new profile waits for its first passphrase. */
export type Unavailability = 'closed' | 'unavailable' | 'setup' | 'locked'

export function unavailableError(by: Unavailability, details?: Record<string, unknown>): VelmarchError {
  if (by === 'closed') return errorWithText('CLOSED', details)
  if (by === 'unavailable') return errorWithText('PROFILE_UNAVAILABLE', details)
  // A profile without a passphrase also reports LOCKED; the code does not tell 'setup' from
  // 'locked'.
  return errorWithText('LOCKED', details)
}

export function passes({ kind, channel }: GateRequest, unavailability: Unavailability): boolean {
  // Terminals keep running behind the lock screen, so their output must still be acknowledged or
  // it would stall.
  if (kind === 'send') return unavailability === 'locked' && ['session.ack', 'session.report'].includes(channel)
  if (unavailability === 'unavailable') return UNAVAILABLE_ALLOWED_INVOKES.has(channel)
  // Comes before the shared list, so a closed profile cannot be unlocked whatever that list holds.
  if (unavailability === 'closed' && channel === 'lock.unlock') return false
  return LOCK_ALLOWED_INVOKES.has(channel) || (unavailability === 'setup' && channel === 'lock.setPin')
}
