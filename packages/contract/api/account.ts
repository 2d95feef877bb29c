import { z } from 'zod'
import type { RouteTable } from './route.ts'
import { HEALTH_PATH } from './route.ts'
import { B64U, DeviceInfo, DisplayName, Email, Empty, EpochMs, Id, KdfParams, OneId } from './values.ts'
import { VaultKeyWire } from './vaults.ts'

/** An account's name in the public directory of SSH keys. */
const Handle = z.string().regex(/^[a-z\d][a-z\d-]{1,30}[a-z\d]$/)

/** An account as its owner sees it. */
export const UserView = z.object({
  id: Id,
  email: Email,
  name: DisplayName,
  totpEnabled: z.boolean(),
  /** The name in the public directory of SSH keys. */
  handle: z.string().nullable(),
  createdAt: EpochMs,
  emailVerified: z.boolean().optional(),
  /** Whether the server can send a code by mail. */
  canVerifyEmail: z.boolean().optional(),
})
export type UserView = z.infer<typeof UserView>

export const DeviceView = z.object({
  id: Id,
  name: z.string(),
  platform: z.string(),
  lastSeenAt: EpochMs,
  /** Whether this is the device that sent the request. */
  current: z.boolean(),
  appVersion: z.string().nullable().optional(),
})
export type DeviceView = z.infer<typeof DeviceView>

/** Values derived from the account's password, and its keys. The password itself never leaves the device. */
const keySet = {
  /** Proves the password. */
  authKey: B64U,
  kdf: KdfParams,
  boxPk: B64U,
  signPk: B64U,
  /** Both key pairs, encrypted with a key that is derived from the password. */
  wrappedUserKeys: B64U,
  personalVault: z.object({
    id: Id,
    encName: B64U,
    wrappedKey: B64U,
    /** Whether sessions are logged, which is the default. */
    loggingEnabled: z.boolean().optional(),
  }),
}

export const SignupBody = z.object({
  userId: Id,
  email: Email,
  name: DisplayName,
  ...keySet,
  device: DeviceInfo,
  /** From the link of a team's invitation. Some servers take only people who have one. */
  inviteToken: z.string().optional(),
  /** Deletes the account that has this address, if the invitation allows that. */
  replacesAccount: z.boolean().optional(),
  /** Proofs that teams have the account as a member, for a server that has lost it. They replace an invitation. */
  memberships: z.array(z.object({ teamId: Id, signature: B64U })).optional(),
})
export type SignupBody = z.infer<typeof SignupBody>
export const SignupResponse = z.object({ token: z.string(), user: UserView })
export type SignupResponse = z.infer<typeof SignupResponse>

/** A proof of the second factor. */
export const SecondFactor = z.object({ totp: z.string().optional(), recoveryCode: z.string().optional() })
export type SecondFactor = z.infer<typeof SecondFactor>
/** The ticket of a passkey can replace the code. */
export const SignInFactors = SecondFactor.extend({ passkeyTicket: z.string().min(1).optional() })

const LoginBody = SignInFactors.extend({ email: Email, authKey: B64U, device: DeviceInfo })
export type LoginBody = z.infer<typeof LoginBody>
export const LoginResponse = SignupResponse.extend({ wrappedUserKeys: B64U, boxPk: B64U, signPk: B64U })
export type LoginResponse = z.infer<typeof LoginResponse>

/** One version of a personal vault's key, encrypted with the key that is derived from the password. */
export const WrappedPersonalVaultKey = z.object({ vaultId: Id, keyVersion: z.int().min(0), wrapped: B64U })
export type WrappedPersonalVaultKey = z.infer<typeof WrappedPersonalVaultKey>

/** Everything that changes with the password. */
export const NewPassword = z.object({
  newAuthKey: B64U,
  newKdf: KdfParams,
  newWrappedUserKeys: B64U,
  /** All versions of the keys of all personal vaults. */
  personalVaultKeys: z.array(WrappedPersonalVaultKey),
})

const Code = z.object({ code: z.string() })
const Proof = z.object({ authKey: B64U })

export const accountRoutes = {
  'health.get': {
    method: 'GET',
    path: HEALTH_PATH,
    auth: 'none',
    response: z.object({ ok: z.literal(true), version: z.string() }),
  },
  'auth.prelogin': {
    method: 'POST',
    path: '/auth/prelogin',
    auth: 'none',
    body: z.object({ email: Email }),
    response: z.object({ kdf: KdfParams }),
  },
  'auth.signup': { method: 'POST', path: '/auth/signup', auth: 'none', body: SignupBody, response: SignupResponse },
  'auth.login': { method: 'POST', path: '/auth/login', auth: 'none', body: LoginBody, response: LoginResponse },
  'auth.logout': { method: 'POST', path: '/auth/logout', auth: 'user', body: Empty, response: Empty },
  'account.get': { method: 'GET', path: '/account', auth: 'user', response: UserView },
  'account.patch': {
    method: 'PATCH',
    path: '/account',
    auth: 'user',
    body: z.object({
      name: DisplayName.optional(),
      email: Email.optional(),
      handle: Handle.optional(),
      /** Required to change the email address or handle. */
      authKey: B64U.optional(),
    }),
    response: UserView,
  },
  'account.email.verify.start': {
    method: 'POST',
    path: '/account/email/verify/start',
    auth: 'user',
    body: Empty,
    response: z.object({ expiresAt: EpochMs }),
  },
  'account.email.verify': {
    method: 'POST',
    path: '/account/email/verify',
    auth: 'user',
    body: z.object({ code: z.string().regex(/^\d{6}$/) }),
    response: UserView,
  },
  'account.password': {
    method: 'POST',
    path: '/account/password',
    auth: 'user',
    body: NewPassword.extend(Proof.shape),
    response: z.object({ token: z.string() }),
  },
  /**
   * Gives the account new keys and an empty personal vault. What the old keys had encrypted is deleted, except in the
   * vaults of teams.
   */
  'account.reset': {
    method: 'POST',
    path: '/account/reset',
    auth: 'user',
    body: z.object({
      confirm: z.literal('DELETE'),
      currentAuthKey: B64U,
      userId: Id,
      ...keySet,
      /** The keys of the teams' vaults, sealed for the account's new keys. */
      teamVaultKeys: z.array(VaultKeyWire.extend({ vaultId: Id })).optional(),
      /** The new keys' signature for the old ones. */
      earlierKeysSignature: B64U.optional(),
    }),
    response: Empty,
  },
  'account.twoFactor.setup': {
    method: 'POST',
    path: '/account/2fa/setup',
    auth: 'user',
    body: Empty,
    response: z.object({ secret: z.string(), otpauthUrl: z.string() }),
  },
  'account.twoFactor.enable': {
    method: 'POST',
    path: '/account/2fa/enable',
    auth: 'user',
    body: Code,
    response: z.object({ recoveryCodes: z.array(z.string()).length(10) }),
  },
  'account.twoFactor.disable': {
    method: 'POST',
    path: '/account/2fa/disable',
    auth: 'user',
    body: Code,
    response: Empty,
  },
  'account.delete': {
    method: 'DELETE',
    path: '/account',
    auth: 'user',
    body: Proof,
    response: z.object({ restorableUntil: EpochMs }),
  },
  'account.restore': {
    method: 'POST',
    path: '/account/restore',
    auth: 'none',
    body: Proof.extend({ email: Email }),
    response: Empty,
  },
  'devices.list': { method: 'GET', path: '/devices', auth: 'user', response: z.array(DeviceView) },
  'devices.revoke': { method: 'DELETE', path: '/devices/:id', auth: 'user', params: OneId, response: Empty },
  'devices.currentSshKeys.put': {
    method: 'PUT',
    path: '/devices/current/ssh-keys',
    auth: 'user',
    body: z.object({
      /** Replaces all keys that this device has published before. */
      publicKeys: z.array(z.string()),
      authKey: B64U.optional(),
    }),
    response: Empty,
  },
  /** Returns text with one key per line. */
  'devices.handleKeys.get': {
    method: 'GET',
    path: '/k/:handle',
    auth: 'none',
    params: z.object({ handle: z.string().toLowerCase().pipe(Handle) }),
    response: z.string(),
  },
  'users.keys.get': {
    method: 'GET',
    path: '/users/:id/keys',
    auth: 'user',
    params: OneId,
    response: z.object({ userId: Id, boxPk: B64U, signPk: B64U }),
  },
  /** Keys that the account had before it was reset, to verify what it signed with them. */
  'users.keys.earlier': {
    method: 'GET',
    path: '/users/:id/keys/:fingerprint',
    auth: 'user',
    params: z.object({ id: Id, fingerprint: z.string().regex(/^[\da-f]{64}$/) }),
    response: z.object({
      boxPk: B64U,
      signPk: B64U,
      /** The keys that replaced these, and their signature for these. */
      next: z.object({ fingerprint: z.string(), signature: B64U }).optional(),
    }),
  },
} as const satisfies RouteTable
