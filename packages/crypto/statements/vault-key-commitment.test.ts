/*
 * Tests that a commitment is bound to the vault, the version and the key, and that
 * `openCommittedVaultKey` returns a matching key but overwrites any other.
 */
import { expect, test } from 'vitest'
import { member, provider, VAULT } from '../../../test/profile/team.ts'
import { keyMatchesCommitment, openCommittedVaultKey, vaultKeyCommitment } from './vault-key-commitment.ts'

const key = provider.randomBytes(32)

test('a commitment matches only one key of one vault and version', () => {
  const commitment = vaultKeyCommitment(VAULT, 2, key)
  expect(commitment).toMatch(/^[\w-]{43}$/)
  expect(keyMatchesCommitment(VAULT, 2, key, commitment)).toBe(true)
  expect(keyMatchesCommitment(VAULT, 3, key, commitment)).toBe(false)
  // The member's id serves as the id of another vault.
  expect(keyMatchesCommitment(member.userId, 2, key, commitment)).toBe(false)
  expect(() => vaultKeyCommitment(VAULT, 0, key)).toThrow('keyVersion must be a positive integer')
  expect(() => vaultKeyCommitment(VAULT, 1, key.subarray(1))).toThrow('vault key must be 32 bytes')
})

test('a key that does not match its commitment is refused and wiped', () => {
  const sealed = provider.boxSeal(key, member.boxPk)
  const opened: Uint8Array[] = []
  // Keeps a reference to the opened array itself, not a copy, so the test can see later whether it
  // was overwritten.
  const boxSealOpen: typeof provider.boxSealOpen = (...box) => {
    opened.push(provider.boxSealOpen(...box))
    return opened.at(-1)!
  }
  const envelope = { sealed, vaultId: VAULT, keyVersion: 2, recipientKeys: member }
  // Only the version in the commitment varies. The envelope stays at version 2, so `open(1)` opens
  // the box but fails the comparison.
  const open = (keyVersion: number) =>
    openCommittedVaultKey({ ...provider, boxSealOpen }, envelope, vaultKeyCommitment(VAULT, keyVersion, key))
  expect(open(2)).toEqual(key)
  expect(() => open(1)).toThrow(
    expect.objectContaining({ code: 'CRYPTO_BAD_COMMITMENT', details: { vaultId: VAULT, keyVersion: 2 } }),
  )
  expect(opened.at(-1)).toEqual(new Uint8Array(32))
})
