/*
 * Tests sealing a vault key for a member, opening it again and pinning the member's public keys.
 * The pins are kept in a map instead of a real store, which lets a test look at the stored entry.
 */
import { expect, test } from 'vitest'
import {
  openSealedVaultKey,
  type PinnedMemberKey,
  publicKeyFingerprint,
  sealVaultKeyForMember,
  vaultKeySignedBy,
} from './member-keys.ts'
import { createUserKeys, createVaultKey } from './keys.ts'
import { createSodiumProvider } from './sodium.ts'

const sodium = await createSodiumProvider()

function memoryPins() {
  const entries = new Map<string, PinnedMemberKey>()
  return {
    entries,
    get: async (userId: string) => entries.get(userId),
    put: async (entry: PinnedMemberKey) => void entries.set(entry.userId, entry),
  }
}

test('a sealed vault key can be opened by its recipient, and is invalid for another vault, version, member or sender', async () => {
  const [sender, recipient, other] = [createUserKeys(sodium), createUserKeys(sodium), createUserKeys(sodium)]
  const vaultKey = createVaultKey(sodium)
  const input = {
    vaultKey,
    vaultId: 'vault',
    keyVersion: 2,
    recipient: { userId: 'bob', ...recipient },
    senderSignSk: sender.signSk,
    pins: memoryPins(),
  }
  const sealed = await sealVaultKeyForMember(sodium, input)
  const received = {
    ...sealed,
    vaultId: 'vault',
    keyVersion: 2,
    recipientUserId: 'bob',
    recipientKeys: recipient,
    sender: { userId: 'alice', signPk: sender.signPk },
  }
  expect(openSealedVaultKey(sodium, received)).toEqual(vaultKey)

  const mallory = { userId: 'mallory', signPk: other.signPk }
  // Each change affects one thing that the signature covers or is checked with. The error names
  // the sender that the input claims, so it is "mallory" only where the sender was replaced.
  for (const change of [{ vaultId: 'x' }, { keyVersion: 3 }, { recipientUserId: 'x' }, { sender: mallory }])
    expect(() => openSealedVaultKey(sodium, { ...received, ...change })).toThrow(
      expect.objectContaining({
        code: 'CRYPTO_BAD_SIGNATURE',
        details: { senderUserId: 'sender' in change ? 'mallory' : 'alice' },
      }),
    )
  // The recipient's keys are not part of the signed message, only the user ID is. The signature is
  // therefore still valid here, and opening the box is what fails.
  expect(() => openSealedVaultKey(sodium, { ...received, recipientKeys: other })).toThrow('Sealed box open failed')
  // A signature of the wrong length, 63 bytes instead of 64, gives false instead of an exception.
  expect(vaultKeySignedBy(sodium, { ...received, signature: new Uint8Array(63) }, sender.signPk)).toBe(false)
})

test("a member's first keys are pinned, and others are refused afterwards", async () => {
  const [first, second] = [createUserKeys(sodium), createUserKeys(sodium)]
  const pins = memoryPins()
  const seal = (keys: typeof first) =>
    sealVaultKeyForMember(sodium, {
      vaultKey: createVaultKey(sodium),
      vaultId: 'vault',
      keyVersion: 1,
      recipient: { userId: 'bob', ...keys },
      senderSignSk: first.signSk,
      pins,
    })
  await seal(first)
  // The second call finds the pin that the first one stored and must accept the same keys.
  await seal(first)
  const pinned = publicKeyFingerprint(first.boxPk, first.signPk)
  await expect(seal(second)).rejects.toThrow(
    expect.objectContaining({
      code: 'MEMBER_KEY_CHANGED',
      message: 'Public keys of user bob changed',
      details: { userId: 'bob', pinned, presented: publicKeyFingerprint(second.boxPk, second.signPk) },
    }),
  )
  // The refused keys must not have replaced the pin.
  expect(pins.entries.get('bob')?.fingerprint).toBe(pinned)
})
