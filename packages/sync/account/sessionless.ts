/*
 * Handles account requests that need no session of their own: restoring a deleted account, and
 * browser sign-ins through SSO, SAML or a passkey. Each browser flow has two halves. The start
 * returns a `flowSecret` that the caller must keep, and the exchange sends it back with the
 * `state` and `code` from the browser to get a ticket. Password proofs and deletion for a
 * signed-in account work through the account service instead.
 */
import { toB64U } from '#core-model/bytes'
import { errorWithText } from '#core-model/error-text'
import type { SsoExchangeResponse } from '#contract/api/sign-in'
import { createSsoFlowBinding } from '#crypto/keys'
import type { CryptoProvider } from '#crypto/provider'
import type { AccountService } from '#services/account/account'
import { createApiClient } from '../client/api-client.ts'
import type { Fetch } from '../client/server-fetch.ts'
import { askKdf, withAccountKeys } from './kdf.ts'

/** The server for requests without a session. */
export interface ServerAddress {
  /**
   * Also the base URL of the client, which is created anew for each request function and carries
   * no token.
   */
  serverUrl: string
  fetch?: Fetch | undefined
}
/** What the browser returned, and the secret that proves which device sent it there. */
export interface FlowResult {
  state: string
  code: string
  /**
   * Must come from the start call of the same flow, whose request carried the matching
   * `clientBindingHash`.
   */
  flowSecret: string
}

const apiOf = ({ serverUrl, fetch }: ServerAddress) => createApiClient({ baseUrl: serverUrl, fetch })

/** Restores a deleted account. Does not sign in. */
export async function restoreAccount(
  crypto: CryptoProvider,
  server: ServerAddress,
  { email, password }: { email: string; password: string },
  kdfFloor: ReturnType<AccountService['kdfFloor']>,
): Promise<void> {
  const api = apiOf(server)
  // No saved account is consulted here, so the floor is the limit that the server's parameters are
  // held to.
  const kdf = await askKdf(api, email, kdfFloor)
  await withAccountKeys({ crypto, kdfFloor }, password, kdf, ({ authKey }) =>
    api['account.restore']({ body: { email, authKey: toB64U(authKey) } }),
  )
}

/** Derives the key that proves the account's password to the server. */
export async function accountAuthKey(
  account: Pick<AccountService, 'status' | 'kdfFloor' | 'auth.prelogin'>,
  crypto: CryptoProvider,
  password: string,
): Promise<string> {
  // The email comes from the signed-in user, so the parameters requested next belong to that
  // account.
  const { user } = await account.status()
  if (!user) throw errorWithText('NOT_SIGNED_IN')
  const { kdf } = await account['auth.prelogin']({ email: user.email })
  const kdfFloor = account.kdfFloor()
  return withAccountKeys({ crypto, kdfFloor }, password, kdf, async ({ authKey }) => toB64U(authKey))
}

/** The server keeps the account for a while, but this device is signed out immediately. */
export async function deleteAccount(
  account: Pick<AccountService, 'status' | 'kdfFloor' | 'auth.prelogin' | 'account.delete' | 'logout'>,
  crypto: CryptoProvider,
  password: string,
): Promise<{ restorableUntil: number }> {
  // If deriving the key or the deletion fails, the error leaves before `logout`, and the device
  // stays signed in.
  const deleted = await account['account.delete']({ authKey: await accountAuthKey(account, crypto, password) })
  await account.logout()
  return deleted
}

export const ssoConfig = (server: ServerAddress) => apiOf(server)['auth.sso.config']()

export async function ssoStart(crypto: CryptoProvider, server: ServerAddress, redirectUri: string) {
  const { flowSecret, clientBindingHash } = createSsoFlowBinding(crypto)
  const started = await apiOf(server)['auth.sso.start']({ body: { redirectUri, clientBindingHash } })
  // Picks the fields by name, so anything else in the response is not passed on.
  const { authorizationUrl, state, expiresAt } = started
  return { authorizationUrl, state, expiresAt, flowSecret }
}

/** Starts a sign-in through a team's identity provider. */
export async function samlStart(
  crypto: CryptoProvider,
  server: ServerAddress,
  organization: string,
  redirectUri: string,
) {
  const { flowSecret, clientBindingHash } = createSsoFlowBinding(crypto)
  const body = { organization, redirectUri, clientBindingHash }
  // `flowSecret` comes after the spread, so a response field of the same name could not replace
  // it.
  return { ...(await apiOf(server)['auth.saml.start']({ body })), flowSecret }
}

export async function passkeySignInStart(crypto: CryptoProvider, server: ServerAddress, redirectUri: string) {
  const { flowSecret, clientBindingHash } = createSsoFlowBinding(crypto)
  // The same binding as for SSO, but the result keeps all fields of the response.
  return { ...(await apiOf(server)['auth.passkey.start']({ body: { redirectUri, clientBindingHash } })), flowSecret }
}

/**
 * The body is the whole `FlowResult`, including the secret that the start call held back.
 */
export const ssoExchange = async (server: ServerAddress, body: FlowResult) =>
  ticketOf(await apiOf(server)['auth.sso.exchange']({ body }))

export const samlExchange = async (server: ServerAddress, body: FlowResult) =>
  ticketOf(await apiOf(server)['auth.saml.exchange']({ body }))

export async function passkeyExchange(server: ServerAddress, body: FlowResult) {
  // Unlike `ticketOf`, this returns a `passkeyTicket` and has no name or `accountExists` to
  // report.
  const { passkeyTicket, expiresAt, email } = await apiOf(server)['auth.passkey.exchange']({ body })
  return { passkeyTicket, expiresAt, email }
}

/** Omits the hashing parameters: the sign-in that follows requests and checks them itself. */
const ticketOf = ({ ssoTicket, expiresAt, email, name, accountExists }: SsoExchangeResponse) => ({
  ssoTicket,
  expiresAt,
  email,
  name,
  accountExists,
})
