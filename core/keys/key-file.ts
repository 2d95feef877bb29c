import { RpcError } from '#rpc/errors'
import type { KeyFormat } from '#rpc/types'
import { asParseFailure, keyError, parsing } from './errors.ts'
import { readOpenSshFile } from './openssh-file.ts'
import { isEncryptedPem, openPemFile } from './pem-file.ts'
import { hasMatchingHalves, type PrivateKey } from './private-key.ts'
import { isPuttyFile, readPuttyFile } from './putty-file.ts'

export interface KeyFile {
  format: KeyFormat
  isEncrypted: boolean
  /** The public key, if the file reveals it without the passphrase. */
  blob?: Buffer
  /** Rejects with an error kind that says whether the passphrase is missing or wrong. */
  open: (passphrase?: string) => Promise<PrivateKey>
}

/** By the label in the file's first line. */
const FORMATS: Record<string, KeyFormat> = {
  'OPENSSH PRIVATE KEY': 'openssh',
  'RSA PRIVATE KEY': 'pkcs1',
  'EC PRIVATE KEY': 'sec1',
  'PRIVATE KEY': 'pkcs8',
  'ENCRYPTED PRIVATE KEY': 'pkcs8',
}

/** Reads a private key file of any format, as far as possible without its passphrase. */
export function readKeyFile(text: string): KeyFile {
  const file = parsing(() => (isPuttyFile(text) ? readPuttyFile(text) : readArmoured(text)))
  return {
    ...file,
    async open(passphrase) {
      try {
        const key = await file.open(passphrase)
        if (!hasMatchingHalves(key)) throw keyError('KEY_PARSE_FAILED')
        return key
      } catch (error) {
        throw asParseFailure(error)
      }
    },
  }
}

function readArmoured(text: string): KeyFile {
  const begin = /-----BEGIN ((?:[A-Z0-9]+ )*PRIVATE KEY)-----/.exec(text)
  const label = begin?.[1] ?? ''
  const end = begin ? text.indexOf(`-----END ${label}-----`, begin.index) : -1
  if (!begin || end < 0) throw keyError('KEY_PARSE_FAILED')
  const format = FORMATS[label]
  if (!format) throw new RpcError('KEY_UNSUPPORTED', `A key file of the kind ${label} is not supported`)
  const content = text.slice(begin.index + begin[0].length, end)
  // Older files have headers, which end with an empty line.
  const body = Buffer.from(content.slice(content.search(/\n\r?\n/) + 1), 'base64')
  if (format === 'openssh') return { format, ...readOpenSshFile(body) }
  const whole = `${begin[0]}${content}-----END ${label}-----\n`
  return {
    format,
    isEncrypted: isEncryptedPem(whole),
    open: (passphrase) => openPemFile(whole, body, passphrase),
  }
}
