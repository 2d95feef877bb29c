import { MINUTE_MS } from '#core-model/expiry'
import type { DeviceInfo } from '#contract/api/values'
import type { SignInFactor } from '#contract/api/session'
import type { ServerContext, Session, SignInProof } from './handler.ts'
import { refuseClient, type SessionEnd } from './refusal.ts'
import { digestOf, newToken } from './secrets.ts'

const END_MESSAGES: Record<SessionEnd, string> = {
  PASSWORD_CHANGED: 'The password was changed on another device',
  DEVICE_REVOKED: 'This device was removed from the account',
  ACCOUNT_DELETED: 'The account was deleted',
}

/** Limits how often "last seen" is written. */
const SEEN_EVERY_MS = 5 * MINUTE_MS

/** Opens a session for the device, in place of its previous one. Returns the token. */
export function openSession(
  context: ServerContext,
  userId: string,
  device: DeviceInfo,
  proof: SignInProof,
  client: string | null,
): string {
  const { database, now } = context
  database.run(
    `INSERT INTO devices (user_id, id, name, platform, app_version, last_seen_at) VALUES (?, ?, ?, ?, ?, ?)
     ON CONFLICT DO UPDATE SET name = excluded.name, platform = excluded.platform, last_seen_at = excluded.last_seen_at,
       app_version = coalesce(excluded.app_version, app_version)`,
    userId,
    device.id,
    device.name,
    device.platform,
    client,
    now(),
  )
  return renewSession(context, { ...proof, userId, deviceId: device.id })
}

/**
 * Replaces a device's token. If the new one gets lost on its way, the device still has the old one, which now makes it
 * ask for the password.
 */
export function renewSession(
  { database, now }: ServerContext,
  { userId, deviceId, factor, hasSecondFactor, provider }: Omit<Session, 'stepUpUntil'>,
): string {
  const why: SessionEnd = 'PASSWORD_CHANGED'
  database.run(
    'UPDATE sessions SET ended = ? WHERE user_id = ? AND device_id = ? AND ended IS NULL',
    why,
    userId,
    deviceId,
  )
  const token = newToken()
  database.run(
    `INSERT INTO sessions (token_digest, user_id, device_id, factor, has_second_factor, provider, created_at)
     VALUES (?, ?, ?, ?, ?, ?, ?)`,
    digestOf(token),
    userId,
    deviceId,
    factor,
    Number(hasSecondFactor),
    provider,
    now(),
  )
  return token
}

/** The session of a token. Sessions do not expire, because clients cannot renew them. */
export function readSession({ database, lastSeen, now }: ServerContext, token: string, client: string | null): Session {
  const session = database.get<{
    userId: string
    deviceId: string
    factor: SignInFactor
    isSecondProven: number
    provider: string | null
    stepUpUntil: number | null
    ended: SessionEnd | null
    seenAt: number
    version: string | null
  }>(
    `SELECT sessions.user_id AS userId, device_id AS deviceId, factor, has_second_factor AS isSecondProven, provider,
       step_up_until AS stepUpUntil, ended, last_seen_at AS seenAt, app_version AS version
     FROM sessions JOIN devices ON devices.user_id = sessions.user_id AND devices.id = device_id
     WHERE token_digest = ?`,
    digestOf(token),
  )
  if (!session) refuseClient('UNAUTHORIZED', 'Sign in again')
  const { userId, deviceId, factor, isSecondProven, provider, stepUpUntil, ended, seenAt, version } = session
  if (ended) refuseClient(ended, END_MESSAGES[ended])
  if (seenAt + SEEN_EVERY_MS <= now()) lastSeen.note(userId, deviceId, now())
  // At once, because policies depend on it.
  if (client !== null && client !== version)
    database.run('UPDATE devices SET app_version = ? WHERE user_id = ? AND id = ?', client, userId, deviceId)
  return { userId, deviceId, factor, hasSecondFactor: isSecondProven === 1, provider, stepUpUntil }
}

/** Notes that the person has proven a second factor in the device's session. */
export function noteSecondFactor({ database }: ServerContext, { userId, deviceId }: Session): void {
  database.run(
    'UPDATE sessions SET has_second_factor = 1 WHERE user_id = ? AND device_id = ? AND ended IS NULL',
    userId,
    deviceId,
  )
}

/** For what a stolen session must not be enough for. */
export function assertStepUp({ now }: ServerContext, { stepUpUntil }: Session): void {
  if ((stepUpUntil ?? 0) <= now()) refuseClient('STEP_UP_REQUIRED', 'Confirm that it is you')
}

/**
 * Ends sessions of an account and closes their sockets: all of them, only one device's, or all except one device's.
 * Sessions that a changed password has ended get the new reason, so that a device learns of its removal.
 */
export function endSessions(
  { database, live }: ServerContext,
  userId: string,
  why: SessionEnd,
  which: { only?: string; except?: string } = {},
): void {
  const { only = null, except = null } = which
  const ended = database.all<{ deviceId: string }>(
    `UPDATE sessions SET ended = ?1 WHERE user_id = ?2 AND (ended IS NULL OR ended = 'PASSWORD_CHANGED')
       AND (?3 IS NULL OR device_id = ?3) AND (?4 IS NULL OR device_id <> ?4)
     RETURNING device_id AS deviceId`,
    why,
    userId,
    only,
    except,
  )
  database.afterCommit(() => {
    for (const { deviceId } of ended) live.end(userId, deviceId, why)
  })
}
