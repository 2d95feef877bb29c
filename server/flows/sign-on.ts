/*
 * Handles sign-in through an identity provider up to the session, for the server's own provider
 * and, from the ticket on, for those of teams. An exchange ends in `issueTicket`, and the client
 * brings that ticket back to `signInBySignOn` if the account exists or to `signUpBySignOn` if not.
 * Both read the ticket first and link the identity only after the other checks have passed.
 */
import { createLogger } from '#core-model/logger'
import type { LoginResponse, SignupResponse } from '#contract/api/account'
import type { RouteResponse } from '#contract/api/routes'
import type { SsoConfigResponse, SsoExchangeResponse } from '#contract/api/sign-in'
import { kdfOf, viewUser } from '../accounts/users.ts'
import { admit, proveKey } from '../accounts/sign-in.ts'
import { createAccount } from '../accounts/sign-up.ts'
import type { ServerContext, ServerRequest } from '../handler.ts'
import { notifyTeam } from '../live/notify.ts'
import { refuseClient } from '../refusal.ts'
import { isInvited, joinTeam } from '../teams/membership.ts'
import type { Identity } from './identity.ts'
import { accountOf, linkIdentity, readTicket } from './sign-on-ticket.ts'

const logger = createLogger('server.sign-on')

export const signOnConfig = ({ config: { sso } }: ServerContext): SsoConfigResponse => ({
  mode: sso?.mode ?? 'off',
  issuer: sso?.issuer ?? null,
  publicClientId: null,
})

export async function startSignOn(
  { flows: { provider, signOn } }: ServerContext,
  { body }: ServerRequest<'auth.sso.start'>,
): Promise<RouteResponse<'auth.sso.start'>> {
  if (!provider) refuseClient('SSO_NOT_CONFIGURED', 'This server has no single sign-on')
  const task = await provider.newTask()
  const { state, expiresAt } = signOn.start(task, body)
  try {
    // The `await` matters: without it a rejected promise would leave the function past the
    // `catch`, and the state would not be abandoned.
    return { authorizationUrl: await provider.addressFor(state, task), state, nonce: task.nonce, expiresAt }
  } catch (error) {
    logger.warn('the identity provider does not answer', { error })
    // Nobody received this state, so the sign-in could never be finished. `refuseClient` throws,
    // so this has to come first.
    signOn.abandon(state)
    refuseClient('SSO_PROVIDER_ERROR', 'The identity provider does not answer')
  }
}

export function exchangeSignOn(
  context: ServerContext,
  { body }: ServerRequest<'auth.sso.exchange'>,
): SsoExchangeResponse {
  // A token sent by the client may have been issued to another application.
  if (!('code' in body)) refuseClient('SSO_INVALID', 'Sign in through the browser')
  return issueTicket(context, context.flows.signOn.exchange(body))
}

/** What a client needs to continue: the password still unlocks the data. */
export function issueTicket(context: ServerContext, identity: Identity): SsoExchangeResponse {
  // Issued whether or not there is an account, since signing up needs a ticket as well.
  const { ticket, expiresAt } = context.signOnTickets.issue(identity)
  const userId = accountOf(context, identity)
  return {
    ssoTicket: ticket,
    expiresAt,
    name: identity.name,
    accountExists: userId !== undefined,
    // The keys belong to the account's current address, which may differ from the provider's.
    email: userId === undefined ? identity.email : viewUser(context, userId).email,
    kdf: userId === undefined ? null : kdfOf(context, userId),
  }
}

export function signInBySignOn(
  context: ServerContext,
  { body, address, client }: ServerRequest<'auth.sso.login'>,
): LoginResponse {
  // Reading does not use the ticket up. It is spent after the commit, so a mistyped password can
  // be tried again with the same ticket.
  const identity = readTicket(context, body.ssoTicket)
  const userId = accountOf(context, identity)
  if (userId === undefined) refuseClient('SSO_INVALID', 'There is no account for this sign-in yet')
  // The provider of a team may be a stranger's, who can invite anybody and claim to be them.
  if (identity.kind === 'sso') context.knownNetworks.add(userId, address)
  // Must come before the identity is linked. Otherwise a ticket without the password would be
  // enough to attach a provider's identity to the account.
  proveKey(context, viewUser(context, userId).email, body.authKey, address)
  linkIdentity(context, userId, identity)
  return admit(context, userId, body, client, identity)
}

export function signUpBySignOn(
  context: ServerContext,
  { body, address, client }: ServerRequest<'auth.sso.signup'>,
): SignupResponse {
  context.limits.take('signup', address)
  const identity = readTicket(context, body.ssoTicket)
  if (body.email.toLowerCase() !== identity.email.toLowerCase())
    refuseClient('SSO_INVALID', 'This sign-in is for another email address')
  // An account linked to the identity counts here even if its address is a different one, so one
  // identity cannot end up with two accounts.
  if (accountOf(context, identity) !== undefined)
    refuseClient('CONFLICT', 'There is an account for this sign-in already')
  // A team's provider speaks only for members and invited people.
  const invitedBy = identity.kind === 'saml' ? identity.provider : undefined
  // For a team's provider, `provider` is the team's ID, as `identityOf` sets it.
  const proof = { factor: identity.kind, hasSecondFactor: false, provider: identity.provider }
  const { token } = createAccount(context, body, proof, client, invitedBy)
  linkIdentity(context, body.userId, identity)
  // The invitation is looked up now, not taken from the ticket, which may have been issued a while
  // ago.
  if (invitedBy !== undefined && isInvited(context, invitedBy, identity.email)) {
    joinTeam(context, invitedBy, body.userId)
    notifyTeam(context, invitedBy)
  }
  return { token, user: viewUser(context, body.userId) }
}
