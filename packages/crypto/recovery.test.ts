/*
 * Tests the printed form of a recovery key, setting a new password with a recovery kit, and the
 * kit's text. Fixed keys with known results guard the format and the derivation, because kits that
 * people have stored must still work after a change to the code.
 */
import { expect, test } from 'vitest'
import { fromHex, toHex } from '#core-model/bytes'
import { createUserKeys, unwrapUserKeys, wrapUserKeys } from './keys.ts'
import { newKdfParams } from './kdf.ts'
import {
  deriveRecoveryAuthKey,
  formatRecoveryKey,
  makeRecoveryKit,
  parseRecoveryKey,
  recoverAccount,
  recoveryKitText,
  unwrapKekWithRecoveryKey,
} from './recovery.ts'
import { createSodiumProvider } from './sodium.ts'

const sodium = await createSodiumProvider()
const key = fromHex('070c11161b20252a2f34393e43484d52575c61666b70757a7f84898e93989da2')
const printable = '0W61-25GV-40JJ-MBSM-74Z4-6J2D-A9BN-RRB6-DDR7-AYKZ-GJ4R-X4WR-KPH0'

test('a recovery key can be typed in any case and spacing', () => {
  expect(formatRecoveryKey(key)).toBe(printable)
  const typed = [
    printable,
    printable.toLowerCase().replaceAll('-', ' \n'),
    printable.replaceAll('0', 'O').replaceAll('1', 'l'),
    printable.replaceAll('1', 'I').replaceAll('-', ''),
  ]
  for (const text of typed) expect(toHex(parseRecoveryKey(text))).toBe(toHex(key))
  // The 256 bits fill 51 characters of 5 bits each, with one bit left for the last character. Here
  // that bit is 1 and four zeros follow, which gives 16, written as "G".
  const odd = new Uint8Array(32).fill(255)
  expect(formatRecoveryKey(odd)).toMatch(/G$/)
  expect(parseRecoveryKey(formatRecoveryKey(odd))).toEqual(odd)
})

// The hyphens are not counted in the length, and positions start at 1. A final "1" sets the lowest
// of the four bits that must be zero.
test.each([
  [printable.slice(0, -1), 'expected 52 characters, got 51'],
  [printable.replace('W6', 'WU'), "bad character 'U' at position 3"],
  [`${printable.slice(0, -1)}1`, 'checksum bits are not zero'],
])('%s is refused', (text, reason) => {
  expect(() => parseRecoveryKey(text)).toThrow(
    expect.objectContaining({ code: 'CRYPTO_BAD_RECOVERY_KEY', message: `Invalid recovery key: ${reason}` }),
  )
})

test('a kit can set a new password, and remains valid', async () => {
  // A low cost for Argon2id keeps the test fast.
  const CHEAP = { opslimit: 1, memlimit: 8192 }
  const kek = sodium.randomBytes(32)
  const kit = makeRecoveryKit(sodium, 'user', kek)
  const userKeys = createUserKeys(sodium)
  const input = {
    userId: 'user',
    recoveryKey: parseRecoveryKey(kit.printable),
    wrappedKek: kit.wrappedKek,
    newPassword: 'new',
    currentParams: newKdfParams(sodium, CHEAP),
    floor: CHEAP,
    wrappedUserKeys: wrapUserKeys(sodium, kek, 'user', userKeys),
    wrappedVaultKeys: [],
  }
  const recovered = await recoverAccount(sodium, input)
  expect(recovered.userKeys).toEqual(userKeys)
  // The user keys stay the same, but they are wrapped again and must open with the key that the
  // recovery returned.
  expect(unwrapUserKeys(sodium, recovered.kek, 'user', recovered.wrappedUserKeys)).toEqual(userKeys)
  // The same recovery key must also open the newly wrapped key, or the kit would work only once.
  expect(unwrapKekWithRecoveryKey(sodium, kit.recoveryKey, 'user', recovered.wrappedKek)).toEqual(recovered.kek)
  expect(recovered.recoveryAuthKey).toEqual(kit.authKey)

  // A wrong recovery key and a wrong user ID give the same error, because the ID is part of the
  // associated data.
  const notOpened = { code: 'CRYPTO_DECRYPT_FAILED', message: 'AEAD decryption failed' }
  await expect(recoverAccount(sodium, { ...input, recoveryKey: key })).rejects.toMatchObject(notOpened)
  await expect(recoverAccount(sodium, { ...input, userId: 'other' })).rejects.toMatchObject(notOpened)
})

test('the kit has its own key for proving itself to the server', () => {
  const master = fromHex('3a7abe697ca90bb2e01dee13f9c98efca3a3128719649d0ce3c70a546ca5ed0a')
  expect(toHex(deriveRecoveryAuthKey(master))).toBe('5748f87f02674820170b041eafa3fa07fad2df91312630a6ba7f2bcb0f0e7d90')
})

test("the kit's text has the date in UTC", () => {
  // Months count from 0, so 11 is December. Half an hour before midnight in UTC, a time zone
  // further east would already show 2027-01-01.
  const createdAt = Date.UTC(2026, 11, 31, 23, 30)
  expect(recoveryKitText({ email: 'a@example.org', serverUrl: 'https://example.org', printable, createdAt }))
    .toBe(`Velmarch recovery kit

Account: a@example.org
Server:  https://example.org
Created: 2026-12-31

Recovery key:
  ${printable}

Anyone with this key and your email can reset your password and read your vault.
Store it offline. Changing your password makes this kit invalid; create a new one.
`)
})
