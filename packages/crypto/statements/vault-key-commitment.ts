import { createHash } from 'node:crypto'
import { COMMIT_DOMAIN } from '../labels.ts'
import { CryptoError, type CryptoProvider } from '../provider.ts'

/** A hash of a vault key. It is part of the signed statement, so that the key can be verified whoever delivers it. */
export function vaultKeyCommitment(vaultId: string, keyVersion: number, key: Uint8Array): string {
  if (key.length !== 32) throw new RangeError('vault key must be 32 bytes')
  if (!Number.isSafeInteger(keyVersion) || keyVersion < 1) throw new RangeError('keyVersion must be a positive integer')
  return createHash('sha256').update(`${COMMIT_DOMAIN}${vaultId}|${keyVersion}|`).update(key).digest('base64url')
}

export function keyMatchesCommitment(
  vaultId: string,
  keyVersion: number,
  key: Uint8Array,
  commitment: string,
): boolean {
  return vaultKeyCommitment(vaultId, keyVersion, key) === commitment
}

/** Accepts a key from anybody if it matches its commitment. */
export function openCommittedVaultKey(
  provider: CryptoProvider,
  envelope: {
    sealed: Uint8Array
    vaultId: string
    keyVersion: number
    recipientKeys: { boxPk: Uint8Array; boxSk: Uint8Array }
  },
  commitment: string,
): Uint8Array {
  const { sealed, vaultId, keyVersion, recipientKeys } = envelope
  const key = provider.boxSealOpen(sealed, recipientKeys.boxPk, recipientKeys.boxSk)
  if (key.length === 32 && keyMatchesCommitment(vaultId, keyVersion, key, commitment)) return key
  key.fill(0)
  const message = 'The vault key does not match its signed commitment'
  throw new CryptoError('CRYPTO_BAD_COMMITMENT', message, { vaultId, keyVersion })
}
