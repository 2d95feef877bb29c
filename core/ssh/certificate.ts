/*
 * Takes an OpenSSH certificate apart into the plain key and a description of what is certified,
 * and maps key types to certificate types. One reader walks through the blob, so every field must
 * be read in the order of the format, even where its value is dropped. Nested lists get a reader
 * of their own. The signature check and the expiry are reported in the result, and the caller has
 * to look at both.
 */
import type { CertInfo } from '#core-model/keys/key-types'
import { layoutOf } from '../keys/key-types.ts'
import { sha256Fingerprint, verifySignature } from './public-key.ts'
import { SshReader, sshString } from './wire.ts'

const SUFFIX = '-cert-v01@openssh.com'
/** How OpenSSH writes "forever". */
const FOR_EVER = 2n ** 64n - 1n
const LATEST_MS = BigInt(Number.MAX_SAFE_INTEGER)

export interface Certificate {
  /** The certified key, encoded without the certificate. */
  publicKey: Buffer
  keyType: string
  info: CertInfo
  /** Whether the signature is really by the authority that the certificate names. If not, it proves nothing. */
  isSigned: boolean
}

export function isCertificateType(type: string): boolean {
  return type.endsWith(SUFFIX)
}

/** The certificate type for a key type. */
export function certificateType(keyType: string): string {
  return keyType.replace('@openssh.com', '') + SUFFIX
}

export function readCertificate(blob: Buffer, now = Date.now()): Certificate {
  const reader = new SshReader(blob)
  const certType = reader.text()
  // In the certificate type of a security key, "@openssh.com" stands only once, at the end.
  const plain = certType.slice(0, -SUFFIX.length)
  const keyType = plain.startsWith('sk-') ? `${plain}@openssh.com` : plain
  reader.string() // The nonce.
  const start = reader.position
  for (let count = layoutOf(keyType).publicStrings.length; count > 0; count--) reader.string()
  // The key's fields have the same encoding as in a plain key. With the plain type in front, they
  // give the fingerprint that the key has without its certificate.
  const publicKey = Buffer.concat([sshString(keyType), blob.subarray(start, reader.position)])

  const serial = reader.uint64().toString()
  const kind = reader.uint32()
  const keyId = reader.text()
  const principals = readAll(reader.string(), (list) => list.text())
  // Both are in seconds, and the end is exclusive: with a validBefore of 100, the certificate has
  // expired once now is 100000.
  const [validAfter, validBefore] = [reader.uint64(), reader.uint64()]
  const criticalOptions = Object.fromEntries(readAll(reader.string(), readOption))
  const extensions = readAll(reader.string(), readOption).map(([name]) => name)
  reader.string() // Reserved.
  const authority = reader.string()
  // Taken before the signature is read below, because the signature covers exactly what precedes
  // it.
  const signed = blob.subarray(0, reader.position)

  return {
    publicKey,
    keyType,
    isSigned: verifySignature(authority, signed, reader.string()),
    info: {
      certType: kind === 2 ? 'host' : 'user',
      keyId,
      serial,
      principals,
      validAfter: milliseconds(validAfter),
      validBefore: validBefore === FOR_EVER ? 0 : milliseconds(validBefore),
      caFingerprintSha256: sha256Fingerprint(authority),
      publicKeyFingerprintSha256: sha256Fingerprint(publicKey),
      criticalOptions,
      extensions,
      expired: validBefore !== FOR_EVER && BigInt(now) >= validBefore * 1000n,
    },
  }
}

/**
 * Empty bytes give an empty list. Each readItem must consume something, or the loop would not end.
 */
function readAll<Item>(bytes: Buffer, readItem: (reader: SshReader) => Item): Item[] {
  const reader = new SshReader(bytes)
  const items: Item[] = []
  while (!reader.isAtEnd) items.push(readItem(reader))
  return items
}

/**
 * A value is a string inside a string, hence the second reader. A mere flag has nothing inside.
 */
function readOption(reader: SshReader): [name: string, value: string] {
  const name = reader.text()
  const value = reader.string()
  return [name, value.length > 0 ? new SshReader(value).text() : '']
}

/**
 * Capped while still a bigint, since 64 bits of seconds can exceed what a number holds exactly.
 */
function milliseconds(seconds: bigint): number {
  const value = seconds * 1000n
  return Number(value < LATEST_MS ? value : LATEST_MS)
}
