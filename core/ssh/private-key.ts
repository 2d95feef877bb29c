import { createPrivateKey, createPublicKey, type KeyObject, sign } from 'node:crypto'
import { RpcError } from '#rpc/errors'
import { CURVES } from './public-key.ts'
import { readKeyFile } from './ssh2.ts'
import { mpint, SshReader, sshString } from './wire.ts'

const OPENSSH_MAGIC = 'openssh-key-v1\0'

/** OpenSSH files show their public half without the passphrase. */
export function readPublicHalf(file: string): Buffer | undefined {
  const body = /-----BEGIN OPENSSH PRIVATE KEY-----([\s\S]+)-----END/.exec(file)?.[1]
  const bytes = body && Buffer.from(body, 'base64')
  if (!bytes || bytes.toString('latin1', 0, OPENSSH_MAGIC.length) !== OPENSSH_MAGIC) return undefined
  const reader = new SshReader(bytes.subarray(OPENSSH_MAGIC.length))
  for (let skipped = 0; skipped < 3; skipped++) reader.string() // Cipher, key derivation and its options.
  reader.uint32()
  return reader.string()
}

/** Fails with the kind that says what is missing. */
export function openPrivateKey(file: string, passphrase?: string): KeyObject {
  if (/-----BEGIN (?:ENCRYPTED )?PRIVATE KEY-----/.test(file)) return openPem(file, passphrase)
  const key = readKeyFile(file, passphrase)
  if (!(key instanceof Error)) return createPrivateKey(key.getPrivatePEM())
  if (/no passphrase given/.test(key.message))
    throw new RpcError('KEY_PASSPHRASE_REQUIRED', 'The key needs a passphrase')
  if (passphrase !== undefined) throw new RpcError('KEY_PASSPHRASE_WRONG', 'The passphrase does not open the key')
  throw new RpcError('KEY_PARSE_FAILED', key.message)
}

function openPem(file: string, passphrase?: string): KeyObject {
  try {
    return createPrivateKey({ key: file, passphrase })
  } catch (error) {
    if (/ENCRYPTED/.test(file) && !passphrase) {
      throw new RpcError('KEY_PASSPHRASE_REQUIRED', 'The key needs a passphrase')
    }
    if (/ENCRYPTED/.test(file)) throw new RpcError('KEY_PASSPHRASE_WRONG', 'The passphrase does not open the key')
    throw new RpcError('KEY_PARSE_FAILED', error instanceof Error ? error.message : undefined)
  }
}

/** The public half as in authorized_keys. */
export function publicBlob(key: KeyObject): Buffer {
  const { crv, x = '', y = '', e = '', n = '' } = createPublicKey(key).export({ format: 'jwk' })
  const bytes = (text: string): Buffer => Buffer.from(text, 'base64url')
  if (crv === 'Ed25519') return Buffer.concat([sshString('ssh-ed25519'), sshString(bytes(x))])
  if (crv === undefined) return Buffer.concat([sshString('ssh-rsa'), mpint(bytes(e)), mpint(bytes(n))])
  const curve = curveOf(crv)
  const point = Buffer.concat([Buffer.of(4), bytes(x), bytes(y)])
  return Buffer.concat([sshString(`ecdsa-sha2-${curve}`), sshString(curve), sshString(point)])
}

/** The whole signature: its algorithm and value. `rsaAlgorithm` is for RSA keys alone. */
export function signWith(key: KeyObject, data: Uint8Array, rsaAlgorithm: string): Buffer {
  if (key.asymmetricKeyType === 'ed25519') {
    return Buffer.concat([sshString('ssh-ed25519'), sshString(sign(null, data, key))])
  }
  if (key.asymmetricKeyType === 'rsa') {
    const hash = { 'ssh-rsa': 'sha1', 'rsa-sha2-256': 'sha256' }[rsaAlgorithm] ?? 'sha512'
    return Buffer.concat([sshString(rsaAlgorithm), sshString(sign(hash, data, key))])
  }
  const curve = curveOf(String(key.export({ format: 'jwk' }).crv))
  const numbers = sign(CURVES[curve]!.hash, data, { key, dsaEncoding: 'ieee-p1363' })
  const half = numbers.length / 2
  const value = Buffer.concat([mpint(numbers.subarray(0, half)), mpint(numbers.subarray(half))])
  return Buffer.concat([sshString(`ecdsa-sha2-${curve}`), sshString(value)])
}

function curveOf(jwkName: string): string {
  const found = Object.entries(CURVES).find(([, { jwk }]) => jwk === jwkName)
  if (!found) throw new RpcError('KEY_UNSUPPORTED', `Keys on the curve ${jwkName} cannot log in`)
  return found[0]
}
