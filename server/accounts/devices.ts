/*
 * Answers requests about an account's devices and the public keys of accounts. A device leaves the
 * account in two ways: revoking keeps its row with a time, so that its id stays refused, while
 * signing out deletes the row. Published SSH keys are a JSON list in the device's row, so both
 * ways withdraw them, and a lookup by handle joins the lists of all the account's devices.
 * Requests that act on devices take the account from the session, not from the request.
 */
import type { DeviceView } from '#contract/api/account'
import type { RouteResponse } from '#contract/api/routes'
import { isPublicKeyLine } from '#core-model/keys/public-key-line'
import { auditAccount } from '../audit.ts'
import type { ServerContext, ServerRequest } from '../handler.ts'
import { refuseClient } from '../refusal.ts'
import { endSessions } from '../sessions.ts'
import { proveOwnKey } from './sign-in.ts'

export function listDevices(
  { database, lastSeen }: ServerContext,
  { session }: ServerRequest<'devices.list'>,
): DeviceView[] {
  // Has to come before the query, which returns and sorts by the stored times.
  lastSeen.write()
  const devices = database.all<
    Record<keyof Omit<DeviceView, 'current' | 'lastSeenAt'>, string> & { lastSeenAt: number }
  >(
    `SELECT id, name, platform, last_seen_at AS lastSeenAt, app_version AS appVersion
     FROM devices WHERE user_id = ? AND revoked_at IS NULL ORDER BY last_seen_at DESC`,
    session.userId,
  )
  return devices.map((device) => ({ ...device, current: device.id === session.deviceId }))
}

/** Removes a device for good: it deletes the account's data, and its id can never sign in again. */
export function revokeDevice(
  context: ServerContext,
  { session: { userId }, params: { id } }: ServerRequest<'devices.revoke'>,
): Record<string, never> {
  // Revoking twice keeps the first time and still counts as known. The device of another account
  // matches no row and is answered like one that does not exist.
  const isKnown = context.database.run(
    `UPDATE devices SET revoked_at = coalesce(revoked_at, ?), ssh_keys = '[]' WHERE user_id = ? AND id = ?`,
    context.now(),
    userId,
    id,
  )
  if (!isKnown) refuseClient('NOT_FOUND', 'The account has no such device')
  endSessions(context, userId, 'DEVICE_REVOKED', { only: id })
  auditAccount(context, userId, 'device.revoked')
  return {}
}

/** Removes the device and its published keys from the account. It may sign in again. */
export function signOut(
  { database, live }: ServerContext,
  { session: { userId, deviceId } }: ServerRequest<'auth.logout'>,
): Record<string, never> {
  database.run('DELETE FROM devices WHERE user_id = ? AND id = ?', userId, deviceId)
  // Waits for the commit, so that the connection is not ended for a deletion that was rolled back.
  database.afterCommit(() => live.end(userId, deviceId, 'SIGNED_OUT'))
  return {}
}

/**
 * Publishes this device's SSH keys. Servers trust this list, so changing it takes more than a session: a stolen one
 * must not be enough.
 */
export function publishSshKeys(
  context: ServerContext,
  { session, body, address }: ServerRequest<'devices.currentSshKeys.put'>,
): Record<string, never> {
  proveOwnKey(context, session, body.authKey, address)
  // A line break at the end is trimmed away and accepted. One inside the text fails the check
  // below, since it would start another line in the published list.
  const lines = body.publicKeys.map((line) => line.trim())
  // Text before the key would be options, which can run a command.
  if (!lines.every((line) => isPublicKeyLine(line) && !/[\p{Cc}]/u.test(line)))
    refuseClient('VALIDATION', 'Each key is one OpenSSH public key, without options')
  // Replaces the device's whole list, so a key that is left out is no longer published.
  context.database.run(
    'UPDATE devices SET ssh_keys = ? WHERE user_id = ? AND id = ?',
    JSON.stringify(lines),
    session.userId,
    session.deviceId,
  )
  return {}
}

/** Returns the keys in the format of authorized_keys. */
export function publishedSshKeys(
  { database }: ServerContext,
  { params: { handle } }: ServerRequest<'devices.handleKeys.get'>,
): string {
  const user = database.get<{ id: string }>('SELECT id FROM users WHERE handle = ? AND deleted_at IS NULL', handle)
  if (!user) refuseClient('NOT_FOUND', 'Nobody has this handle')
  // `json_each` gives a row for each key, and DISTINCT merges a line that two devices share.
  // Revoked devices need no condition, because revoking empties their list.
  const keys = database.all<{ line: string }>(
    'SELECT DISTINCT value AS line FROM devices, json_each(ssh_keys) WHERE user_id = ?',
    user.id,
  )
  return keys.map(({ line }) => `${line}\n`).join('')
}

/**
 * Deleted accounts are answered too: the query does not look at `deleted_at`, and a purge leaves
 * both keys in place.
 */
export function publicKeysOf(
  { database }: ServerContext,
  { params: { id } }: ServerRequest<'users.keys.get'>,
): { userId: string; boxPk: string; signPk: string } {
  const keys = database.get<{ userId: string; boxPk: string; signPk: string }>(
    'SELECT id AS userId, box_pk AS boxPk, sign_pk AS signPk FROM users WHERE id = ?',
    id,
  )
  return keys ?? refuseClient('NOT_FOUND', 'There is no such account')
}

/**
 * Looks up one former pair of keys by its fingerprint. The answer can name the pair that followed,
 * so a caller can go on from there step by step.
 */
export function earlierKeysOf(
  { database }: ServerContext,
  { params: { id, fingerprint } }: ServerRequest<'users.keys.earlier'>,
): RouteResponse<'users.keys.earlier'> {
  const keys = database.get<{ boxPk: string; signPk: string; nextFingerprint: string; signature: string | null }>(
    `SELECT box_pk AS boxPk, sign_pk AS signPk, next_fingerprint AS nextFingerprint, next_signature AS signature
     FROM earlier_keys WHERE user_id = ? AND fingerprint = ?`,
    id,
    fingerprint,
  )
  if (!keys) refuseClient('NOT_FOUND', 'The account never had these keys')
  const { nextFingerprint, signature, ...publicKeys } = keys
  // Without a signature, `next` is left out altogether, even though the row has the next
  // fingerprint.
  return { ...publicKeys, ...(signature !== null && { next: { fingerprint: nextFingerprint, signature } }) }
}
