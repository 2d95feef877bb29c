import { hash } from 'node:crypto'
import { fromB64 } from '#core-model/bytes'
import { newRecord } from '#core-model/ids'
import type { ImportDraft } from '#core-model/records/import-records'
import type { KnownHost } from '#core-model/hosts/hosts'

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

/** Undefined if the entry has no key. */
export function knownHostRecord(draft: KnownHostDraft, vaultId: string, now: number): KnownHost | undefined {
  const publicKey = draft.publicKey.trim()
  const fingerprintSha256 = sshFingerprintSha256(publicKey)
  return fingerprintSha256
    ? { ...draft, ...newRecord(vaultId, now), type: 'known_host', publicKey, fingerprintSha256 }
    : undefined
}

/** Entries that differ only in their comments are equal. */
export function hostKeyIdentity({ hostPattern, port, keyType, publicKey, marker }: KnownHostDraft): string {
  return JSON.stringify([hostPattern, port, keyType, publicKey.trim(), marker])
}
