import { z } from 'zod'
import { fromB64U, toB64U } from '#core-model/bytes'
import { createLogger } from '#core-model/logger'
import type { SignupResponse, UserView } from '#contract/api/account'
import { KdfParams } from '#contract/api/values'
import type { UserKeys } from '#crypto/keys'
import type { Store } from '#store/store'
import { ACCOUNT_META } from '../items/kept-vaults.ts'

const logger = createLogger('core-sync')

/** The signed-in account, as the profile stores it. */
export const AccountMeta = z.object({
  serverUrl: z.string(),
  /** The session token. */
  token: z.string(),
  userId: z.string(),
  email: z.string(),
  name: z.string(),
  totpEnabled: z.boolean(),
  handle: z.string().nullable(),
  deviceId: z.string(),
  /** Weaker parameters from a server are refused. */
  kdf: KdfParams,
  /** The encrypted keys as the server stores them, for checking a password offline. */
  wrappedUserKeys: z.string(),
  /** Stored so that sync can continue after a restart without the password. */
  userKeys: z.object({ boxPk: z.string(), boxSk: z.string(), signPk: z.string(), signSk: z.string() }),
  /** The password was changed on another device. */
  needsPassword: z.boolean(),
  emailVerified: z.boolean().optional(),
  canVerifyEmail: z.boolean().optional(),
  /** Data from before the sign-in has not been moved into the account yet. */
  isJoining: z.boolean().optional(),
})
export type AccountMeta = z.infer<typeof AccountMeta>

export async function readAccount(store: Pick<Store, 'meta'>): Promise<AccountMeta | undefined> {
  const saved = await store.meta.get(ACCOUNT_META)
  if (saved === undefined || saved === null) return undefined
  const { data, error } = AccountMeta.safeParse(saved)
  // The profile must open anyway: its data does not depend on the account.
  if (error)
    logger.error('the saved account cannot be read', { fields: error.issues.map(({ path }) => path.join('.')) })
  return data
}

/**
 * The account record of a new session. `id` is the id that the keys are sealed for, because a server could return
 * another account here.
 */
export function newAccount(
  { token, user }: SignupResponse,
  {
    userKeys,
    ...known
  }: Pick<AccountMeta, 'userId' | 'serverUrl' | 'deviceId' | 'kdf' | 'wrappedUserKeys'> & {
    userKeys: UserKeys
  },
): AccountMeta {
  return {
    ...known,
    ...profileOf(user),
    token,
    userKeys: encodeUserKeys(userKeys),
    needsPassword: false,
  }
}

/** The parts of the profile that the server reports. Flags that it omits keep their value. */
export const profileOf = (user: UserView) => ({
  email: user.email,
  name: user.name,
  totpEnabled: user.totpEnabled,
  handle: user.handle,
  ...emailFlagsOf(user),
})
export const emailFlagsOf = ({ emailVerified, canVerifyEmail }: UserView) => ({
  ...(emailVerified !== undefined && { emailVerified }),
  ...(canVerifyEmail !== undefined && { canVerifyEmail }),
})

export const encodeUserKeys = ({ boxPk, boxSk, signPk, signSk }: UserKeys): AccountMeta['userKeys'] => ({
  boxPk: toB64U(boxPk),
  boxSk: toB64U(boxSk),
  signPk: toB64U(signPk),
  signSk: toB64U(signSk),
})

export const decodeUserKeys = ({ boxPk, boxSk, signPk, signSk }: AccountMeta['userKeys']): UserKeys => ({
  boxPk: fromB64U(boxPk),
  boxSk: fromB64U(boxSk),
  signPk: fromB64U(signPk),
  signSk: fromB64U(signSk),
})
