import { createHash, createPublicKey, type KeyObject, verify, type webcrypto } from 'node:crypto'
import { SshReader } from './wire.ts'

/** By the curve name inside a key: its name in a JWK, and the hash that its signatures use. */
export const CURVES: Record<string, { jwk: string; hash: string; bytes: number }> = {
  nistp256: { jwk: 'P-256', hash: 'sha256', bytes: 32 },
  nistp384: { jwk: 'P-384', hash: 'sha384', bytes: 48 },
  nistp521: { jwk: 'P-521', hash: 'sha512', bytes: 66 },
}

/** By signature algorithm. The old "ssh-rsa" is missing because SHA-1 is broken. */
const RSA_HASHES: Record<string, string> = { 'rsa-sha2-256': 'sha256', 'rsa-sha2-512': 'sha512' }

export function sha256Fingerprint(blob: Uint8Array): string {
  return `SHA256:${createHash('sha256').update(blob).digest('base64').replace(/=+$/, '')}`
}

export function md5Fingerprint(blob: Uint8Array): string {
  return `MD5:${createHash('md5')
    .update(blob)
    .digest('hex')
    .replace(/..(?!$)/g, '$&:')}`
}

/** The key in an SSH key blob. Undefined if its type cannot sign. */
export function readPublicKey(blob: Uint8Array): KeyObject | undefined {
  const reader = new SshReader(blob)
  const type = reader.text()
  const jwk = ((): webcrypto.JsonWebKey | undefined => {
    if (type === 'ssh-ed25519') return { kty: 'OKP', crv: 'Ed25519', x: reader.string().toString('base64url') }
    if (type === 'ssh-rsa') {
      const e = reader.number().toString('base64url')
      return { kty: 'RSA', e, n: reader.number().toString('base64url') }
    }
    const curve = type.startsWith('ecdsa-sha2-') ? CURVES[reader.text()] : undefined
    if (!curve) return undefined
    const point = reader.string()
    const [x, y] = [point.subarray(1, 1 + curve.bytes), point.subarray(1 + curve.bytes)]
    return { kty: 'EC', crv: curve.jwk, x: x.toString('base64url'), y: y.toString('base64url') }
  })()
  return jwk && createPublicKey({ key: jwk, format: 'jwk' })
}

/** Whether the key made this signature, which consists of algorithm and value. */
export function verifySignature(keyBlob: Uint8Array, data: Uint8Array, signature: Uint8Array): boolean {
  const key = readPublicKey(keyBlob)
  const reader = new SshReader(signature)
  const [algorithm, value] = [reader.text(), reader.string()]
  if (!key) return false
  if (key.asymmetricKeyType === 'rsa') {
    const hash = RSA_HASHES[algorithm]
    return hash !== undefined && verify(hash, data, key, value)
  }
  if (algorithm !== new SshReader(keyBlob).text()) return false
  if (key.asymmetricKeyType === 'ed25519') return verify(null, data, key, value)
  const { hash, bytes } = CURVES[algorithm.slice('ecdsa-sha2-'.length)]!
  const numbers = new SshReader(value)
  const joined = [numbers.number(), numbers.number()].map((number) =>
    Buffer.concat([Buffer.alloc(Math.max(0, bytes - number.length)), number]),
  )
  return verify(hash, data, { key, dsaEncoding: 'ieee-p1363' }, Buffer.concat(joined))
}
