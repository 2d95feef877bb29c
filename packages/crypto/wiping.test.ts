/*
 * Tests that backup and recovery overwrite secret keys in memory. `watched` wraps a real provider
 * and keeps references to the secret arrays passing through it. After an operation, `left` returns
 * those that still hold a nonzero byte, which must be just the keys that the caller owns or
 * receives.
 */
import { expect, test } from 'vitest'
import { utf8 } from '#core-model/bytes'
import { createBackup, openBackup } from './backup.ts'
import { newKdfParams } from './kdf.ts'
import { createUserKeys, createVaultKey, wrapUserKeys, wrapVaultKey } from './keys.ts'
import type { CryptoProvider } from './provider.ts'
import { makeRecoveryKit, recoverAccount } from './recovery.ts'
import { createSodiumProvider } from './sodium.ts'

const sodium = await createSodiumProvider()
/**
 * Small Argon2 costs keep the tests fast.
 */
const CHEAP = { opslimit: 1, memlimit: 8192 }

/** A crypto provider that records every secret that it derives, decrypts, encrypts or gets as a key. */
function watched() {
  const secrets: Uint8Array[] = []
  const note = (secret: Uint8Array) => {
    secrets.push(secret)
    return secret
  }
  const provider: CryptoProvider = {
    ...sodium,
    argon2id: async (...input) => note(await sodium.argon2id(...input)),
    // When `into` is given, only the key is recorded and not the message.
    aeadEncrypt: (message, data, nonce, key, into) =>
      sodium.aeadEncrypt(into ? message : note(message), data, nonce, note(key), into),
    aeadDecrypt: (sealed, data, nonce, key) => note(sodium.aeadDecrypt(sealed, data, nonce, note(key))),
  }
  // Evaluated on each call. Since the arrays are shared with the code under test, one that has
  // been filled with zeros drops out.
  return { provider, left: () => new Set(secrets.filter((secret) => secret.some(Boolean))) }
}

test('the key of a backup is wiped, even after a wrong password', async () => {
  const { provider, left } = watched()
  const file = await createBackup(provider, 'password', [utf8('{}')], CHEAP)
  await expect(openBackup(provider, 'wrong', file, CHEAP)).rejects.toMatchObject({ code: 'CRYPTO_DECRYPT_FAILED' })
  expect(left()).toEqual(new Set())
})

test('a recovery wipes all keys except those that it returns, and all of them if it fails', async () => {
  const kek = sodium.randomBytes(32)
  const { recoveryKey, wrappedKek } = makeRecoveryKit(sodium, 'user', kek)
  // The vault key is always wrapped as version 1, so passing 2 as `keyVersion` makes its
  // decryption fail.
  const recover = (provider: CryptoProvider, keyVersion: number) =>
    recoverAccount(provider, {
      userId: 'user',
      recoveryKey,
      wrappedKek,
      newPassword: 'new',
      currentParams: newKdfParams(sodium, CHEAP),
      floor: CHEAP,
      wrappedUserKeys: wrapUserKeys(sodium, kek, 'user', createUserKeys(sodium)),
      wrappedVaultKeys: [
        { vaultId: 'vault', keyVersion, wrapped: wrapVaultKey(sodium, kek, 'vault', 1, createVaultKey(sodium)) },
      ],
    })

  const good = watched()
  const account = await recover(good.provider, 1)
  // The recovery key belongs to the caller and the new account needs its `kek`, so these two
  // remain.
  expect(good.left()).toEqual(new Set([recoveryKey, account.kek]))

  const bad = watched()
  await expect(recover(bad.provider, 2)).rejects.toMatchObject({ code: 'CRYPTO_DECRYPT_FAILED' })
  // A failed recovery returns nothing, so even the decrypted `kek` must be gone.
  expect(bad.left()).toEqual(new Set([recoveryKey]))
})
