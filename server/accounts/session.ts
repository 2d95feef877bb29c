import { MINUTE_MS } from '#core-model/expiry'
import type { GetSessionResponse } from '#contract/api/session'
import type { ServerContext, ServerRequest } from '../handler.ts'
import { checkSecondFactor } from './second-factor.ts'
import { proveOwnKey } from './sign-in.ts'

const STEP_UP_MS = 10 * MINUTE_MS

export function viewSession(
  { now }: ServerContext,
  { session: { factor, stepUpUntil } }: ServerRequest<'auth.session.get'>,
): GetSessionResponse {
  return { factor, scope: 'full', stepUpUntil: stepUpUntil !== null && stepUpUntil > now() ? stepUpUntil : null }
}

/** Confirms who is using the session, by password and second factor or by a passkey, which counts as both. */
export function stepUp(
  context: ServerContext,
  { session, body, address }: ServerRequest<'auth.stepUp'>,
): { until: number } {
  if (body.passkeyTicket === undefined) proveOwnKey(context, session, body.authKey, address)
  checkSecondFactor(context, session.userId, body).spend()
  const until = context.now() + STEP_UP_MS
  context.database.run(
    'UPDATE sessions SET step_up_until = ? WHERE user_id = ? AND device_id = ? AND ended IS NULL',
    until,
    session.userId,
    session.deviceId,
  )
  return { until }
}
