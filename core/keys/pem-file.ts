import { createPrivateKey } from 'node:crypto'
import { RpcError } from '#rpc/errors'
import { derive } from './derivation.ts'
import { keyError } from './errors.ts'
import { fromKeyObject, type PrivateKey } from './private-key.ts'

/** The prefix of the PKCS#8 encryption schemes that OpenSSL still supports (PBES2). */
const CURRENT_ENCRYPTION = Buffer.from('2a864886f70d01050d', 'hex')
/** A fast computer's work of a minute. Nothing can stop OpenSSL once it has begun. Programs write up to a million. */
const MOST_ROUNDS = 100_000_000
const [INTEGER, IS_CONSTRUCTED] = [0x02, 0x20]

export function isEncryptedPem(text: string): boolean {
  return /^(?:-----BEGIN ENCRYPTED |Proc-Type: 4,ENCRYPTED)/m.test(text)
}

export async function openPemFile(text: string, body: Buffer, passphrase: string | undefined): Promise<PrivateKey> {
  if (!isEncryptedPem(text)) return fromKeyObject(createPrivateKey(text))
  if (!passphrase) throw keyError('KEY_PASSPHRASE_REQUIRED')
  if (text.includes('BEGIN ENCRYPTED ') && roundsOf(body) > MOST_ROUNDS)
    throw new RpcError('KEY_UNSUPPORTED', 'The key takes too long to open')
  const opened = await derive({ kind: 'pem', text, passphrase }).catch((error: NodeJS.ErrnoException) => {
    throw error instanceof RpcError ? error : failureOf(error, text, body)
  })
  return fromKeyObject(createPrivateKey({ key: opened, format: 'der', type: 'pkcs8' }))
}

/** OpenSSL sometimes reports a wrong passphrase like a damaged file, so the file itself is checked. */
function failureOf({ code }: NodeJS.ErrnoException, text: string, body: Buffer): RpcError {
  // The older format does not state its length, so a truncated file cannot be recognized.
  if (!text.includes('BEGIN ENCRYPTED ')) return keyError('KEY_PASSPHRASE_WRONG')
  if (body.length !== derLength(body)) return keyError('KEY_PARSE_FAILED')
  if (code === 'ERR_OSSL_UNSUPPORTED' && !body.includes(CURRENT_ENCRYPTION)) {
    return new RpcError('KEY_UNSUPPORTED', 'The key is encrypted in a way that is no longer in use')
  }
  return keyError('KEY_PASSPHRASE_WRONG')
}

/**
 * All numbers before the encrypted key, multiplied: besides the rounds, scrypt has two more that cost as much. The
 * length of the derived key, which some programs add, is small.
 */
function roundsOf(file: Buffer): number {
  let rounds = 1
  for (let at = 0; at < file.length;) {
    const element = file.subarray(at)
    const [tag, length] = [element.readUInt8(0), derLength(element)]
    const first = element.readUInt8(1)
    const headerBytes = first < 0x80 ? 2 : 2 + first - 0x80
    if (tag === INTEGER) rounds *= Math.max(1, Number(BigInt(`0x${element.toString('hex', headerBytes, length)}`)))
    at += tag & IS_CONSTRUCTED ? headerBytes : length
  }
  return rounds
}

/** The total length, according to the DER header. */
function derLength(bytes: Buffer): number {
  const first = bytes.readUInt8(1)
  if (first < 0x80) return 2 + first
  const digits = first - 0x80
  return 2 + digits + bytes.readUIntBE(2, digits)
}
