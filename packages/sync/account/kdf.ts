import type { KdfParams } from '#contract/api/values'
import { type AccountKeys, assertNoKdfDowngrade, deriveAccountKeys, type KdfCost } from '#crypto/kdf'
import type { CryptoProvider } from '#crypto/provider'
import type { ApiClient } from '../client/api-client.ts'
import type { AccountContext } from './context.ts'
import { profileOf } from './record.ts'

/**
 * Asks the server how the password is hashed. Parameters that are weaker than before are refused before the password is
 * used.
 */
export async function askKdf(
  api: Pick<ApiClient, 'auth.prelogin'>,
  email: string,
  floor: KdfCost,
  known?: KdfCost,
): Promise<KdfParams> {
  const { kdf } = await api['auth.prelogin']({ body: { email } })
  assertNoKdfDowngrade(kdf, floor, known)
  return kdf
}

/** Like `askKdf`, for the account that is signed in. The person may have typed its address, if it has changed. */
export async function askOwnKdf(context: AccountContext, typed?: string): Promise<KdfParams> {
  const { kdfFloor } = context
  const { email, kdf: known } = await context.account()
  const api = await context.api()
  const kdf = await askKdf(api, typed ?? email, kdfFloor, known)
  if (typed !== undefined || kdf.salt === known.salt) return kdf
  // The address may have changed on another device, and for an unknown one the server returns made-up parameters. If
  // the session has ended, this request fails, and the sign-in that follows will show what is wrong.
  const user = await api['account.get']().catch(() => undefined)
  if (!user || user.email === email) return kdf
  await context.update(profileOf(user))
  return askKdf(api, user.email, kdfFloor, known)
}

/** Derives the keys from a password, and wipes them after the step. */
export async function withAccountKeys<Result>(
  { crypto, kdfFloor }: { crypto: CryptoProvider; kdfFloor: KdfCost },
  password: string,
  kdf: KdfParams,
  step: (keys: AccountKeys) => Promise<Result>,
): Promise<Result> {
  const keys = await deriveAccountKeys(crypto, password, kdf, kdfFloor)
  try {
    return await step(keys)
  } finally {
    wipeAccountKeys(keys)
  }
}

export function wipeAccountKeys({ authKey, kek }: AccountKeys): void {
  authKey.fill(0)
  kek.fill(0)
}
