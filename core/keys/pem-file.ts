import { createPrivateKey } from 'node:crypto'
import { RpcError } from '#rpc/errors'
import { derive } from './derivation.ts'
import { keyError } from './errors.ts'
import { fromKeyObject, type PrivateKey } from './private-key.ts'

/** The prefix of the PKCS#8 encryption schemes that OpenSSL still supports (PBES2). */
const CURRENT_ENCRYPTION = Buffer.from('2a864886f70d01050d', 'hex')

export function isEncryptedPem(text: string): boolean {
  return /^(?:-----BEGIN ENCRYPTED |Proc-Type: 4,ENCRYPTED)/m.test(text)
}

export async function openPemFile(text: string, body: Buffer, passphrase: string | undefined): Promise<PrivateKey> {
  if (!isEncryptedPem(text)) return fromKeyObject(createPrivateKey(text))
  if (!passphrase) throw keyError('KEY_PASSPHRASE_REQUIRED')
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

/** The total length, according to the DER header. */
function derLength(bytes: Buffer): number {
  const first = bytes.readUInt8(1)
  if (first < 0x80) return 2 + first
  const digits = first - 0x80
  return 2 + digits + bytes.readUIntBE(2, digits)
}
