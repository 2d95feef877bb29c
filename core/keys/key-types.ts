import { RpcError } from '#rpc/errors'
import type { KeyType } from '#core-model/keys/key-types'
import type { KeyInfo } from '#rpc/types'
import { sha256Fingerprint } from '../ssh/public-key.ts'
import { SshReader } from '../ssh/wire.ts'

export interface KeyLayout {
  keyType: KeyType
  /** Undefined if it depends on the key. */
  bits?: number
  /** How many strings the private key consists of, and which of them form the public key, in that order. */
  privateStrings: number
  publicStrings: readonly number[]
}

/** By the type name inside a key. */
const LAYOUTS: Record<string, KeyLayout> = {
  'ssh-ed25519': { keyType: 'ed25519', bits: 256, privateStrings: 2, publicStrings: [0] },
  'ssh-rsa': { keyType: 'rsa', privateStrings: 6, publicStrings: [1, 0] },
  'ecdsa-sha2-nistp256': { keyType: 'ecdsa-p256', bits: 256, privateStrings: 3, publicStrings: [0, 1] },
  'ecdsa-sha2-nistp384': { keyType: 'ecdsa-p384', bits: 384, privateStrings: 3, publicStrings: [0, 1] },
  'ecdsa-sha2-nistp521': { keyType: 'ecdsa-p521', bits: 521, privateStrings: 3, publicStrings: [0, 1] },
  'sk-ssh-ed25519@openssh.com': { keyType: 'sk-ed25519', bits: 256, privateStrings: 2, publicStrings: [0, 1] },
  'sk-ecdsa-sha2-nistp256@openssh.com': {
    keyType: 'sk-ecdsa-p256',
    bits: 256,
    privateStrings: 3,
    publicStrings: [0, 1, 2],
  },
}

export function layoutOf(type: string): KeyLayout {
  if (!Object.hasOwn(LAYOUTS, type)) throw new RpcError('KEY_UNSUPPORTED', `Keys of the type ${type} are not supported`)
  return LAYOUTS[type]!
}

/** The type and size of a public key. Throws if the key is incomplete. */
export function keyFacts(blob: Uint8Array): { keyType: KeyType; bits: number } {
  const reader = new SshReader(blob)
  const { keyType, bits, publicStrings } = layoutOf(reader.text())
  const numbers = publicStrings.map(() => reader.number())
  if (!reader.isAtEnd) throw new RangeError('The key goes on after its end')
  return { keyType, bits: bits ?? bitLength(numbers[1]!) }
}

export function keyInfo(blob: Buffer, comment: string, encrypted: boolean): KeyInfo {
  return {
    ...keyFacts(blob),
    comment,
    publicKey: publicLine(blob, comment),
    fingerprintSha256: sha256Fingerprint(blob),
    encrypted,
  }
}

/** A line for authorized_keys. */
export function publicLine(blob: Buffer, comment: string): string {
  // A comment with a line break would add a second key wherever the line is installed.
  const oneLine = comment.replace(/[\u0000-\u001f\u007f]+/g, ' ').trim()
  return `${new SshReader(blob).text()} ${blob.toString('base64')} ${oneLine}`.trimEnd()
}

function bitLength(number: Uint8Array): number {
  return number.length === 0 ? 0 : number.length * 8 - Math.clz32(number[0]!) + 24
}
