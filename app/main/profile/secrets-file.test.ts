/*
 * Tests the secret store and the passphrase sealer on a real secrets.bin: which mode a file
 * implies, what survives reopening, how damage is reported and whether a killed writer can spoil
 * the file. One sealer, derived at the top with cheap settings, and one text sealed by it serve
 * several tests; the damage cases alter copies of that text.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { fromUtf8, utf8 } from '#core-model/bytes'
import { temporaryFolder } from '../../../test/system/folder.ts'
import { KILLS, killWhileWriting } from '../../../test/system/kill.ts'
import { CHEAP_KDF, crypto } from '../../../test/profile/profile.ts'
import { fakeSafeStorage } from '../../../test/main/safe-storage.ts'
import { PassphraseSealer } from './passphrase-sealer.ts'
import { detectSecretMode, FileSecretStore, openSafeStorageSecrets, readSecretsFile } from './secrets-file.ts'

/**
 * The é is a single code point here; a test below opens the same file with e and a combining
 * accent.
 */
const sealer = await PassphraseSealer.derive(crypto, 'caf\u00e9 au lait', CHEAP_KDF)
/**
 * AQID is base64 for the bytes 1, 2, 3.
 */
const sealed = fromUtf8(sealer.seal('{"key":"AQID"}'))

// Without a file (null) availability decides, otherwise the content alone. An empty file, or one
// with a carriage return after the first word, does not count as a passphrase file.
test.each([
  [null, true, 'safe-storage'],
  [null, false, 'passphrase'],
  [sealed, true, 'passphrase'],
  ['', false, 'safe-storage'],
  ['VELMARCHPW1\r\n{}', false, 'safe-storage'],
])('an existing file keeps its mode, and a new one uses the best available (%#)', (text, isAvailable, mode) => {
  expect(detectSecretMode(text === null ? null : utf8(text), isAvailable)).toBe(mode)
})

test('the secret storage of one system cannot decrypt the data of another', async () => {
  const [path, safe] = [join(temporaryFolder(), 'secrets.bin'), fakeSafeStorage()]
  const secrets = await openSafeStorageSecrets(path, null, safe)
  expect(await readSecretsFile(path)).toBeNull()
  // The map changes at the call and only the writes are queued, so the deletion wins although
  // nothing was awaited before it.
  await Promise.all([secrets.set('key', Buffer.of(1, 2)), secrets.set('gone', Buffer.of(3)), secrets.delete('gone')])
  ;(await secrets.get('key'))?.fill(0)
  // The bytes zeroed above were a copy, so the store still writes 1 and 2.
  await secrets.persist()

  const reopened = await openSafeStorageSecrets(path, await readSecretsFile(path), safe)
  expect([await reopened.get('key'), await reopened.get('gone')]).toEqual([Uint8Array.of(1, 2), null])
  await expect(openSafeStorageSecrets(path, await readSecretsFile(path), fakeSafeStorage())).rejects.toMatchObject({
    code: 'SECRET_STORE_UNAVAILABLE',
  })
  // Decryption succeeds here; it is the array inside that is refused.
  await expect(openSafeStorageSecrets(path, await safe.encrypt('[]'), safe)).rejects.toThrow('is not a secret map')
})

test('a passphrase works with any Unicode normalization, and each write has a new nonce', async () => {
  expect(sealed).toMatch(
    /^VELMARCHPW1\n\{"v":1,"alg":"argon2id13","salt":"[\w-]{22}","opslimit":1,"memlimit":8192,"nonce":"[\w-]{32}","ct":"[\w-]+"\}$/,
  )
  const opened = await PassphraseSealer.open(crypto, utf8(sealed), 'cafe\u0301 au lait')
  expect(opened.text).toBe('{"key":"AQID"}')
  const [[head, nonce], [nextHead, nextNonce]] = [
    sealed.split('nonce'),
    fromUtf8(opened.sealer.seal('{}')).split('nonce'),
  ]
  // The part before the nonce holds the salt and the cost settings, which a reopened sealer must
  // keep.
  expect(nextHead).toBe(head)
  // Three characters of punctuation and the 32 of the nonce make 35.
  expect(nextNonce?.slice(0, 35)).not.toBe(nonce?.slice(0, 35))
})

// The first case keeps the ciphertext well-formed but wrong, which looks the same as a wrong
// passphrase. The third leaves three bytes, too few for any ciphertext, so it is reported as
// damage.
test.each([
  ['"ct":"', '"ct":"AAAA', 'Wrong passphrase'],
  ['"ct":"', '"ct":"?', 'secrets.bin is damaged'],
  [/"ct":"[^"]+/, '"ct":"AAAA', 'secrets.bin is damaged'],
  ['"ct":', '"cu":', 'secrets.bin is damaged'],
  ['"nonce":"', '"nonce":"?', 'secrets.bin is damaged'],
  ['"nonce":"', '"nonce":"AAAA', 'secrets.bin is damaged'],
  ['"v":1', '"v":2', 'Unsupported secrets.bin format'],
  ['"}', '', 'secrets.bin header is unreadable'],
  ['"salt":"', '"salt":"?', 'secrets.bin header is unreadable'],
  ['"opslimit":1', '"opslimit":0', 'secrets.bin header is unreadable'],
])('a file with %s changed to %s is refused: %s', async (good, bad, message) => {
  await expect(PassphraseSealer.open(crypto, utf8(sealed.replace(good, bad)), 'caf\u00e9 au lait')).rejects.toThrow(
    message,
  )
})

/**
 * Runs in a process of its own until it is killed. It reports "writing" only after one complete
 * write, and alternates between 1 MiB and one byte so that old and new content differ greatly in
 * length.
 */
const WRITER = `
  import { readFileSync } from 'node:fs'
  import { createSodiumProvider } from '#crypto/sodium'
  import { PassphraseSealer } from './passphrase-sealer.ts'
  import { FileSecretStore } from './secrets-file.ts'

  const [, path, passphrase] = process.argv
  const { sealer, text } = await PassphraseSealer.open(await createSodiumProvider(), readFileSync(path), passphrase)
  const secrets = new FileSecretStore(path, sealer.seal, text)
  for (let round = 0; ; round++) {
    // Large enough to take several writes.
    await secrets.set('filler', new Uint8Array(round % 2 === 0 ? 1 << 20 : 1))
    if (round === 0) console.log('writing')
  }
`

test('killing the writer at any time leaves a file that can be opened', { timeout: KILLS * 15_000 }, async () => {
  const path = join(temporaryFolder(), 'secrets.bin')
  await new FileSecretStore(path, sealer.seal).set('key', Uint8Array.of(1, 2, 3))
  for (let kill = 0; kill < KILLS; kill++) {
    await killWhileWriting(WRITER, import.meta.dirname, [path, 'caf\u00e9 au lait'], 40)
    const { text } = await PassphraseSealer.open(crypto, readFileSync(path), 'caf\u00e9 au lait')
    // The writer never sets this entry itself, so it must have survived each rewrite since the
    // first one.
    expect(JSON.parse(text).key).toBe('AQID')
  }
})
