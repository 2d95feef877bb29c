import { z } from 'zod'
import { boundedText } from '#core-model/text/bounded-text'
import { SSO_ORGANIZATION_RE } from '#core-model/files/names'
import {
  LoginResponse,
  NewPassword,
  SecondFactor,
  SignInFactors,
  SignupBody,
  SignupResponse,
  WrappedPersonalVaultKey,
} from './account.ts'
import type { RouteTable } from './route.ts'
import { B64U, DeviceInfo, Email, Empty, EpochMs, Id, KdfParams } from './values.ts'

/** The name of a team for signing in through its identity provider. */
export const SamlOrganization = z.string().regex(SSO_ORGANIZATION_RE, 'lowercase letters, digits and dashes (2-48)')

/** "enforced" means that nobody can sign in with only a password. */
const SsoMode = z.enum(['off', 'hybrid', 'enforced'])
export type SsoMode = z.infer<typeof SsoMode>

export const SsoConfigResponse = z.object({
  mode: SsoMode,
  issuer: z.string().nullable(),
  publicClientId: z.string().nullable(),
})
export type SsoConfigResponse = z.infer<typeof SsoConfigResponse>

export const PasskeyName = boundedText(64, z.string().trim()).min(1)

export const PasskeyView = z.object({
  id: z.string(),
  name: PasskeyName,
  createdAt: EpochMs,
  lastUsedAt: EpochMs.nullable(),
  /** Whether the passkey is synced to other devices, and whether that has happened. */
  synced: z.boolean(),
  backedUp: z.boolean(),
  addedHere: z.boolean(),
})
export type PasskeyView = z.infer<typeof PasskeyView>

const Ticket = z.string().min(1)
const Proof = z.object({ authKey: B64U })

/** A secret that the client keeps during a sign-in in the browser, so that nobody else can use its result. */
const SsoFlowSecret = z.string().regex(/^[\w-]{43,128}$/)
/** The SHA-256 hash of the secret's text. */
const SsoClientBindingHash = z.string().regex(/^[\w-]{43}$/)
/** The address to which the browser returns. */
const redirectUri = z.string().min(1).max(2048)
const BoundFlow = z.object({ redirectUri, clientBindingHash: SsoClientBindingHash })

/** The values that the browser returned with. */
const FlowResult = z.object({ state: z.string().min(1), code: z.string().min(1), flowSecret: SsoFlowSecret })

const SsoExchangeBody = z.union([
  FlowResult.partial({ flowSecret: true }),
  /** For clients that contact the identity provider themselves. */
  z.object({ idToken: z.string().min(1), ...FlowResult.pick({ state: true, flowSecret: true }).partial().shape }),
])

export const SsoExchangeResponse = z.object({
  /** Valid for one sign-in, sign-up or recovery. */
  ssoTicket: z.string(),
  expiresAt: EpochMs,
  email: Email,
  name: z.string(),
  accountExists: z.boolean(),
  /** The parameters of the existing account, if there is one. */
  kdf: KdfParams.nullable(),
})
export type SsoExchangeResponse = z.infer<typeof SsoExchangeResponse>

/** Proves the possession of an account's recovery kit. */
const RecoveryProof = SecondFactor.extend({ email: Email, recoveryAuthKey: B64U })
export type RecoveryProof = z.infer<typeof RecoveryProof>

export const RecoverStartResponse = z.object({
  userId: Id,
  kdf: KdfParams,
  /** The key that encrypts the account's keys, encrypted with the recovery key. */
  wrappedKek: B64U,
  wrappedUserKeys: B64U,
  personalVaultKeys: z.array(WrappedPersonalVaultKey),
})
export type RecoverStartResponse = z.infer<typeof RecoverStartResponse>

const RecoverCompleteBody = RecoveryProof.extend({
  /** Required if the account signs in through an identity provider. */
  ssoTicket: Ticket.optional(),
  ...NewPassword.shape,
  wrappedKek: B64U,
  device: DeviceInfo,
})
export type RecoverCompleteBody = z.infer<typeof RecoverCompleteBody>

/** Changing passkeys requires another proof of the person's identity. */
export const PasskeyReauth = SecondFactor.extend(Proof.shape)
export type PasskeyReauth = z.infer<typeof PasskeyReauth>

const PasskeyCeremonyStart = z.object({ ceremonyUrl: z.string(), state: z.string(), expiresAt: EpochMs })
export type PasskeyCeremonyStart = z.infer<typeof PasskeyCeremonyStart>
const OnePasskey = z.object({ id: z.string().min(1).max(1024) })

export const signInRoutes = {
  'account.recovery.get': {
    method: 'GET',
    path: '/account/recovery',
    auth: 'user',
    response: z.object({ enabled: z.boolean(), createdAt: EpochMs.nullable() }),
  },
  'account.recovery.put': {
    method: 'PUT',
    path: '/account/recovery',
    auth: 'user',
    body: Proof.extend({ recoveryAuthKey: B64U, wrappedKek: B64U }),
    response: Empty,
  },
  'account.recovery.delete': {
    method: 'DELETE',
    path: '/account/recovery',
    auth: 'user',
    body: Proof,
    response: Empty,
  },
  'auth.recover.start': {
    method: 'POST',
    path: '/auth/recover/start',
    auth: 'none',
    body: RecoveryProof,
    response: RecoverStartResponse,
  },
  'auth.recover.complete': {
    method: 'POST',
    path: '/auth/recover/complete',
    auth: 'none',
    body: RecoverCompleteBody,
    response: SignupResponse,
  },

  'auth.sso.config': { method: 'GET', path: '/auth/sso/config', auth: 'none', response: SsoConfigResponse },
  'auth.sso.start': {
    method: 'POST',
    path: '/auth/sso/start',
    auth: 'none',
    body: BoundFlow.partial({ clientBindingHash: true }),
    response: z.object({ authorizationUrl: z.string(), state: z.string(), nonce: z.string(), expiresAt: EpochMs }),
  },
  'auth.sso.exchange': {
    method: 'POST',
    path: '/auth/sso/exchange',
    auth: 'none',
    body: SsoExchangeBody,
    response: SsoExchangeResponse,
  },
  'auth.sso.login': {
    method: 'POST',
    path: '/auth/sso/login',
    auth: 'none',
    body: SignInFactors.extend({ ssoTicket: Ticket, authKey: B64U, device: DeviceInfo }),
    response: LoginResponse,
  },
  'auth.sso.signup': {
    method: 'POST',
    path: '/auth/sso/signup',
    auth: 'none',
    body: SignupBody.extend({ ssoTicket: Ticket }),
    response: SignupResponse,
  },

  'auth.saml.start': {
    method: 'POST',
    path: '/auth/saml/start',
    auth: 'none',
    body: BoundFlow.extend({ organization: SamlOrganization }),
    /** Anybody can choose a team name, so the person sees the team before the browser opens. */
    response: z.object({
      authorizationUrl: z.string(),
      teamName: z.string(),
      state: z.string(),
      expiresAt: EpochMs,
    }),
  },
  'auth.saml.exchange': {
    method: 'POST',
    path: '/auth/saml/exchange',
    auth: 'none',
    body: FlowResult,
    response: SsoExchangeResponse,
  },

  'account.passkeys.list': {
    method: 'GET',
    path: '/account/passkeys',
    auth: 'user',
    response: z.object({ passkeys: z.array(PasskeyView) }),
  },
  'account.passkeys.register.start': {
    method: 'POST',
    path: '/account/passkeys/register/start',
    auth: 'user',
    body: BoundFlow.extend(PasskeyReauth.shape),
    response: PasskeyCeremonyStart,
  },
  'account.passkeys.register.finish': {
    method: 'POST',
    path: '/account/passkeys/register/finish',
    auth: 'user',
    body: FlowResult.extend({ name: PasskeyName }),
    response: PasskeyView,
  },
  'account.passkeys.rename': {
    method: 'PATCH',
    path: '/account/passkeys/:id',
    auth: 'user',
    params: OnePasskey,
    body: z.object({ name: PasskeyName }),
    response: PasskeyView,
  },
  'account.passkeys.delete': {
    method: 'DELETE',
    path: '/account/passkeys/:id',
    auth: 'user',
    params: OnePasskey,
    body: PasskeyReauth,
    response: Empty,
  },
  'auth.passkey.start': {
    method: 'POST',
    path: '/auth/passkey/start',
    auth: 'none',
    body: BoundFlow,
    response: PasskeyCeremonyStart,
  },
  'auth.passkey.exchange': {
    method: 'POST',
    path: '/auth/passkey/exchange',
    auth: 'none',
    body: FlowResult,
    response: z.object({
      /** Can be used once, in place of the second factor, or of the password in a step-up. */
      passkeyTicket: z.string(),
      expiresAt: EpochMs,
      email: Email,
      kdf: KdfParams,
    }),
  },
} as const satisfies RouteTable
