/*
 * Tests password-based key derivation together with the wrapping of user keys and vault keys, up
 * to a complete password change. Most tests use a very low hashing cost to stay fast, and so must
 * pass that cost as the floor too, because the default floor would refuse it. Wrapped keys are
 * opened again with right and wrong inputs, and the expected errors tell a failed decryption from
 * contents that decrypt but are unusable.
 */
import { expect, test } from 'vitest'
import { toHex, utf8 } from '#core-model/bytes'
import { sealContext } from './envelope.ts'
import {
  assertNoKdfDowngrade,
  assertParams,
  deriveAccountKeys,
  type KdfCost,
  kdfFloorFor,
  type KdfParams,
  newKdfParams,
} from './kdf.ts'
import {
  createSsoFlowBinding,
  createUserKeys,
  createVaultKey,
  rewrapForNewPassword,
  ssoClientBindingHash,
  unwrapUserKeys,
  unwrapVaultKey,
  wrapUserKeys,
  wrapVaultKey,
} from './keys.ts'
import { CONTEXTS } from './labels.ts'
import { createSodiumProvider } from './sodium.ts'

const sodium = await createSodiumProvider()
/**
 * One pass and 8192 bytes are the lowest values that assertParams accepts.
 */
const CHEAP: KdfCost = { opslimit: 1, memlimit: 8192 }
const cost = (opslimit: number, memlimit: number): KdfCost => ({ opslimit, memlimit })
const notOpened = expect.objectContaining({ code: 'CRYPTO_DECRYPT_FAILED', message: 'AEAD decryption failed' })

test('the keys for a password match those of independent programs, in any Unicode normalization', async () => {
  const params: KdfParams = { alg: 'argon2id13', salt: 'AAECAwQFBgcICQoLDA0ODw', opslimit: 1, memlimit: 8192 * 1024 }
  // The first spelling has one code point for the accented letter, the second a plain "a" with a
  // combining mark. NFC turns both into the same string before hashing, so one pair of expected
  // keys serves both.
  for (const password of ['p\u00e4ssword', 'pa\u0308ssword']) {
    const { authKey, kek } = await deriveAccountKeys(sodium, password, params, CHEAP)
    expect(toHex(authKey)).toBe('c0a974b229483b1f4627d8da4f8a4ae6f005d33cea0af1f84b3796c3c245b6ae')
    expect(toHex(kek)).toBe('cd3b3fe398249151b18b6720a8499673b7ef14ae1789192e38cfa70848bfa0fb')
  }
})

// The second row is one byte below 64 MiB. The third is above the floor and has more memory than
// before, but its 2 passes are fewer than the earlier 3: more of one does not make up for less of
// the other.
test.each([
  ['below the floor in passes', cost(1, 268435456), undefined],
  ['below the floor in memory', cost(3, 67108863), undefined],
  ['below what the account used', cost(2, 1073741824), cost(3, 268435456)],
])('parameters %s are refused', (_, announced, known) => {
  expect(() => assertNoKdfDowngrade(cost(2, 67108864))).not.toThrow()
  expect(() => assertNoKdfDowngrade(announced, undefined, known)).toThrow(
    expect.objectContaining({ code: 'KDF_DOWNGRADE', details: announced }),
  )
})

test('the minimum cost is lowered only for callers that use a lower one themselves', () => {
  // The last case has too few passes but plenty of memory. Only the passes are lowered, to 1,
  // while the memory stays at the normal floor of 67108864.
  expect([undefined, cost(3, 268435456), cost(1, 8192), cost(1, 1073741824)].map(kdfFloorFor)).toEqual([
    cost(2, 67108864),
    cost(2, 67108864),
    cost(1, 8192),
    cost(1, 67108864),
  ])
})

test('invalid parameters are named in the error', () => {
  const good = newKdfParams(sodium, CHEAP)
  const refused = (change: object) => () => assertParams({ ...good, ...change }, CHEAP)
  expect(refused({})()).toHaveLength(16)
  expect(refused({ alg: 'scrypt' })).toThrow('Unsupported KDF alg: scrypt')
  expect(refused({ opslimit: 2.5 })).toThrow('KDF opslimit must be a positive integer')
  expect(refused({ memlimit: 8191 })).toThrow('KDF memlimit must be an integer >= 8192')
  // Four Base64url characters decode to 3 bytes, not 16.
  expect(refused({ salt: 'AAAA' })).toThrow('KDF salt must be 16 bytes')
})

test('user keys can be opened only by their owner with the right password, and only if complete', () => {
  const [kek, wrongKek] = [sodium.randomBytes(32), sodium.randomBytes(32)]
  const keys = createUserKeys(sodium)
  const wrapped = wrapUserKeys(sodium, kek, 'user', keys)
  expect(unwrapUserKeys(sodium, kek, 'user', wrapped)).toEqual(keys)
  expect(() => unwrapUserKeys(sodium, wrongKek, 'user', wrapped)).toThrow(notOpened)
  expect(() => unwrapUserKeys(sodium, kek, 'other', wrapped)).toThrow(notOpened)

  // Wrapping checks only the lengths, so a public key from another pair is sealed without
  // complaint and the mismatch appears on opening.
  const mixed = wrapUserKeys(sodium, kek, 'user', { ...keys, signPk: createUserKeys(sodium).signPk })
  expect(() => unwrapUserKeys(sodium, kek, 'user', mixed)).toThrow('userKeys signing key pair mismatch')
  // Seals any text with the right key and context, so that decryption succeeds and the checks on
  // the contents are reached.
  const record = (json: string) => sealContext(sodium, kek, `${CONTEXTS.userKeys}|user`, utf8(json))
  // "null" is valid JSON but has no properties, so the first field to be read, boxSk, is reported
  // as missing.
  expect(() => unwrapUserKeys(sodium, kek, 'user', record('null'))).toThrow('userKeys.boxSk missing')
  expect(() => unwrapUserKeys(sodium, kek, 'user', record('{"boxSk":"AAAA"}'))).toThrow('userKeys.boxSk bad length')
})

test('a new password re-encrypts every key, without lowering the cost', async () => {
  const currentParams = newKdfParams(sodium, cost(2, 8192))
  const { kek: oldKek } = await deriveAccountKeys(sodium, 'old', currentParams, CHEAP)
  const userKeys = createUserKeys(sodium)
  const vaultKey = createVaultKey(sodium)
  const change = {
    userId: 'user',
    oldKek,
    newPassword: 'new',
    currentParams,
    minCost: cost(1, 16384),
    floor: CHEAP,
    wrappedUserKeys: wrapUserKeys(sodium, oldKek, 'user', userKeys),
    wrappedVaultKeys: [
      { vaultId: 'vault', keyVersion: 2, wrapped: wrapVaultKey(sodium, oldKek, 'vault', 2, vaultKey) },
    ],
  }
  const changed = await rewrapForNewPassword(sodium, change)
  expect(changed.params).toMatchObject(cost(2, 16384))
  expect(changed.params.salt).not.toBe(currentParams.salt)

  const { authKey, kek } = await deriveAccountKeys(sodium, 'new', changed.params, CHEAP)
  expect(changed.authKey).toEqual(authKey)
  expect(unwrapUserKeys(sodium, kek, 'user', changed.wrappedUserKeys)).toEqual(userKeys)
  // The default only satisfies the type checker. If the list were empty, the empty envelope would
  // make the next step throw.
  const [{ wrapped } = { wrapped: new Uint8Array() }] = changed.wrappedVaultKeys
  expect(unwrapVaultKey(sodium, kek, 'vault', 2, wrapped)).toEqual(vaultKey)
  // The version is part of the context, so the right key with version 3 in place of 2 fails to
  // decrypt.
  expect(() => unwrapVaultKey(sodium, kek, 'vault', 3, wrapped)).toThrow(notOpened)

  // With a wrong old key the whole change is rejected, and no partial result is returned.
  await expect(rewrapForNewPassword(sodium, { ...change, oldKek: kek })).rejects.toThrow(notOpened)
})

test('a sign-in in the browser is tied to the hash of its secret', () => {
  const { flowSecret, clientBindingHash } = createSsoFlowBinding(sodium)
  // 32 bytes take 43 characters in unpadded Base64url, and both the secret and the SHA-256 hash
  // have 32 bytes.
  expect([flowSecret.length, clientBindingHash.length]).toEqual([43, 43])
  expect(ssoClientBindingHash('abc')).toBe('ungWv48Bz-pBQUDeXa4iI7ADYaOWF3qctBD_YfIAFa0')
})
