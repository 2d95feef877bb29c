/*
 * Exercises the session's key cache against a profile's store, then the sealing of vault names.
 * The first test keeps one cache through adding, dropping and forgetting keys, so each expectation
 * depends on the steps before it. The others check that clearing wipes key bytes in place, and
 * that a sealed name is bound to its vault and key version.
 */
import { expect, test } from 'vitest'
import { newId } from '#core-model/ids'
import { createUserKeys } from '#crypto/keys'
import { crypto, openProfile } from '../../../test/profile/profile.ts'
import { SessionKeys } from './session-keys.ts'
import { openVaultName, sealVaultName } from './vault-name.ts'

const key = (fill: number) => new Uint8Array(32).fill(fill)

test('a vault is written with its newest key, or only with the signed one if there is one', async () => {
  const { store } = await openProfile()
  const keys = new SessionKeys(store)
  const vault = newId()
  // With no keys, `Math.max()` yields -Infinity, which no ring holds.
  expect(await keys.latest(vault)).toBeUndefined()

  // The first load runs while a key arrives.
  await Promise.all([keys.putVaultKey(vault, 1, key(1)), keys.ring(vault), keys.putVaultKey(vault, 3, key(3))])
  // Added after version 3, so the highest number has to win, not the last arrival.
  await keys.putVaultKey(vault, 2, key(2))
  expect(await keys.latest(vault)).toEqual({ keyVersion: 3, key: key(3) })
  await keys.dropVaultKey(vault, 3)
  expect((await keys.latest(vault))?.keyVersion).toBe(2)

  const written = async (version: number) => {
    keys.writeVersions.set(vault, version)
    return (await keys.latest(vault))?.keyVersion
  }
  // The ring now holds 1 and 2. Version 3 was dropped and 0 never exists, so neither falls back to
  // 2.
  expect([await written(1), await written(3), await written(0)]).toEqual([1, undefined, undefined])

  // Written directly to the store, so it is only seen after the vault is loaded again.
  await store.putVaultKey(vault, 4, key(4))
  // This also removes the write version 0 set above, which would otherwise still block writing.
  keys.forgetVault(vault)
  expect((await keys.latest(vault))?.keyVersion).toBe(4)
  expect([...(await new SessionKeys(store).ring(vault)).keys()]).toEqual([1, 2, 4])
})

test('signing out wipes the secrets from memory', async () => {
  const { store } = await openProfile()
  const keys = new SessionKeys(store)
  const userKeys = createUserKeys(crypto)
  // These references are taken first because `clear` unsets the fields; the zeros must show up in
  // the same arrays.
  const secrets = [key(1), key(2), userKeys.boxSk, userKeys.signSk]
  Object.assign(keys, { userId: newId(), kek: secrets[0], authKey: secrets[1], userKeys, snapshotTaken: true })
  keys.closedVaults.set('v', 'TEAM_NOT_ACCEPTED')
  keys.clear()
  for (const secret of secrets) expect(secret.every((byte) => byte === 0)).toBe(true)
  expect([keys.userId, keys.kek, keys.authKey, keys.userKeys, keys.closedVaults.size]).toEqual([
    undefined,
    undefined,
    undefined,
    undefined,
    0,
  ])
  expect(keys.snapshotTaken).toBe(true)
})

test('an encrypted vault name opens only for its own vault', () => {
  const [vault, ring] = [newId(), new Map([[2, key(2)]])]
  const sealed = sealVaultName(crypto, key(2), 2, vault, 'Küche')
  expect(openVaultName(crypto, ring, vault, sealed)).toBe('Küche')
  // In turn: other associated data, the right key filed under version 1 instead of 2, and text
  // that cannot be decoded.
  for (const unreadable of [
    openVaultName(crypto, ring, newId(), sealed),
    openVaultName(crypto, new Map([[1, key(2)]]), vault, sealed),
    openVaultName(crypto, ring, vault, 'not base64url!'),
  ])
    expect(unreadable).toBeUndefined()
})
