/*
 * Checks the envelope format and the ways of sealing and opening on top of it, using a real sodium
 * provider and one random key shared by the tests. Most cases seal a value, open it again, then
 * change one input, such as an id, a chunk index or a header byte, and expect a specific error.
 * The error code shows which stage refused: parsing, key lookup or decryption.
 */
import { expect, test } from 'vitest'
import { utf8 } from '#core-model/bytes'
import {
  openBytes,
  decodeJson,
  openContext,
  openItem,
  openLocal,
  sealBytes,
  sealContext,
  sealEnvelope,
  sealItem,
  sealLocal,
} from './envelope.ts'
import { createSodiumProvider } from './sodium.ts'

const sodium = await createSodiumProvider()
const key = sodium.randomBytes(32)
const failure = (code: string, message: string, details?: object) =>
  expect.objectContaining(details ? { code, message, details } : { code, message })
const notOpened = failure('CRYPTO_DECRYPT_FAILED', 'AEAD decryption failed')

test('the layout is fixed: version, key version, nonce, and ciphertext with tag', () => {
  const envelope = sealEnvelope(sodium, key, 0x01020304, utf8('ad'), utf8('text'))
  // The key version 0x01020304 has four different bytes, so a wrong byte order would show up here.
  expect([...envelope.subarray(0, 5)]).toEqual([1, 1, 2, 3, 4])
  // The nonce is bytes 5 to 28 and the ciphertext starts at 29. Decrypting with the provider
  // directly tests the layout without relying on the code that parses it.
  expect(sodium.aeadDecrypt(envelope.subarray(29), utf8('ad'), envelope.subarray(5, 29), key)).toEqual(utf8('text'))
})

test('an envelope in the middle of a larger buffer can be opened', () => {
  const envelope = sealContext(sodium, key, 'context', utf8('text'))
  const larger = new Uint8Array(200)
  // The view starts at offset 77 of its buffer, so a reader that ignored byteOffset would take the
  // key version from the wrong place.
  larger.set(envelope, 77)
  expect(openContext(sodium, key, 'context', larger.subarray(77, 77 + envelope.length))).toEqual(utf8('text'))
})

test('an invalid envelope is refused before its key is looked up', () => {
  const open = (bytes: Uint8Array) => () => openContext(sodium, key, 'context', bytes)
  expect(open(new Uint8Array())).toThrow(failure('CRYPTO_BAD_VERSION', 'Unsupported envelope version none'))
  expect(open(Uint8Array.of(2))).toThrow(failure('CRYPTO_BAD_VERSION', 'Unsupported envelope version 2'))
  // The shortest valid envelope is 29 header bytes plus a 16-byte tag, 45 in all, so 44 is one too
  // few.
  expect(open(new Uint8Array(44).with(0, 1))).toThrow(failure('CRYPTO_DECRYPT_FAILED', 'Envelope truncated'))
  expect(open(sealContext(sodium, key, 'context', new Uint8Array()))()).toHaveLength(0)
  expect(() => decodeJson(utf8('{'))).toThrow(failure('CRYPTO_DECRYPT_FAILED', 'Envelope plaintext is not valid JSON'))
})

test('an item can be opened only with its own id and type, and with the key version that sealed it', () => {
  const meta = { id: 'item', type: 'host', vaultId: 'vault' }
  const envelope = sealItem(sodium, key, 3, meta, { label: 'web' })
  const keys = new Map([
    [3, key],
    [4, key],
  ])
  expect(openItem(sodium, keys, meta, envelope)).toEqual({ label: 'web' })
  for (const other of [{ id: 'other' }, { type: 'group' }, { vaultId: 'other' }])
    expect(() => openItem(sodium, keys, { ...meta, ...other }, envelope)).toThrow(notOpened)
  // Byte 4 is the low byte of the key version, so 3 becomes 4. The ring has the same key under 4,
  // so the lookup succeeds and only the version in the associated data makes decryption fail.
  expect(() => openItem(sodium, keys, meta, envelope.with(4, 4))).toThrow(notOpened)
  expect(() => openItem(sodium, new Map(), meta, envelope)).toThrow(
    failure('CRYPTO_UNKNOWN_KEY_VERSION', 'No key for keyVersion 3', { keyVersion: 3 }),
  )
})

test('log chunks and local rows can be opened only at their own position', () => {
  const chunk = { logId: 'log', vaultId: 'vault', index: 1 }
  const sealed = sealBytes(sodium, key, 1, chunk, utf8('output'))
  expect(openBytes(sodium, new Map([[1, key]]), chunk, sealed)).toEqual(utf8('output'))
  expect(() => openBytes(sodium, new Map([[1, key]]), { ...chunk, index: 2 }, sealed)).toThrow(notOpened)

  const row = sealLocal(sodium, key, { rowId: 'a', type: 'meta' }, utf8('value'))
  expect(openLocal(sodium, key, { rowId: 'a', type: 'meta' }, row)).toEqual(utf8('value'))
  expect(() => openLocal(sodium, key, { rowId: 'b', type: 'meta' }, row)).toThrow(notOpened)
  expect(() => openLocal(sodium, key, { rowId: 'a', type: 'vault' }, row)).toThrow(notOpened)
  // Local rows use key version 0 only, so a changed version fails at the lookup, before
  // decryption.
  expect(() => openLocal(sodium, key, { rowId: 'a', type: 'meta' }, row.with(4, 1))).toThrow(
    failure('CRYPTO_UNKNOWN_KEY_VERSION', 'No key for keyVersion 1'),
  )
})

test('a key version is an unsigned 32-bit number', () => {
  const seal = (keyVersion: number) => () => sealEnvelope(sodium, key, keyVersion, utf8(''), utf8(''))
  expect(seal(4294967295)().subarray(1, 5)).toEqual(Uint8Array.of(255, 255, 255, 255))
  for (const wrong of [4294967296, -1, 1.5]) expect(seal(wrong)).toThrow(`keyVersion must be a uint32, got ${wrong}`)
})
