import { createPrivateKey, type KeyObject, sign, type webcrypto } from 'node:crypto'
import { RpcError } from '#rpc/errors'
import { CURVES, readPublicKey } from '../ssh/public-key.ts'
import { mpint, SshReader, sshString } from '../ssh/wire.ts'
import { layoutOf } from './key-types.ts'

/** For a key on a hardware security key, the fields hold its handle instead of the secret. */
export interface PrivateKey {
  /** The type and numbers, in the order of OpenSSH's files and of the agent protocol. */
  fields: Buffer
  /** The public key, encoded as in authorized_keys. */
  blob: Buffer
  comment: string
}

/** The limit of OpenSSH. With longer keys a signature takes seconds. */
const LARGEST_RSA_BYTES = 16384 / 8 + 1

/** Reads a key up to its comment, from the reader's current position. */
export function readFields(reader: SshReader): Pick<PrivateKey, 'fields' | 'blob'> {
  const type = reader.text()
  const { privateStrings, publicStrings } = layoutOf(type)
  const strings = Array.from({ length: privateStrings }, () => reader.string())
  if (strings.some(({ length }) => length > LARGEST_RSA_BYTES)) {
    throw new RpcError('KEY_UNSUPPORTED', 'The key is too long')
  }
  // Flags, the key handle, and a reserved string.
  const device = type.startsWith('sk-') ? [reader.bytes(1), sshString(reader.string()), sshString(reader.string())] : []
  return {
    fields: Buffer.concat([...[type, ...strings].map(sshString), ...device]),
    blob: Buffer.concat([type, ...publicStrings.map((index) => strings[index]!)].map(sshString)),
  }
}

export function fromKeyObject(key: KeyObject, comment = ''): PrivateKey {
  const fields = fieldsOf(key)
  if (!fields) throw new RpcError('KEY_UNSUPPORTED', `Keys of the type ${key.asymmetricKeyType} are not supported`)
  return { ...readFields(new SshReader(Buffer.concat(fields))), comment }
}

function fieldsOf(key: KeyObject): Buffer[] | undefined {
  if (!['ed25519', 'ec', 'rsa'].includes(key.asymmetricKeyType!)) return undefined
  const jwk = key.export({ format: 'jwk' })
  const number = (name: 'd' | 'e' | 'n' | 'p' | 'q' | 'qi' | 'x' | 'y'): Buffer => Buffer.from(jwk[name]!, 'base64url')
  if (jwk.kty === 'RSA') {
    return [sshString('ssh-rsa'), ...(['n', 'e', 'd', 'qi', 'p', 'q'] as const).map((name) => mpint(number(name)))]
  }
  const x = number('x')
  if (jwk.kty === 'OKP') return ['ssh-ed25519', x, Buffer.concat([number('d'), x])].map(sshString)
  const curve = Object.keys(CURVES).find((name) => CURVES[name]!.jwk === jwk.crv)
  if (!curve) return undefined
  const point = Buffer.concat([Buffer.of(4), x, number('y')])
  return [...[`ecdsa-sha2-${curve}`, curve, point].map(sshString), mpint(number('d'))]
}

/** Then the key file holds only a handle, and signing needs the device. */
export function isOnSecurityKey({ blob }: PrivateKey): boolean {
  return new SshReader(blob).text().startsWith('sk-')
}

/** Whether the private key belongs to the public one. Damage to an unencrypted file shows nowhere else. */
export function hasMatchingHalves(key: PrivateKey): boolean {
  return isOnSecurityKey(key) || fromKeyObject(toKeyObject(key)).blob.equals(key.blob)
}

/** Throws for a key on a security key, and if the numbers do not form a valid key. */
function toKeyObject({ fields, blob }: PrivateKey): KeyObject {
  const publicJwk = readPublicKey(blob)?.export({ format: 'jwk' })
  if (!publicJwk) throw new RpcError('KEY_UNSUPPORTED', 'The private key is on a security key')
  const reader = new SshReader(fields)
  const { privateStrings } = layoutOf(reader.text())
  const secret = privateJwk(Array.from({ length: privateStrings }, () => reader.string()))
  return createPrivateKey({ key: { ...publicJwk, ...secret }, format: 'jwk' })
}

function privateJwk(strings: Buffer[]): webcrypto.JsonWebKey {
  const text = (bytes: Buffer): string => bytes.toString('base64url')
  if (strings.length === 2) return { d: text(strings[1]!.subarray(0, 32)) }
  if (strings.length === 3) return { d: text(strings[2]!) }
  const [, , d, qi, p, q] = strings as [Buffer, Buffer, Buffer, Buffer, Buffer, Buffer]
  return { d: text(d), p: text(p), q: text(q), dp: text(remainder(d, p)), dq: text(remainder(d, q)), qi: text(qi) }
}

/** `d` modulo (prime - 1), which JWK needs and SSH's formats omit. */
function remainder(d: Buffer, prime: Buffer): Buffer {
  const whole = (bytes: Buffer): bigint => BigInt(`0x${bytes.toString('hex') || '0'}`)
  const hex = (whole(d) % (whole(prime) - 1n)).toString(16)
  return Buffer.from(hex.padStart(hex.length + (hex.length % 2), '0'), 'hex')
}

/** Returns the SSH signature: algorithm and value. `rsaAlgorithm` only matters for RSA keys. */
export function signWith(key: PrivateKey, data: Uint8Array, rsaAlgorithm: string): Buffer {
  const type = new SshReader(key.blob).text()
  const secret = toKeyObject(key)
  if (type === 'ssh-ed25519') return signature(type, sign(null, data, secret))
  if (type === 'ssh-rsa') {
    const hash = { 'ssh-rsa': 'sha1', 'rsa-sha2-256': 'sha256' }[rsaAlgorithm] ?? 'sha512'
    return signature(rsaAlgorithm, sign(hash, data, secret))
  }
  const { hash } = CURVES[type.slice('ecdsa-sha2-'.length)]!
  const numbers = sign(hash, data, { key: secret, dsaEncoding: 'ieee-p1363' })
  const half = numbers.length / 2
  return signature(type, Buffer.concat([mpint(numbers.subarray(0, half)), mpint(numbers.subarray(half))]))
}

function signature(algorithm: string, value: Buffer): Buffer {
  return Buffer.concat([sshString(algorithm), sshString(value)])
}
