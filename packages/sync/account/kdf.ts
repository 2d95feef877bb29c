import type { KdfParams } from '#contract/api/values'
import { type AccountKeys, assertNoKdfDowngrade, deriveAccountKeys, type KdfCost } from '#crypto/kdf'
import type { CryptoProvider } from '#crypto/provider'
import type { ApiClient } from '../client/api-client.ts'
import type { AccountContext } from './context.ts'
import { profileOf } from './record.ts'

/** How the server says that a password is hashed. A weaker way than before is refused before the password is used. */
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

/** The same for the account that is signed in. */
export async function askOwnKdf(context: AccountContext): Promise<KdfParams> {
  const { kdfFloor } = context
  const { email, kdf: known } = await context.account()
  const api = await context.api()
  const kdf = await askKdf(api, email, kdfFloor, known)
  if (kdf.salt === known.salt) return kdf
  // The address may have changed on another device, and for an unknown one a server makes parameters up. A session that
  // has ended cannot ask: then the sign-in that follows decides.
  const user = await api['account.get']().catch(() => undefined)
  if (!user || user.email === email) return kdf
  await context.update(profileOf(user))
  return askKdf(api, user.email, kdfFloor, known)
}

/** The keys of a password are there for this one step. */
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
