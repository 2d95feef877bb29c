/*
 * Signs people in through the identity provider of their team. `startSaml` stores the team and a
 * request ID under a state and sends the browser off; `identifyBySaml` finds them again by that
 * state, has the answer validated and compares it with what was stored. `exchangeSaml` then turns
 * the finished sign-in into a ticket. An identity counts only after `assertOfTeam` has accepted
 * it.
 */
import { randomBytes } from 'node:crypto'
import type { SamlConfig } from '@node-saml/node-saml'
import type { RouteResponse } from '#contract/api/routes'
import type { SsoExchangeResponse } from '#contract/api/sign-in'
import { Email } from '#contract/api/values'
import { emailKey } from '../accounts/users.ts'
import type { ServerContext, ServerRequest } from '../handler.ts'
import { refuseClient } from '../refusal.ts'
import { isInvited, isMember } from '../teams/membership.ts'
import type { Identity } from './identity.ts'
import type { SamlAnswer } from './saml-answer.ts'
import { providerOf, serviceProviderOf, type TeamProvider } from './saml-settings.ts'
import { accountOf } from './sign-on-ticket.ts'
import { issueTicket } from './sign-on.ts'

const EMAIL_FORMAT = 'urn:oasis:names:tc:SAML:1.1:nameid-format:emailAddress'
const TRANSIENT_FORMAT = 'urn:oasis:names:tc:SAML:2.0:nameid-format:transient'
/**
 * Allows for clocks that differ by a minute: an assertion that ends at 12:00:00 is still accepted
 * shortly before 12:01:00.
 */
const CLOCK_SKEW_MS = 60_000

export async function startSaml(
  context: ServerContext,
  { body }: ServerRequest<'auth.saml.start'>,
): Promise<RouteResponse<'auth.saml.start'>> {
  const { config, database, flows } = context
  // Where the server enforces its own single sign-on, team providers are ignored, and the refusal
  // is the same as for an unknown name.
  const provider = config.sso?.mode === 'enforced' ? undefined : providerOf(context, 'organization', body.organization)
  const team = database.get<{ name: string }>('SELECT name FROM teams WHERE id = ?', provider?.teamId ?? '')
  if (!provider || !team) refuseClient('SSO_NOT_CONFIGURED', 'No team signs in under this name')
  // An XML ID must not begin with a digit, which random hex may do, hence the underscore.
  const requestId = `_${randomBytes(16).toString('hex')}`
  const { state, expiresAt } = flows.saml.start({ teamId: provider.teamId, requestId }, body)
  const { SAML } = await import('@node-saml/node-saml')
  // Makes the library use the ID stored with the state. With an ID of its own, no answer would
  // pass the comparison in `identifyBySaml`.
  const saml = new SAML({ ...configOf(context, provider), generateUniqueId: () => requestId })
  return {
    authorizationUrl: await saml.getAuthorizeUrlAsync(state, undefined, {}),
    teamName: team.name,
    state,
    expiresAt,
  }
}

export const exchangeSaml = (
  context: ServerContext,
  { body }: ServerRequest<'auth.saml.exchange'>,
): SsoExchangeResponse => issueTicket(context, context.flows.saml.exchange(body))

/** Returns who has signed in at the team's provider in response to our request. */
export async function identifyBySaml(
  context: ServerContext,
  state: string,
  answer: string,
  address: string,
): Promise<Identity> {
  const task = context.flows.saml.taskOf(state)
  const provider = task && providerOf(context, 'team_id', task.teamId)
  if (!provider) throw new Error('the sign-in has expired')
  const config = configOf(context, provider)
  const said = await context.flows.samlAnswers.read({ config, answer }, task.teamId, address)
  const { acsUrl } = serviceProviderOf(context, task.teamId)
  // The library accepts responses to other requests, and responses meant for other servers.
  const isMeant = said.confirmations.some(
    ({ recipient, inResponseTo }) => recipient === acsUrl && inResponseTo === task.requestId,
  )
  // One confirmation must match in both recipient and request; a match spread over two does not
  // count. The issuer is compared too, as the signature check goes by certificate.
  if (!isMeant || said.issuer !== provider.idpEntityId) throw new Error('the answer is to another request')
  const identity = identityOf(provider, said)
  assertOfTeam(context, identity)
  return identity
}

/** The metadata for configuring the provider. */
export async function samlMetadata(context: ServerContext, teamId: string): Promise<string> {
  const { generateServiceProviderMetadata } = await import('@node-saml/node-saml')
  const { entityId, acsUrl } = serviceProviderOf(context, teamId)
  return generateServiceProviderMetadata({ issuer: entityId, callbackUrl: acsUrl, wantAssertionsSigned: true })
}

function configOf(context: ServerContext, { teamId, idpSsoUrl, idpCerts }: TeamProvider): SamlConfig {
  const { entityId, acsUrl } = serviceProviderOf(context, teamId)
  return {
    issuer: entityId,
    audience: entityId,
    callbackUrl: acsUrl,
    entryPoint: idpSsoUrl,
    idpCert: idpCerts,
    // Providers sign either the assertion or the response, and the library requires one of them.
    wantAssertionsSigned: false,
    wantAuthnResponseSigned: false,
    acceptedClockSkewMs: CLOCK_SKEW_MS,
    // The provider decides how people sign in.
    identifierFormat: null,
    disableRequestedAuthnContext: true,
  }
}

function identityOf(
  { teamId, emailAttribute, nameAttribute }: TeamProvider,
  { nameId, nameIdFormat, attributes }: SamlAnswer,
): Identity {
  const textOf = (...names: string[]) =>
    names.map((name) => [attributes[name]].flat()[0]).find((value) => typeof value === 'string')
  const usual = nameIdFormat === EMAIL_FORMAT ? nameId : textOf('email', 'mail')
  // A configured attribute replaces the usual sources entirely: if it is missing, `parse` throws
  // instead of falling back to them.
  const email = Email.parse(emailAttribute === null ? usual : textOf(emailAttribute))
  // `||` rather than `??`, so that an empty name gives way to the address too.
  const name = (nameAttribute === null ? textOf('displayName', 'name') : textOf(nameAttribute)) || email
  // A transient name differs at each sign-in.
  const subject = nameIdFormat === TRANSIENT_FORMAT ? emailKey(email) : nameId
  return { kind: 'saml', provider: teamId, subject, email, name }
}

/** Any team's owner can set up a provider that claims anything, so it is trusted only for the team's own members. */
function assertOfTeam(context: ServerContext, identity: Identity): void {
  // Existing members are found through their account, and people without one through the
  // invitation to their address.
  const { provider, email } = identity
  if (!isMember(context, provider, accountOf(context, identity) ?? '') && !isInvited(context, provider, email))
    throw new Error('the provider speaks of somebody who is not in the team')
}
