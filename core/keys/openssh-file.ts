import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import { RpcError } from '#rpc/errors'
import { SshReader, sshString, uint32 } from '../ssh/wire.ts'
import { derive } from './derivation.ts'
import { keyError } from './errors.ts'
import { keyFacts } from './key-types.ts'
import { type PrivateKey, readFields } from './private-key.ts'

const MAGIC = Buffer.from('openssh-key-v1\0')
const OWN_CIPHER = 'aes256-ctr'
/** The default of OpenSSH 9. Each guess takes a quarter of a second, but so does each login. */
const OWN_ROUNDS = 16

/** Node.js's name for a cipher, and the lengths of its key and its initialization vector. */
type Cipher = { algorithm: string; keyBytes: number; ivBytes: number }
const CIPHERS: Record<string, Cipher> = {
  'aes128-cbc': { algorithm: 'aes-128-cbc', keyBytes: 16, ivBytes: 16 },
  'aes192-cbc': { algorithm: 'aes-192-cbc', keyBytes: 24, ivBytes: 16 },
  'aes256-cbc': { algorithm: 'aes-256-cbc', keyBytes: 32, ivBytes: 16 },
  'aes128-ctr': { algorithm: 'aes-128-ctr', keyBytes: 16, ivBytes: 16 },
  'aes192-ctr': { algorithm: 'aes-192-ctr', keyBytes: 24, ivBytes: 16 },
  'aes256-ctr': { algorithm: 'aes-256-ctr', keyBytes: 32, ivBytes: 16 },
  'aes128-gcm@openssh.com': { algorithm: 'aes-128-gcm', keyBytes: 16, ivBytes: 12 },
  'aes256-gcm@openssh.com': { algorithm: 'aes-256-gcm', keyBytes: 32, ivBytes: 12 },
  '3des-cbc': { algorithm: 'des-ede3-cbc', keyBytes: 24, ivBytes: 8 },
}

export interface SealedKey {
  /** The public key, which can be read without the passphrase. */
  blob: Buffer
  isEncrypted: boolean
  open: (passphrase: string | undefined) => Promise<PrivateKey>
}

/** Parses the decoded content between the file's first and last line. */
export function readOpenSshFile(bytes: Buffer): SealedKey {
  if (!bytes.subarray(0, MAGIC.length).equals(MAGIC)) throw keyError('KEY_PARSE_FAILED')
  const reader = new SshReader(bytes.subarray(MAGIC.length))
  const [cipher, derivation, options] = [reader.text(), reader.text(), reader.string()]
  if (reader.uint32() !== 1) throw new RpcError('KEY_UNSUPPORTED', 'The file holds several keys')
  const [blob, secret] = [reader.string(), reader.string()]
  keyFacts(blob)
  const isEncrypted = cipher !== 'none'
  return {
    blob,
    isEncrypted,
    async open(passphrase) {
      if (!isEncrypted) return readSecret(secret, blob, 'KEY_PARSE_FAILED')
      if (derivation !== 'bcrypt') throw new RpcError('KEY_UNSUPPORTED', `No key derivation ${derivation}`)
      if (!passphrase) throw keyError('KEY_PASSPHRASE_REQUIRED')
      return readSecret(await decrypt(cipher, secret, passphrase, options), blob, 'KEY_PASSPHRASE_WRONG')
    },
  }
}

export async function writeOpenSshFile(key: PrivateKey, passphrase?: string): Promise<string> {
  const check = randomBytes(4)
  const secret = Buffer.concat([check, check, key.fields, sshString(key.comment)])
  const blockBytes = passphrase ? 16 : 8
  const padding = Uint8Array.from({ length: blockBytes - (secret.length % blockBytes) }, (_, index) => index + 1)
  const padded = Buffer.concat([secret, padding])
  const salt = randomBytes(16)
  const options = Buffer.concat([sshString(salt), uint32(OWN_ROUNDS)])
  const bytes = Buffer.concat([
    MAGIC,
    ...(passphrase ? [OWN_CIPHER, 'bcrypt', options] : ['none', 'none', '']).map(sshString),
    uint32(1),
    sshString(key.blob),
    sshString(passphrase ? await encrypt(padded, passphrase, options) : padded),
  ])
  const lines = bytes.toString('base64').match(/.{1,70}/g)!
  return ['-----BEGIN OPENSSH PRIVATE KEY-----', ...lines, '-----END OPENSSH PRIVATE KEY-----', ''].join('\n')
}

/** `kind` is the error if the two check numbers at the start differ. */
function readSecret(secret: Buffer, blob: Buffer, kind: 'KEY_PARSE_FAILED' | 'KEY_PASSPHRASE_WRONG'): PrivateKey {
  const reader = new SshReader(secret)
  const [check, again] = [reader.uint32(), reader.uint32()]
  if (check !== again) throw keyError(kind)
  const key = { ...readFields(reader), comment: reader.text() }
  if (!key.blob.equals(blob)) throw keyError('KEY_PARSE_FAILED')
  return key
}

async function encrypt(bytes: Buffer, passphrase: string, options: Buffer): Promise<Buffer> {
  return createCipheriv(...(await cipherOf(OWN_CIPHER, passphrase, options))).update(bytes)
}

async function decrypt(name: string, bytes: Buffer, passphrase: string, options: Buffer): Promise<Buffer> {
  const decipher = createDecipheriv(...(await cipherOf(name, passphrase, options)))
  // The authentication tag of some ciphers needs no check: the check numbers already reveal a wrong passphrase.
  return decipher.setAutoPadding(false).update(bytes)
}

async function cipherOf(name: string, passphrase: string, options: Buffer): Promise<[string, Buffer, Buffer]> {
  if (!Object.hasOwn(CIPHERS, name)) throw new RpcError('KEY_UNSUPPORTED', `The key is encrypted with ${name}`)
  const { algorithm, keyBytes, ivBytes } = CIPHERS[name]!
  const reader = new SshReader(options)
  const [salt, rounds, length] = [reader.string(), reader.uint32(), keyBytes + ivBytes]
  const bytes = await derive({ kind: 'bcrypt', passphrase, salt, rounds, length })
  return [algorithm, bytes.subarray(0, keyBytes), bytes.subarray(keyBytes)]
}
