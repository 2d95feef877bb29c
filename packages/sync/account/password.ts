/*
 * Replaces what guards a signed-in account: either a new password around the same keys, or new
 * keys with a new personal vault. Both paths derive an auth key that proves the password and a
 * `kek` that wraps the keys. Requests carry the auth key and wrapped keys, and the saved record
 * and the keys held in memory must end up matching what the server accepted. Both therefore run
 * the request and the local updates inside one `withoutSync` step, and both allow for an answer
 * that never arrives. The same kind of proof also backs passkey registration.
 */
import { errorWithText } from '#core-model/error-text'
import { assertNewPassword } from '#core-model/account/account-password'
import { fromB64U, toB64U } from '#core-model/bytes'
import { newId } from '#core-model/ids'
import type { Vault } from '#core-model/records/entities'
import { FIRST_VAULT_NAME } from '#core-model/records/personal-vault'
import type { PasskeyReauth } from '#contract/api/sign-in'
import type { WrappedPersonalVaultKey } from '#contract/api/account'
import type { VaultWire } from '#contract/api/vaults'
import { type AccountKeys, maxKdfCost, newKdfParams } from '#crypto/kdf'
import {
  createSsoFlowBinding,
  createUserKeys,
  createVaultKey,
  rewrapForNewPassword,
  type WrappedVaultKey,
  wrapUserKeys,
} from '#crypto/keys'
import { signEarlierKeys } from '#crypto/member-keys'
import type { Reauth } from '#services/account/account'
import { httpStatus, toVelmarchError } from '../client/errors.ts'
import { removeVault } from '../items/detach.ts'
import { sealOwnVaultKey } from '../team-flows/sealing.ts'
import { readAgain } from '../team-flows/vaults.ts'
import { fingerprintOf } from '../team-trust/member-keys.ts'
import type { Me } from '../team-trust/state.ts'
import type { AccountContext } from './context.ts'
import { askOwnKdf, wipeAccountKeys, withAccountKeys } from './kdf.ts'
import { decodeUserKeys, encodeUserKeys } from './record.ts'
import { FIRST_KEY_VERSION, newPersonalVault, unlock, withTypedPassword } from './sign-in.ts'

/** The account's keys stay the same; only the key that encrypts them changes. */
export async function changePassword(context: AccountContext, current: string, next: string): Promise<void> {
  // Stays outside the `try`, so a refused new password is reported directly and never tried as an
  // unlock.
  assertNewPassword(next)
  try {
    await sendNewPassword(context, current, next)
  } catch (error) {
    // The server may have changed it, and the answer to this attempt or an earlier one was lost.
    await unlock(context, next).catch(() => {
      // If the new password does not unlock the account either, the caller gets the first error,
      // such as a wrong current password, and not the one from this check. If it does unlock, the
      // change counts as done and the function returns normally.
      throw error
    })
  }
}

async function sendNewPassword(context: AccountContext, current: string, next: string): Promise<void> {
  const { crypto, kdfCost, kdfFloor } = context
  const api = await context.api()
  // Opens the stored user keys with `current` first, so a wrong password ends here, before the
  // change is requested.
  await withTypedPassword(context, current, async (keys, currentParams) => {
    const account = await context.account()
    // Everything under the old `kek` is wrapped again in one go: the user keys and each version of
    // the personal vault keys. A version left out would stay locked under a key that the new
    // password cannot derive.
    const changed = await rewrapForNewPassword(crypto, {
      userId: account.userId,
      oldKek: keys.kek,
      newPassword: next,
      currentParams,
      minCost: kdfCost,
      floor: kdfFloor,
      wrappedUserKeys: fromB64U(account.wrappedUserKeys),
      wrappedVaultKeys: personalVaultKeys(await api['vaults.list']()),
    })
    try {
      // Encoded once, because the server and the local record must hold the same value for a later
      // offline check.
      const wrappedUserKeys = toB64U(changed.wrappedUserKeys)
      await context.withoutSync(async () => {
        const { token } = await api['account.password']({
          body: {
            authKey: toB64U(keys.authKey),
            newAuthKey: toB64U(changed.authKey),
            newKdf: changed.params,
            newWrappedUserKeys: wrappedUserKeys,
            personalVaultKeys: changed.wrappedVaultKeys.map(wireKey),
          },
        })
        // Token, parameters and wrapped keys are saved in one update. New parameters beside old
        // wrapped keys would make `unlock` reject the right password.
        await context.update({ token, kdf: changed.params, wrappedUserKeys, needsPassword: false })
        context.holdKeys(changed)
      })
    } finally {
      // Runs after a failed request too.
      wipeAccountKeys(changed)
    }
  })
}

/**
 * Gives the account new keys and an empty personal vault, with the same password. If no password is given, the keys in
 * memory prove it.
 */
export async function resetAccount(context: AccountContext, password?: string): Promise<void> {
  const { crypto, session, kdfCost } = context
  const account = await context.account()
  // Without a password nothing new can be derived, so the parameters stay and the same auth key
  // serves as both the old proof and the new one.
  if (password === undefined) {
    const { kek, authKey } = session
    if (!kek || !authKey) throw errorWithText('LOCKED_account')
    return replaceKeys(context, toB64U(authKey), account.kdf, { kek, authKey })
  }
  const current = await askOwnKdf(context)
  const currentAuthKey = await withAccountKeys(context, password, current, async ({ authKey }) => toB64U(authKey))
  // The password is derived twice: with the current parameters to prove it, then with these new
  // ones for the keys that wrap the new account keys. The cost takes the account's current one
  // into account as well as the configured one.
  const kdf = newKdfParams(crypto, maxKdfCost(current, kdfCost))
  return withAccountKeys(context, password, kdf, (keys) => replaceKeys(context, currentAuthKey, kdf, keys))
}

/**
 * The two omitted fields are known at reset time: the id is new, and the logging choice comes from
 * the vault being replaced.
 */
const NEW_VAULT: Omit<Vault, 'id' | 'loggingEnabled'> = {
  kind: 'personal',
  name: FIRST_VAULT_NAME,
  teamId: null,
  permission: 'owner',
  keyVersion: FIRST_KEY_VERSION,
  rotationRequired: false,
}

/**
 * Prepares the new keys first, then asks the server, then replaces the local vaults, and updates
 * the record last. `currentAuthKey` proves the password as the server knows it now, while `keys`
 * belong to `kdf` and wrap the new keys.
 */
async function replaceKeys(
  context: AccountContext,
  currentAuthKey: string,
  kdf: ReturnType<typeof newKdfParams>,
  keys: AccountKeys,
): Promise<void> {
  const { crypto, store, session } = context
  const account = await context.account()
  const api = await context.api()
  // Taken while the record still holds the old keys. The new signing key signs it below, which
  // ties the new keys to the earlier ones.
  const earlier = fingerprintOf(decodeUserKeys(account.userKeys))
  const userKeys = createUserKeys(crypto)
  const vaultKey = createVaultKey(crypto)
  const personalVaultId = newId()
  const wrappedUserKeys = toB64U(wrapUserKeys(crypto, keys.kek, account.userId, userKeys))
  // Reads the logging choice from the present personal vault, so it must run before that vault is
  // removed.
  const personalVault = await newPersonalVault(context, keys.kek, personalVaultId, vaultKey)
  const { loggingEnabled } = personalVault
  await context.withoutSync(async () => {
    // If the response gets lost or the process ends here, entering the password fetches the new keys.
    await context.update({ needsPassword: true })
    await api['account.reset']({
      body: {
        confirm: 'DELETE',
        currentAuthKey,
        userId: account.userId,
        kdf,
        wrappedUserKeys,
        authKey: toB64U(keys.authKey),
        boxPk: toB64U(userKeys.boxPk),
        signPk: toB64U(userKeys.signPk),
        personalVault,
        teamVaultKeys: await sealTeamVaultKeys(context, { userId: account.userId, keys: userKeys }),
        earlierKeysSignature: toB64U(signEarlierKeys(crypto, account.userId, earlier, userKeys.signSk)),
      },
    }).catch(async (error: unknown) => {
      // A status means that the server answered with an error, so the flag returns to its earlier
      // value. Without one the reset may have happened, and the flag stays set.
      const isRefused = httpStatus(toVelmarchError(error)) !== undefined
      if (isRefused) await context.update({ needsPassword: account.needsPassword })
      throw error
    })
    const old = (await store.listVaults()).filter(({ kind }) => kind === 'personal')
    // In one transaction: a profile without a personal vault could not even save its settings.
    await store.transaction(async (inner) => {
      for (const { id } of old) await removeVault(inner, id)
      await inner.upsertVault({ ...NEW_VAULT, id: personalVaultId, loggingEnabled })
      await inner.putVaultKey(personalVaultId, FIRST_KEY_VERSION, vaultKey)
      // Maps each removed vault to the new one: with old ids a and b and new id n, the map is a to
      // n and b to n.
      inner.noteMoves(new Map(old.map(({ id }) => [id, personalVaultId])))
    })
    // Keys in memory are not part of the transaction, so they are dropped after it has succeeded.
    for (const { id } of old) session.forgetVault(id)
    // Clears the flag last. If the process ends before this, `unlock` still signs in and fetches
    // the new keys.
    await context.update({ kdf, wrappedUserKeys, userKeys: encodeUserKeys(userKeys), needsPassword: false })
    context.holdKeys(keys)
  })
  // Signs the lists of the person's own teams with the new key.
  await readAgain(await context.requireEngine())
}

/**
 * The account keeps its access to the vaults of teams, whose keys must therefore be sealed for its new keys. Only this
 * device has them.
 */
async function sealTeamVaultKeys({ store, session, crypto }: AccountContext, me: Me) {
  const sealed = []
  for (const { id: vaultId, kind } of await store.listVaults()) {
    if (kind !== 'team') continue
    // Earlier key versions are sealed too: a team vault with versions 1 and 2 gives two entries.
    for (const [keyVersion, vaultKey] of await session.ring(vaultId))
      sealed.push({ vaultId, ...(await sealOwnVaultKey(crypto, me, { vaultId, keyVersion, vaultKey })) })
  }
  return sealed
}

/** Proves the person's identity again, for actions that a stolen session must not allow. */
export async function reauthBody(
  context: AccountContext,
  { password, totp, recoveryCode }: Reauth,
): Promise<PasskeyReauth> {
  // Does not test the password against the stored keys, unlike `withTypedPassword`; a wrong one
  // just yields a different auth key for the server to judge. Empty or absent codes are left out
  // of the body.
  return withAccountKeys(context, password, await askOwnKdf(context), async ({ authKey }) => ({
    authKey: toB64U(authKey),
    ...(totp && { totp }),
    ...(recoveryCode && { recoveryCode }),
  }))
}

export async function startPasskeyRegistration(context: AccountContext, redirectUri: string, reauth: Reauth) {
  const proof = await reauthBody(context, reauth)
  const { flowSecret, clientBindingHash } = createSsoFlowBinding(context.crypto)
  const api = await context.api()
  const started = await api['account.passkeys.register.start']({ body: { redirectUri, clientBindingHash, ...proof } })
  // The request carried `clientBindingHash`; the secret goes to the caller alone, who needs it to
  // finish the flow.
  return { ...started, flowSecret }
}

/** Every version of every personal vault's key. */
function personalVaultKeys(vaults: readonly VaultWire[]): WrappedVaultKey[] {
  return vaults
    .filter(({ kind }) => kind === 'personal')
    .flatMap(({ id, keys }) =>
      keys.map(({ keyVersion, wrapped }) => ({ vaultId: id, keyVersion, wrapped: fromB64U(wrapped) })),
    )
}

/**
 * Copies the fields by name, so nothing else on the key object reaches the request.
 */
export const wireKey = ({ vaultId, keyVersion, wrapped }: WrappedVaultKey): WrappedPersonalVaultKey => ({
  vaultId,
  keyVersion,
  wrapped: toB64U(wrapped),
})
