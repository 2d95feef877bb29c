import { createPrivateKey } from 'node:crypto'
import { RpcError } from '#rpc/errors'
import { derive } from './derivation.ts'
import { keyError } from './errors.ts'
import { fromKeyObject, type PrivateKey } from './private-key.ts'

/** PKCS#8's names for ways of encryption that OpenSSL no longer opens begin like this one, which it does. */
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

/** What OpenSSL reports for a wrong passphrase is, once in a while, the same as for a damaged file. */
function failureOf({ code }: NodeJS.ErrnoException, text: string, body: Buffer): RpcError {
  // The older form has nothing that shows where it should end.
  if (!text.includes('BEGIN ENCRYPTED ')) return keyError('KEY_PASSPHRASE_WRONG')
  if (body.length !== derLength(body)) return keyError('KEY_PARSE_FAILED')
  if (code === 'ERR_OSSL_UNSUPPORTED' && !body.includes(CURRENT_ENCRYPTION)) {
    return new RpcError('KEY_UNSUPPORTED', 'The key is encrypted in a way that is no longer in use')
  }
  return keyError('KEY_PASSPHRASE_WRONG')
}

/** How long the whole is, by its own first bytes. */
function derLength(bytes: Buffer): number {
  const first = bytes.readUInt8(1)
  if (first < 0x80) return 2 + first
  const digits = first - 0x80
  return 2 + digits + bytes.readUIntBE(2, digits)
}
