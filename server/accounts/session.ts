/*
 * Tells a client how its session was signed in, and raises the session for ten minutes once the
 * person has proven themselves again. stepUp stores the end of that time, and viewSession reports
 * it until it has passed.
 */
import { MINUTE_MS } from '#core-model/expiry'
import type { GetSessionResponse } from '#contract/api/session'
import type { ServerContext, ServerRequest } from '../handler.ts'
import { noteSecondFactor } from '../sessions.ts'
import { checkSecondFactor } from './second-factor.ts'
import { proveOwnKey } from './sign-in.ts'

const STEP_UP_MS = 10 * MINUTE_MS

export function viewSession(
  { now }: ServerContext,
  { session: { factor, hasSecondFactor, stepUpUntil } }: ServerRequest<'auth.session.get'>,
): GetSessionResponse {
  const isSteppedUp = stepUpUntil !== null && stepUpUntil > now()
  return { factor, hasSecondFactor, scope: 'full', stepUpUntil: isSteppedUp ? stepUpUntil : null }
}

/** Confirms who is using the session, by password and second factor or by a passkey, which counts as both. */
export function stepUp(
  context: ServerContext,
  { session, body, address }: ServerRequest<'auth.stepUp'>,
): { until: number } {
  // A passkey ticket replaces the password; checkSecondFactor makes sure that it belongs to this
  // account.
  if (body.passkeyTicket === undefined) proveOwnKey(context, session, body.authKey, address)
  const second = checkSecondFactor(context, session.userId, body)
  second.spend()
  // An account without a second factor is stepped up by password alone, but its session is not
  // marked as having one.
  if (second.factor !== null) noteSecondFactor(context, session)
  const until = context.now() + STEP_UP_MS
  context.database.run(
    'UPDATE sessions SET step_up_until = ? WHERE user_id = ? AND device_id = ? AND ended IS NULL',
    until,
    session.userId,
    session.deviceId,
  )
  return { until }
}
