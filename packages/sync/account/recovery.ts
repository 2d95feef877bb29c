/*
 * Creates, removes and uses a recovery kit, a second way to reach the `kek` when the password is
 * gone. Creating one wraps the `kek` for a random recovery key and gives the server the wrapped
 * form plus an auth key. Recovery proves that auth key, opens the `kek`, rewraps everything for a
 * new password and signs this device in. Raw recovery keys are wiped whether or not the step
 * succeeds.
 */
import { errorWithText } from '#core-model/error-text'
import { assertNewPassword } from '#core-model/account/account-password'
import type { AccountStatus } from '#core-model/account/account-records'
import { fromB64U, toB64U } from '#core-model/bytes'
import { isVelmarchError } from '#core-model/errors'
import { assertNoKdfDowngrade } from '#crypto/kdf'
import {
  deriveRecoveryAuthKey,
  makeRecoveryKit,
  parseRecoveryKey,
  recoverAccount,
  recoveryKitText,
} from '#crypto/recovery'
import type { AccountPort } from '#services/account/account'
import { NETWORK } from '../client/errors.ts'
import type { AccountContext } from './context.ts'
import { wipeAccountKeys } from './kdf.ts'
import { wireKey } from './password.ts'
import { newAccount } from './record.ts'
import { takePersonalKeys, withTypedPassword } from './sign-in.ts'

/** Creates a new recovery key, which replaces the previous one. It is shown once and stored nowhere. */
export async function createRecoveryKit(context: AccountContext, password: string) {
  const { userId, email, serverUrl, needsPassword } = await context.account()
  // The password was changed elsewhere, so the stored keys may still be wrapped by the old `kek`,
  // and a kit made from that would be useless.
  if (needsPassword) throw errorWithText('LOCKED_account')
  const { kit, authKey } = await withTypedPassword(context, password, async (keys) => ({
    kit: makeRecoveryKit(context.crypto, userId, keys.kek),
    authKey: toB64U(keys.authKey),
  }))
  try {
    const api = await context.api()
    const body = { authKey, recoveryAuthKey: toB64U(kit.authKey), wrappedKek: toB64U(kit.wrappedKek) }
    // Both attempts send the same body, so repeating a request that did arrive stores the same kit
    // again.
    const store = () => api['account.recovery.put']({ body })
    // Perhaps only the response was lost. Then the previous kit is already invalid, so the new one must reach its
    // owner: try again.
    await store().catch((error: unknown) => {
      // One retry, for network errors. Any other error, or a second failure, goes to the caller
      // and no kit is returned.
      if (isVelmarchError(error, NETWORK)) return store()
      throw error
    })
  } finally {
    kit.recoveryKey.fill(0)
  }
  const { printable } = kit
  const createdAt = context.clock()
  return { printable, createdAt, text: recoveryKitText({ email, serverUrl, printable, createdAt }) }
}

export async function disableRecoveryKit(context: AccountContext, password: string): Promise<void> {
  const api = await context.api()
  // The password is checked against the stored keys before the server is asked to delete the kit.
  await withTypedPassword(context, password, ({ authKey }) =>
    api['account.recovery.delete']({ body: { authKey: toB64U(authKey) } }),
  )
}

/** Signs in with the printed key instead of the password, and sets a new password. The kit stays valid. */
export async function recoverWithKit(
  context: AccountContext,
  input: Parameters<AccountPort['recoverWithKit']>[0],
): Promise<AccountStatus> {
  const { serverUrl, email, newPassword, totp, recoveryCode, ssoTicket } = input
  assertNewPassword(newPassword)
  const { crypto, kdfCost, kdfFloor } = context
  // A malformed key throws here, before any request.
  const recoveryKey = parseRecoveryKey(input.recoveryKey)
  try {
    const api = context.apiAt(serverUrl)
    // Sent twice: to fetch the wrapped keys, and again to complete the recovery.
    const proof = { email, recoveryAuthKey: toB64U(deriveRecoveryAuthKey(recoveryKey)), totp, recoveryCode }
    const found = await api['auth.recover.start']({ body: proof })
    // These parameters come from the server, so they are checked before the new password's keys
    // are derived with them in view.
    assertNoKdfDowngrade(found.kdf, kdfFloor, await context.knownKdf(email, serverUrl))
    const recovered = await recoverAccount(crypto, {
      userId: found.userId,
      recoveryKey,
      newPassword,
      currentParams: found.kdf,
      minCost: kdfCost,
      floor: kdfFloor,
      wrappedKek: fromB64U(found.wrappedKek),
      wrappedUserKeys: fromB64U(found.wrappedUserKeys),
      wrappedVaultKeys: found.personalVaultKeys.map((key) => ({ ...key, wrapped: fromB64U(key.wrapped) })),
    })
    // Sends the `kek` wrapped anew for the same recovery key, which is what keeps the printed kit
    // usable after the password change.
    const complete = async () => {
      const device = await context.device()
      const wrappedUserKeys = toB64U(recovered.wrappedUserKeys)
      const signedIn = await api['auth.recover.complete']({
        body: {
          ...proof,
          ssoTicket,
          device,
          newAuthKey: toB64U(recovered.authKey),
          newKdf: recovered.params,
          newWrappedUserKeys: wrappedUserKeys,
          personalVaultKeys: recovered.wrappedVaultKeys.map(wireKey),
          wrappedKek: toB64U(recovered.wrappedKek),
        },
      })
      // Needs the new token, and runs before `establish`, so a failure here leaves the recovered
      // account unsaved.
      await takePersonalKeys(context, context.apiAt(serverUrl, signedIn.token), recovered)
      const { params: kdf, userKeys } = recovered
      const account = newAccount(signedIn, {
        userId: found.userId,
        serverUrl,
        deviceId: device.id,
        kdf,
        wrappedUserKeys,
        userKeys,
      })
      return context.establish(account, recovered)
    }
    // `complete` still needs the recovered keys for the vault keys and for `establish`, so they
    // are wiped once it has settled.
    return await context.endSync(complete).finally(() => wipeAccountKeys(recovered))
  } finally {
    recoveryKey.fill(0)
  }
}
