import { hash } from 'node:crypto'
import { fromB64 } from '#core-model/bytes'
import type { ImportDraft } from '#core-model/records/import-records'

export type KnownHostDraft = ImportDraft['knownHosts'][number]

/** The fingerprint of a base64 public key, as OpenSSH prints it. Undefined if the text is not a key. */
export function sshFingerprintSha256(publicKey: string): string | undefined {
  try {
    const blob = fromB64(publicKey.trim())
    return blob.length > 0 ? `SHA256:${hash('sha256', blob, 'base64').replace('=', '')}` : undefined
  } catch {
    return undefined
  }
}

/** Entries that differ only in their comments are equal. */
export function hostKeyIdentity({ hostPattern, port, keyType, publicKey, marker }: KnownHostDraft): string {
  return JSON.stringify([hostPattern, port, keyType, publicKey.trim(), marker])
}
