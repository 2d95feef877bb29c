/*
 * Lets people add, list, rename and delete passkeys, and sign in with one. Adding and signing in
 * take several calls: a start creates WebAuthn options and opens a flow, the browser completes the
 * ceremony on the page at `ceremonyUrl`, and the application then exchanges the flow's result.
 * Adding or deleting requires fresh proof of the account's key and second factor. Signing in
 * yields a ticket and key derivation settings, not a session.
 */
import { utf8 } from '#core-model/bytes'
import type { RouteResponse } from '#contract/api/routes'
import type { PasskeyCeremonyStart, PasskeyReauth, PasskeyView } from '#contract/api/sign-in'
import { assertMayChangeFactors, checkSecondFactor } from '../accounts/second-factor.ts'
import { proveOwnKey } from '../accounts/sign-in.ts'
import { kdfOf, viewUser } from '../accounts/users.ts'
import { auditAccount } from '../audit.ts'
import type { ServerContext, ServerRequest, Session } from '../handler.ts'
import { refuseClient, refuseWithText } from '../refusal.ts'

/** The host of the public address, which passkeys are bound to. */
export const passkeyHost = ({ config }: Pick<ServerContext, 'config'>): string => new URL(config.url).hostname

export const listPasskeys = (
  context: ServerContext,
  { session }: ServerRequest<'account.passkeys.list'>,
): { passkeys: PasskeyView[] } => ({ passkeys: passkeysOf(context, session) })

/** The account has to be confirmed first, because a passkey can sign in. */
export async function startPasskeyAdd(
  context: ServerContext,
  { session, body, address }: ServerRequest<'account.passkeys.register.start'>,
): Promise<PasskeyCeremonyStart> {
  const { generateRegistrationOptions } = await import('@simplewebauthn/server')
  const { userId } = session
  const { email, name } = viewUser(context, userId)
  // Listing the existing passkeys makes an authenticator that already holds one decline to create
  // a second.
  const options = await generateRegistrationOptions({
    rpName: 'Velmarch',
    rpID: passkeyHost(context),
    attestationType: 'none',
    userID: new Uint8Array(utf8(userId)),
    userName: email,
    userDisplayName: name,
    excludeCredentials: passkeysOf(context, session).map(({ id }) => ({ id })),
    // The sign-in starts without an address, and the passkey replaces the second factor.
    authenticatorSelection: { residentKey: 'required', userVerification: 'required' },
  })
  // The options are awaited beforehand, so the callback is synchronous and no other request runs
  // between checking the proof and opening the flow.
  return context.database.transaction(() => {
    assertReauth(context, session, body, address)
    return ceremonyAt(context, context.flows.passkeyAdd.start({ options, userId }, body))
  })
}

export function finishPasskeyAdd(
  context: ServerContext,
  { session, body }: ServerRequest<'account.passkeys.register.finish'>,
): PasskeyView {
  const { database, flows, now } = context
  // Asked first, so that an expired flow gets a message of its own before `exchange` is tried.
  if (!flows.passkeyAdd.isOpen(body.state)) refuseClient('REAUTH_EXPIRED', 'That took too long. Add the passkey again.')
  const { userId, id, publicKey, counter, isSynced, isBackedUp } = flows.passkeyAdd.exchange(body)
  // The flow remembers who started it. Its result must not attach a passkey to whichever account
  // happens to finish it.
  if (userId !== session.userId) refuseClient('PASSKEY_INVALID', 'This passkey was made for another account')
  // A conflict inserts nothing, so `run` reports no change and the request is refused below. The
  // two flags are stored as 0 or 1.
  const isNew = database.run(
    `INSERT INTO passkeys (id, user_id, name, public_key, counter, synced, backed_up, device_id, created_at)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?) ON CONFLICT DO NOTHING`,
    id,
    userId,
    body.name,
    publicKey,
    counter,
    Number(isSynced),
    Number(isBackedUp),
    session.deviceId,
    now(),
  )
  if (!isNew) refuseWithText('CONFLICT_passkey')
  auditAccount(context, userId, 'account.passkey.added')
  // Read back through the list query, so the view has the same shape as in the list, and
  // `addedHere` is true for this device.
  return passkeyOf(context, session, id)
}

export function renamePasskey(
  context: ServerContext,
  { session, params: { id }, body: { name } }: ServerRequest<'account.passkeys.rename'>,
): PasskeyView {
  // The condition on `user_id` leaves other accounts' passkeys alone. An id that is foreign or
  // unknown changes no row, and the lookup below then refuses it.
  context.database.run('UPDATE passkeys SET name = ? WHERE id = ? AND user_id = ?', name, id, session.userId)
  return passkeyOf(context, session, id)
}

export function deletePasskey(
  context: ServerContext,
  { session, params: { id }, body, address }: ServerRequest<'account.passkeys.delete'>,
): Record<string, never> {
  // The proof comes before the deletion, so nobody learns whether an id exists without it.
  assertReauth(context, session, body, address)
  if (!context.database.run('DELETE FROM passkeys WHERE id = ? AND user_id = ?', id, session.userId)) refuseUnknown()
  auditAccount(context, session.userId, 'account.passkey.removed')
  return {}
}

export async function startPasskeySignIn(
  context: ServerContext,
  { body }: ServerRequest<'auth.passkey.start'>,
): Promise<PasskeyCeremonyStart> {
  const { generateAuthenticationOptions } = await import('@simplewebauthn/server')
  // Names no credentials, because the account is not known yet. The authenticator offers the
  // passkeys it has stored for this host, which is why they are created with `residentKey:
  // 'required'`.
  const options = await generateAuthenticationOptions({ rpID: passkeyHost(context), userVerification: 'required' })
  return ceremonyAt(context, context.flows.passkeySignIn.start({ options }, body))
}

export function exchangePasskey(
  context: ServerContext,
  { body, address }: ServerRequest<'auth.passkey.exchange'>,
): RouteResponse<'auth.passkey.exchange'> {
  // The account comes from the finished flow, not from anything the caller claims. Only after that
  // is the caller's network remembered for it and a ticket issued.
  const { userId } = context.flows.passkeySignIn.exchange(body)
  context.knownNetworks.add(userId, address)
  const { ticket, expiresAt } = context.passkeyTickets.issue({ userId })
  return { passkeyTicket: ticket, expiresAt, email: viewUser(context, userId).email, kdf: kdfOf(context, userId) }
}

/**
 * The order matters: `spend()` comes last, so a one-time code is not used up when the key or the
 * permission check has already refused.
 */
function assertReauth(context: ServerContext, session: Session, proof: PasskeyReauth, address: string): void {
  proveOwnKey(context, session, proof.authKey, address)
  assertMayChangeFactors(context, session)
  const { totp, recoveryCode } = proof
  checkSecondFactor(context, session.userId, { totp, recoveryCode }).spend()
}

/**
 * With the state "abc", the address is the public URL followed by "/passkey/abc", the path that
 * the ceremony page is served from.
 */
const ceremonyAt = ({ config }: ServerContext, flow: { state: string; expiresAt: number }): PasskeyCeremonyStart => ({
  ...flow,
  ceremonyUrl: `${config.url}/passkey/${flow.state}`,
})

function passkeysOf({ database }: ServerContext, { userId, deviceId }: Session): PasskeyView[] {
  const passkeys = database.all<{
    id: string
    name: string
    createdAt: number
    lastUsedAt: number | null
    isSynced: number
    isBackedUp: number
    addedOn: string
  }>(
    `SELECT id, name, created_at AS createdAt, last_used_at AS lastUsedAt, synced AS isSynced, backed_up AS isBackedUp,
       device_id AS addedOn
     FROM passkeys WHERE user_id = ? ORDER BY created_at`,
    userId,
  )
  // Turns the stored 0 or 1 into booleans. The device id is reduced to whether it is the session's
  // own device, and does not leave the server.
  return passkeys.map(({ isSynced, isBackedUp, addedOn, ...passkey }) => ({
    ...passkey,
    synced: isSynced === 1,
    backedUp: isBackedUp === 1,
    addedHere: addedOn === deviceId,
  }))
}

/**
 * Searches only the session's own passkeys, so one of another account looks the same as one that
 * does not exist.
 */
const passkeyOf = (context: ServerContext, session: Session, id: string): PasskeyView =>
  passkeysOf(context, session).find((passkey) => passkey.id === id) ?? refuseUnknown()

const refuseUnknown = (): never => refuseClient('NOT_FOUND', 'The account has no such passkey')
