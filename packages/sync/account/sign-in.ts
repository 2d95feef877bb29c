import { errorWithText } from '#core-model/error-text'
import { FIRST_VAULT_NAME } from '#core-model/records/personal-vault'
import { assertNewPassword } from '#core-model/account/account-password'
import type { AccountStatus } from '#core-model/account/account-records'
import { fromB64U, toB64U } from '#core-model/bytes'
import { internalError, isVelmarchError } from '#core-model/errors'
import { newId } from '#core-model/ids'
import type { LoginResponse, SignupBody, SignupResponse } from '#contract/api/account'
import type { DeviceInfo, KdfParams } from '#contract/api/values'
import { type AccountKeys, newKdfParams } from '#crypto/kdf'
import {
  createUserKeys,
  createVaultKey,
  unwrapUserKeys,
  unwrapVaultKey,
  type UserKeys,
  wipeUserKeys,
  wrapUserKeys,
  wrapVaultKey,
} from '#crypto/keys'
import { signMembership } from '#crypto/member-keys'
import { isCryptoError } from '#crypto/provider'
import type { AccountPort, UnlockProofs } from '#services/account/account'
import { getPersonalVault } from '#services/vaults/personal-vault'
import type { ApiClient } from '../client/api-client.ts'
import { NETWORK } from '../client/errors.ts'
import { sealVaultName } from '../client/vault-name.ts'
import { KEPT_VAULTS, KeptVaults } from '../items/kept-vaults.ts'
import type { AccountContext } from './context.ts'
import { askKdf, askOwnKdf, withAccountKeys } from './kdf.ts'
import { type AccountMeta, decodeUserKeys, encodeUserKeys, newAccount, profileOf, readAccount } from './record.ts'

type Input<Method extends 'signup' | 'ssoSignup' | 'login' | 'ssoLogin'> = Parameters<AccountPort[Method]>[0]

export async function signup(
  context: AccountContext,
  { inviteToken, replacesAccount, ...input }: Input<'signup'>,
): Promise<AccountStatus> {
  try {
    return await signupVia(context, input, (api, body) =>
      api['auth.signup']({ body: { ...body, inviteToken, replacesAccount } }),
    )
  } catch (error) {
    // The account may be the person's own, from an attempt whose answer was lost. Its password tells.
    if (!isVelmarchError(error, 'CONFLICT')) throw error
    return login(context, input).catch(() => {
      throw error
    })
  }
}

export async function ssoSignup(
  context: AccountContext,
  { ssoTicket, ...input }: Input<'ssoSignup'>,
): Promise<AccountStatus> {
  const send: SendSignup = (api, body) => api['auth.sso.signup']({ body: { ...body, ssoTicket } })
  const { serverUrl, email } = (await readAccount(context.store)) ?? {}
  const isLost = serverUrl === input.serverUrl && email?.toLowerCase() === input.email.toLowerCase()
  return isLost ? signUpAgain(context, input.password, send) : signupVia(context, input, send)
}

export function login(
  context: AccountContext,
  { serverUrl, email, password, ...factors }: Input<'login'>,
): Promise<AccountStatus> {
  return loginVia(context, { serverUrl, email, password }, (api, proof) =>
    api['auth.login']({ body: { email, ...proof, ...factors } }),
  ).catch(async (error: unknown) => {
    // A server tells nobody who has an account, but here it is known that there was one elsewhere.
    const isNewHere =
      isVelmarchError(error, 'INVALID_CREDENTIALS') && (await hadAccountOnlyElsewhere(context, serverUrl, email))
    throw isNewHere ? errorWithText('INVALID_CREDENTIALS_newServer') : error
  })
}

export function ssoLogin(
  context: AccountContext,
  { serverUrl, email, password, ...proofs }: Input<'ssoLogin'>,
): Promise<AccountStatus> {
  return loginVia(context, { serverUrl, email, password }, (api, proof) =>
    api['auth.sso.login']({ body: { ...proof, ...proofs } }),
  )
}

/**
 * Checks the password of the signed-in account, which also works offline, and loads its keys into memory. If the
 * password was changed on another device, this signs in with the new one, which may require a second factor. If the
 * server has lost the account, this brings it back.
 */
export async function unlock(
  context: AccountContext,
  password: string,
  { email: typed, ...factors }: UnlockProofs = {},
): Promise<void> {
  const kdf = await askOwnKdf(context, typed).catch(async (error: unknown) => {
    if (isVelmarchError(error, NETWORK)) return (await context.account()).kdf
    throw error
  })
  const account = await context.account()
  const { userId } = account
  const email = typed ?? account.email
  // For an address without an account, the server makes up the salt.
  const mayBeLost = typed === undefined && kdf.salt !== account.kdf.salt && (await isSessionUnknown(context))
  if (mayBeLost && (await signUpLost(context, password))) return
  await withAccountKeys(context, password, kdf, async (keys) => {
    if (!account.needsPassword && kdf.salt === account.kdf.salt) {
      openUserKeys(context, keys, account, 'Wrong password')
      context.holdKeys(keys)
      context.engine()?.markVaultsStale()
      return
    }
    const device = await context.device()
    const body = { email, authKey: toB64U(keys.authKey), device, ...factors }
    const api = await context.api()
    await context.withoutSync(async () => {
      const signedIn = await api['auth.login']({ body })
      const { token, user, wrappedUserKeys } = signedIn
      // The server had lost the account, and the person has created it again on another device.
      if (user.id !== userId && email === account.email) return enter(context, keys, signedIn, { ...account, kdf })
      if (user.id !== userId) throw errorWithText('INVALID_CREDENTIALS_otherAccount')
      const userKeys = encodeUserKeys(unwrapUserKeys(context.crypto, keys.kek, userId, fromB64U(wrappedUserKeys)))
      await context.update({ ...profileOf(user), token, kdf, wrappedUserKeys, userKeys, needsPassword: false })
      context.holdKeys(keys)
    })
  })
}

/** Returns whether the server had lost the account, and has it again now. */
async function signUpLost(context: AccountContext, password: string): Promise<boolean> {
  const memberships = await signMemberships(context)
  try {
    await signUpAgain(context, password, (api, body) => api['auth.signup']({ body: { ...body, memberships } }))
    return true
  } catch (error) {
    // The server has the account, but from before its password or address was changed.
    if (isVelmarchError(error, 'INVALID_CREDENTIALS') || isVelmarchError(error, 'CONFLICT')) return false
    throw isVelmarchError(error, 'FORBIDDEN') ? errorWithText('FORBIDDEN_listLost') : error
  }
}

async function isSessionUnknown(context: AccountContext): Promise<boolean> {
  const { needsPassword } = await context.account()
  if (!needsPassword) return false
  const api = await context.api()
  return api['account.get']().then(
    () => false,
    (error: unknown) => isVelmarchError(error, 'UNAUTHORIZED'),
  )
}

/** A server that takes only invited people lets those in whom a team has listed. */
async function signMemberships(context: AccountContext): Promise<SignupBody['memberships']> {
  const trust = await context.trust()
  await trust.load()
  const { userId, userKeys } = await context.account()
  const { signSk } = decodeUserKeys(userKeys)
  return [...trust.heads.keys()].map((teamId) => {
    return { teamId, signature: toB64U(signMembership(context.crypto, teamId, userId, signSk)) }
  })
}

/** For what takes more than an open window: runs a step with the keys of the typed password if it is the right one. */
export async function withTypedPassword<Result>(
  context: AccountContext,
  password: string,
  step: (keys: AccountKeys, kdf: KdfParams) => Promise<Result>,
): Promise<Result> {
  const kdf = await askOwnKdf(context)
  const account = await context.account()
  return withAccountKeys(context, password, kdf, (keys) => {
    wipeUserKeys(openUserKeys(context, keys, account, 'Wrong password'))
    return step(keys, kdf)
  })
}

/** Decrypts the account's keys with the key that was derived from its password. */
function openUserKeys(
  { crypto }: Pick<AccountContext, 'crypto'>,
  { kek }: AccountKeys,
  { userId, wrappedUserKeys }: Pick<AccountMeta, 'userId' | 'wrappedUserKeys'>,
  refusal: string,
): UserKeys {
  try {
    return unwrapUserKeys(crypto, kek, userId, fromB64U(wrappedUserKeys))
  } catch (error) {
    if (isCryptoError(error, 'CRYPTO_DECRYPT_FAILED')) throw internalError('INVALID_CREDENTIALS', refusal)
    throw error
  }
}

/** Called before the account is saved: without the keys of its personal vault, it could not be used after a restart. */
export async function takePersonalKeys(
  { crypto, session }: Pick<AccountContext, 'crypto' | 'session'>,
  api: Pick<ApiClient, 'vaults.list'>,
  { kek }: AccountKeys,
): Promise<void> {
  const personal = (await api['vaults.list']()).find(({ kind }) => kind === 'personal')
  if (!personal) throw internalError('NOT_FOUND', 'Account has no personal vault')
  for (const { keyVersion, wrapped } of personal.keys)
    await session.putVaultKey(
      personal.id,
      keyVersion,
      unwrapVaultKey(crypto, kek, personal.id, keyVersion, fromB64U(wrapped)),
    )
}

async function hadAccountOnlyElsewhere({ store }: AccountContext, serverUrl: string, email: string): Promise<boolean> {
  const kept = KeptVaults.safeParse(await store.meta.get(KEPT_VAULTS)).data ?? {}
  const own = Object.values(kept).filter((account) => account.email.toLowerCase() === email.toLowerCase())
  return own.length > 0 && !own.some((account) => account.serverUrl === serverUrl)
}

interface Credentials {
  serverUrl: string
  email: string
  password: string
}

type SendSignup = (api: ApiClient, body: SignupBody) => Promise<SignupResponse>

async function signupVia(
  context: AccountContext,
  { password, ...profile }: Credentials & { name: string },
  send: SendSignup,
): Promise<AccountStatus> {
  assertNewPassword(password)
  const { crypto } = context
  const kdf = newKdfParams(crypto, context.kdfCost)
  return withAccountKeys(context, password, kdf, (keys) => {
    const userKeys = createUserKeys(crypto)
    const userId = newId()
    const wrappedUserKeys = toB64U(wrapUserKeys(crypto, keys.kek, userId, userKeys))
    const account = { ...profile, userId, kdf, wrappedUserKeys, userKeys }
    return signUpAs(context, keys, account, { id: newId(), key: createVaultKey(crypto) }, send)
  })
}

/**
 * Creates the account again, with its id and keys, on a server that has lost it. Its teams then recognize it, and its
 * other devices only have to sign in.
 */
async function signUpAgain(context: AccountContext, password: string, send: SendSignup): Promise<AccountStatus> {
  const account = await context.account()
  return withAccountKeys(context, password, account.kdf, async (keys) => {
    const userKeys = openUserKeys(context, keys, account, 'Wrong password')
    const { id } = await getPersonalVault(context)
    const key = (await context.session.ring(id)).get(FIRST_KEY_VERSION)
    if (!key) throw internalError('NOT_FOUND', 'The key of the personal vault is missing')
    return context.endSync(() => signUpAs(context, keys, { ...account, userKeys }, { id, key }, send))
  })
}

async function signUpAs(
  context: AccountContext,
  keys: AccountKeys,
  account: Pick<AccountMeta, 'serverUrl' | 'userId' | 'email' | 'name' | 'kdf' | 'wrappedUserKeys'> & {
    userKeys: UserKeys
  },
  vault: { id: string; key: Uint8Array },
  send: SendSignup,
): Promise<AccountStatus> {
  const { serverUrl, userId, email, name, kdf, wrappedUserKeys, userKeys } = account
  const device = await context.device()
  const signedUp = await send(context.apiAt(serverUrl), {
    userId,
    email,
    name,
    kdf,
    wrappedUserKeys,
    device,
    authKey: toB64U(keys.authKey),
    boxPk: toB64U(userKeys.boxPk),
    signPk: toB64U(userKeys.signPk),
    personalVault: await newPersonalVault(context, keys.kek, vault.id, vault.key),
  })
  await context.session.putVaultKey(vault.id, FIRST_KEY_VERSION, vault.key)
  const created = newAccount(signedUp, { userId, serverUrl, deviceId: device.id, kdf, wrappedUserKeys, userKeys })
  return context.establish(created, keys)
}

export const FIRST_KEY_VERSION = 1

/** The person's choice about session logs stays as it is in the vault that this one replaces. */
export async function newPersonalVault(
  { crypto, store }: Pick<AccountContext, 'crypto' | 'store'>,
  kek: Uint8Array,
  id: string,
  key: Uint8Array,
): Promise<SignupBody['personalVault'] & { loggingEnabled: boolean }> {
  const { loggingEnabled } = await getPersonalVault({ store })
  return {
    id,
    encName: sealVaultName(crypto, key, FIRST_KEY_VERSION, id, FIRST_VAULT_NAME),
    wrappedKey: toB64U(wrapVaultKey(crypto, kek, id, FIRST_KEY_VERSION, key)),
    loggingEnabled,
  }
}

async function loginVia(
  context: AccountContext,
  { serverUrl, email, password }: Credentials,
  send: (api: ApiClient, proof: { authKey: string; device: DeviceInfo }) => Promise<LoginResponse>,
): Promise<AccountStatus> {
  const api = context.apiAt(serverUrl)
  const kdf: KdfParams = await askKdf(api, email, context.kdfFloor, await context.knownKdf(email, serverUrl))
  const signIn = async (keys: AccountKeys) => {
    const device = await context.device()
    const signedIn = await send(api, { authKey: toB64U(keys.authKey), device })
    return enter(context, keys, signedIn, { serverUrl, deviceId: device.id, kdf })
  }
  return withAccountKeys(context, password, kdf, (keys) => context.endSync(() => signIn(keys)))
}

async function enter(
  context: AccountContext,
  keys: AccountKeys,
  signedIn: LoginResponse,
  { serverUrl, deviceId, kdf }: Pick<AccountMeta, 'serverUrl' | 'deviceId' | 'kdf'>,
): Promise<AccountStatus> {
  const { token, user, wrappedUserKeys } = signedIn
  const userKeys = unwrapUserKeys(context.crypto, keys.kek, user.id, fromB64U(wrappedUserKeys))
  await takePersonalKeys(context, context.apiAt(serverUrl, token), keys)
  const account = newAccount(signedIn, { userId: user.id, serverUrl, deviceId, kdf, wrappedUserKeys, userKeys })
  return context.establish(account, keys)
}
