/*
 * Creates one backup when the module loads, then opens it with right and wrong passwords and
 * costs. The refusals are tested on edited copies of its JSON text, so the backup itself stays
 * intact for each test.
 */
import { expect, test } from 'vitest'
import { fromUtf8, utf8 } from '#core-model/bytes'
import { createBackup, openBackup } from './backup.ts'
import { createSodiumProvider } from './sodium.ts'

const sodium = await createSodiumProvider()
const CHEAP = { opslimit: 1, memlimit: 8192 }
/**
 * The accented letter shows that the text survives the way through UTF-8 and back.
 */
const payload = { vaults: [{ label: 'wéb' }] }
const backup = await createBackup(sodium, 'password', [utf8(JSON.stringify(payload))], CHEAP)
const text = fromUtf8(backup)

test('a backup can be opened only with its password', async () => {
  expect(text).toMatch(/^{"format":"velmarchbackup","v":1,"kdf":{"salt":"[\w-]{22}","opslimit":1,"memlimit":8192},"pay/)
  expect(await openBackup(sodium, 'password', backup, CHEAP)).toEqual(payload)
  await expect(openBackup(sodium, 'Password', backup, CHEAP)).rejects.toMatchObject({
    code: 'CRYPTO_DECRYPT_FAILED',
    message: 'AEAD decryption failed',
  })
  // Without the cheap costs as an argument, the same file and password are refused.
  await expect(openBackup(sodium, 'password', backup)).rejects.toMatchObject({ code: 'KDF_DOWNGRADE' })
})

const changed = (change: object) => JSON.stringify({ ...JSON.parse(text), ...change })
/**
 * The spread in `changed` is shallow, so the other fields of `kdf` have to be copied here or they
 * would be lost.
 */
const kdf = (change: object) => changed({ kdf: { ...JSON.parse(text).kdf, ...change } })

// Each row breaks one thing. 1073741825 is 2 ** 30 + 1, "AAAA" decodes to 3 bytes instead of 16,
// and the object with `toString: 0` would throw if it were simply put into a template string.
test.each([
  ['{', 'invalid JSON'],
  ['null', 'not an object'],
  ['[]', 'wrong format'],
  [changed({ v: 2 }), 'unsupported version 2'],
  [changed({ v: '1' }), 'unsupported version 1'],
  [changed({ v: { toString: 0 } }), 'unsupported version {"toString":0}'],
  [changed({ kdf: null }), 'bad kdf'],
  [kdf({ memlimit: '8192' }), 'bad kdf'],
  [kdf({ opslimit: 17 }), 'kdf cost too high'],
  [kdf({ memlimit: 1073741825 }), 'kdf cost too high'],
  [changed({ payload: 1 }), 'bad payload'],
  [changed({ payload: 'a=' }), 'payload is not base64url'],
  [kdf({ opslimit: 2.5 }), 'KDF opslimit must be a positive integer'],
  [kdf({ salt: 'AAAA' }), 'KDF salt must be 16 bytes'],
])('%s is refused: %s', async (file, reason) => {
  await expect(openBackup(sodium, 'password', utf8(file), CHEAP)).rejects.toMatchObject({
    code: 'CRYPTO_BAD_VERSION',
    message: `Not a valid velmarchbackup file: ${reason}`,
  })
})
