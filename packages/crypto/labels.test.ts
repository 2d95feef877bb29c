/*
 * Pins down the texts that encryption and commitments depend on. One test looks for duplicates,
 * one records the associated data that the sealing functions pass to a provider whose
 * `aeadEncrypt` is replaced, and one compares two results with fixed values. The expected texts
 * are written out instead of being built from the constants, so that editing a constant used there
 * makes a test fail.
 */
import { expect, test } from 'vitest'
import { ENTITY_TYPES } from '#core-model/base'
import { sealBytes, sealItem, sealLocal } from './envelope.ts'
import { createUserKeys, wrapUserKeys, wrapVaultKey } from './keys.ts'
import * as labels from './labels.ts'
import { publicKeyFingerprint } from './member-keys.ts'
import type { CryptoProvider } from './provider.ts'
import { wrapKekWithRecoveryKey } from './recovery.ts'
import { createSodiumProvider } from './sodium.ts'
import { vaultKeyCommitment } from './statements/vault-key-commitment.ts'

const sodium = await createSodiumProvider()
const filled = (byte: number) => new Uint8Array(32).fill(byte)

test('each purpose has its own text', () => {
  const texts = Object.values(labels).flatMap((label) => (typeof label === 'string' ? label : Object.values(label)))
  // Entity types are included because an item's type and `log_chunk` stand in the same field, as
  // in `item|host|vault|3` and `log|log_chunk|vault|3|12`.
  const all = [...texts, ...ENTITY_TYPES]
  // Keeps second and later occurrences, so a failure shows the repeated text.
  expect(all.filter((text, index) => all.indexOf(text) !== index)).toEqual([])
})

// Encoding and decoding use the same constants, so a changed one would not fail in a round trip, although stored data
// could no longer be opened.
test('encrypted data is bound to the same fields in every version', () => {
  const bound: string[] = []
  const provider: CryptoProvider = {
    ...sodium,
    // Only the associated data matters here, so the message is returned unencrypted. Entries are
    // added in call order, which the expected list must follow.
    aeadEncrypt(message, associatedData) {
      bound.push(new TextDecoder().decode(associatedData))
      return message
    },
  }
  const key = filled(7)
  sealItem(provider, key, 3, { id: 'item', type: 'host', vaultId: 'vault' }, {})
  sealBytes(provider, key, 3, { logId: 'log', vaultId: 'vault', index: 12 }, key)
  sealLocal(provider, key, { rowId: 'row', type: 'meta' }, key)
  wrapUserKeys(provider, key, 'user', createUserKeys(sodium))
  wrapVaultKey(provider, key, 'vault', 3, key)
  wrapKekWithRecoveryKey(provider, key, 'user', key)
  expect(bound).toEqual([
    'item|host|vault|3',
    'log|log_chunk|vault|3|12',
    'local|row|meta',
    'velmarch:v1:user-keys|user',
    'velmarch:v1:vault-key|vault|3',
    'velmarch:v1:recovery|user',
  ])
})

test('commitments and fingerprints match those of an independent program', () => {
  expect(vaultKeyCommitment('vault', 2, filled(7))).toBe('0tbM3o8rT7OIL1VmvjTcMD_nzMM7e4rD94uElVwmcSs')
  expect(publicKeyFingerprint(filled(1), filled(2))).toBe(
    'f818afd37a6dc3bc92fb44731011277006db4efa6e9023cd7468c02335d22a4d',
  )
})
