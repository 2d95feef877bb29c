/*
 * Checks the sodium provider against outside references where there are any: a published vector
 * for the cipher, and Node's own crypto for Argon2id and signatures. The other tests cover round
 * trips, and require damaged or cut input to give the documented error or `false` instead of an
 * error from the library.
 */
import { argon2Sync, createPublicKey, verify } from 'node:crypto'
import { expect, test } from 'vitest'
import { createSodiumProvider } from './sodium.ts'

const sodium = await createSodiumProvider()
/**
 * Copied out of the `Buffer`, whose `slice` would share memory. The bit flips below would then
 * change the original vector.
 */
const hex = (text: string) => new Uint8Array(Buffer.from(text, 'hex'))
const text = (value: string) => new TextEncoder().encode(value)

test('XChaCha20-Poly1305 matches the published test vector, and refuses data with any changed bit', () => {
  const message = text(
    "Ladies and Gentlemen of the class of '99: If I could offer you only one tip for the future, sunscreen would be it.",
  )
  const parts = {
    ciphertext: hex(
      'bd6d179d3e83d43b9576579493c0e939572a1700252bfaccbed2902c21396cbb731c7f1b0b4aa6440bf3a82f4eda7e39' +
        'ae64c6708c54c216cb96b72e1213b4522f8c9ba40db5d945b11b69b982c1bb9e3f3fac2bc369488f76b2383565d3fff9' +
        '21f9664c97637da9768812f615c68b13b52ec0875924c1c7987947deafd8780acf49',
    ),
    associatedData: hex('50515253c0c1c2c3c4c5c6c7'),
    nonce: hex('404142434445464748494a4b4c4d4e4f5051525354555657'),
    key: hex('808182838485868788898a8b8c8d8e8f909192939495969798999a9b9c9d9e9f'),
  }
  const open = ({ ciphertext, associatedData, nonce, key }: typeof parts) =>
    sodium.aeadDecrypt(ciphertext, associatedData, nonce, key)

  expect(sodium.aeadEncrypt(message, parts.associatedData, parts.nonce, parts.key)).toEqual(parts.ciphertext)
  expect(open(parts)).toEqual(message)
  // Takes ciphertext, associated data, nonce and key in turn, with the other three left correct.
  // Each is tried with one bit flipped in its fourth byte and then cut to 7 bytes. Cut ciphertext
  // is shorter than the 16-byte tag, yet must give the same error as a failed check.
  for (const [name, value] of Object.entries(parts)) {
    const changed = value.slice()
    changed[3]! ^= 1
    for (const wrong of [changed, value.slice(0, 7)])
      expect(() => open({ ...parts, [name]: wrong }), name).toThrow(
        expect.objectContaining({ code: 'CRYPTO_DECRYPT_FAILED', message: 'AEAD decryption failed' }),
      )
  }
})

test('Argon2id agrees with OpenSSL', async () => {
  const salt = sodium.randomBytes(16)
  // Node counts memory in KiB and the provider in bytes, so 8192 here equals `8192 * 1024` below.
  // Parallelism is 1 because libsodium uses a single lane. The `ä` shows that both sides encode
  // the password as UTF-8.
  const peer = { message: 'pässword', nonce: salt, parallelism: 1, tagLength: 32, memory: 8192, passes: 2 }
  const key = await sodium.argon2id('pässword', salt, 2, 8192 * 1024)
  expect(Buffer.from(key)).toEqual(argon2Sync('argon2id', peer))
})

test('Argon2id does not block the event loop', async () => {
  const key = sodium.argon2id('password', sodium.randomBytes(16), 1, 8192)
  // If the key were computed on the event loop, it would already be there at this point.
  const turn = Promise.resolve().then(() => new Promise((resolve) => process.nextTick(resolve, 'pending')))
  // `turn` settles in a `nextTick` after the pending promise callbacks have run, so a key computed
  // synchronously would win the race.
  expect(await Promise.race([key, turn])).toBe('pending')
  expect(await key).toHaveLength(32)
})

test('a signature can be verified by other programs, and only if complete', () => {
  const { publicKey, secretKey } = sodium.signKeypair()
  const signature = sodium.signDetached(text('message'), secretKey)
  const x = Buffer.from(publicKey).toString('base64url')
  // Node takes a raw Ed25519 public key as the `x` of a JWK. The `null` passed to `verify` is
  // there because Ed25519 has its hash built in.
  const peer = createPublicKey({ key: { kty: 'OKP', crv: 'Ed25519', x }, format: 'jwk' })
  expect(verify(null, text('message'), peer, signature)).toBe(true)

  expect(sodium.signVerifyDetached(signature, text('message'), publicKey)).toBe(true)
  expect(sodium.signVerifyDetached(signature, text('massage'), publicKey)).toBe(false)
  // A signature has 64 bytes. One byte fewer, one byte more and a public key that is too short
  // must all return `false`, not throw.
  expect(sodium.signVerifyDetached(signature.slice(0, 63), text('message'), publicKey)).toBe(false)
  expect(sodium.signVerifyDetached(new Uint8Array([...signature, 0]), text('message'), publicKey)).toBe(false)
  expect(sodium.signVerifyDetached(signature, text('message'), publicKey.slice(1))).toBe(false)
})

test('a sealed box can be opened only by its recipient', () => {
  const [recipient, other] = [sodium.boxKeypair(), sodium.boxKeypair()]
  const sealed = sodium.boxSeal(text('key'), recipient.publicKey)
  // A sealed box adds 48 bytes: a 32-byte one-time public key and a 16-byte tag.
  expect(sealed).toHaveLength(3 + 48)
  expect(sodium.boxSealOpen(sealed, recipient.publicKey, recipient.secretKey)).toEqual(text('key'))
  const failure = expect.objectContaining({ code: 'CRYPTO_DECRYPT_FAILED', message: 'Sealed box open failed' })
  expect(() => sodium.boxSealOpen(sealed, other.publicKey, other.secretKey)).toThrow(failure)
  // 47 bytes cannot even hold that overhead, so the message length would be negative. The error
  // must still be the usual one.
  expect(() => sodium.boxSealOpen(sealed.slice(0, 47), recipient.publicKey, recipient.secretKey)).toThrow(failure)
})

test('a password hash contains its own parameters', () => {
  const hash = sodium.pwhashStr('secret', 1, 8192)
  // The limit of 8192 bytes appears as `m=8`, because the hash string counts in KiB. `t` is the
  // number of passes.
  expect(hash).toMatch(/^\$argon2id\$v=19\$m=8,t=1,p=1\$/)
  expect(sodium.pwhashStrVerify(hash, 'secret')).toBe(true)
  expect(sodium.pwhashStrVerify(hash, 'Secret')).toBe(false)
  // 128 characters fill the library's whole buffer and leave no room for the final zero byte.
  expect(sodium.pwhashStrVerify('x'.repeat(128), 'secret')).toBe(false)
})

test('no nonce is returned twice, even across batches', () => {
  // Nonces are drawn 256 at a time, so 1000 of them cross at least three batch boundaries.
  const nonces = Array.from({ length: 1000 }, () => Buffer.from(sodium.randomBytes(24)).toString('hex'))
  expect(new Set(nonces).size).toBe(1000)
  // 24 bytes are 48 hex digits. A short nonce cut from the end of a batch would show up here.
  expect(nonces.filter(({ length }) => length !== 48)).toEqual([])
})
