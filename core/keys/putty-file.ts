import { argon2, createDecipheriv, createHash, createHmac } from 'node:crypto'
import { promisify } from 'node:util'
import { RpcError } from '#rpc/errors'
import { isCertificateType, readCertificate } from '../ssh/certificate.ts'
import { SshReader, sshString } from '../ssh/wire.ts'
import { keyError } from './errors.ts'
import { type PrivateKey, readFields } from './private-key.ts'

/** PuTTY itself uses 8 MiB and 0.1 seconds. An imported file that demands more than this could freeze the computer. */
const MOST_MEMORY_KIB = 1024 * 1024
const MOST_MEMORY_TIMES_PASSES = 64 * MOST_MEMORY_KIB

type Headers = (name: string) => string

export interface PuttyFile {
  format: 'ppk2' | 'ppk3'
  isEncrypted: boolean
  /** The public key, which can be read without the passphrase. */
  blob: Buffer
  open: (passphrase: string | undefined) => Promise<PrivateKey>
}

export function isPuttyFile(text: string): boolean {
  return /^\s*PuTTY-User-Key-File-/.test(text)
}

export function readPuttyFile(text: string): PuttyFile {
  const headers = readHeaders(text)
  const format = headers.has('PuTTY-User-Key-File-3') ? 'ppk3' : 'ppk2'
  const header: Headers = (name) => {
    const value = headers.get(name)
    if (value === undefined) throw keyError('KEY_PARSE_FAILED')
    return value
  }
  const type = header(`PuTTY-User-Key-File-${format.at(-1)}`)
  const [encryption, comment] = [header('Encryption'), header('Comment')]
  if (!['none', 'aes256-cbc'].includes(encryption)) {
    throw new RpcError('KEY_UNSUPPORTED', `The key is encrypted with ${encryption}`)
  }
  const isEncrypted = encryption !== 'none'
  const publicHalf = Buffer.from(header('Public-Lines'), 'base64')
  const isCertified = isCertificateType(new SshReader(publicHalf).text())
  const blob = isCertified ? readCertificate(publicHalf).publicKey : publicHalf
  return {
    format,
    isEncrypted,
    blob,
    async open(passphrase) {
      if (isEncrypted && !passphrase) throw keyError('KEY_PASSPHRASE_REQUIRED')
      const secrets = await (format === 'ppk3' ? deriveNew : deriveOld)(header, isEncrypted ? passphrase! : '')
      let privateHalf = Buffer.from(header('Private-Lines'), 'base64')
      if (isEncrypted) {
        const decipher = createDecipheriv('aes-256-cbc', secrets.key, secrets.iv).setAutoPadding(false)
        privateHalf = Buffer.concat([decipher.update(privateHalf), decipher.final()])
      }
      const macWith = (signedComment: string | Buffer): string => {
        const signed = Buffer.concat([type, encryption, signedComment, publicHalf, privateHalf].map(sshString))
        return createHmac(secrets.macHash, secrets.macKey).update(signed).digest('hex')
      }
      // On Windows, PuTTYgen signs the comment in the system's encoding, which has one byte for each umlaut.
      const macs = [comment, Buffer.from(comment, 'latin1')].map(macWith)
      if (!macs.includes(header('Private-MAC').toLowerCase())) {
        throw keyError(isEncrypted ? 'KEY_PASSPHRASE_WRONG' : 'KEY_PARSE_FAILED')
      }
      return { ...joinHalves(blob, privateHalf), comment }
    },
  }
}

/** Parses "Name: value" lines. If a name ends with "Lines", its value is the lines that follow, joined. */
function readHeaders(text: string): Map<string, string> {
  const lines = text.trim().split(/\r\n?|\n/)
  const headers = new Map<string, string>()
  for (let index = 0; index < lines.length; index++) {
    const line = lines[index]!
    const colon = line.indexOf(':')
    const [name, value] = [line.slice(0, colon), line.slice(colon + 2)]
    const count = name.endsWith('-Lines') ? Number(value) : 0
    headers.set(name, count > 0 ? lines.slice(index + 1, index + 1 + count).join('') : value)
    index += count
  }
  return headers
}

interface Secrets {
  key: Uint8Array
  iv: Uint8Array
  macHash: string
  macKey: Uint8Array
}

async function deriveOld(_header: Headers, passphrase: string): Promise<Secrets> {
  const sha1 = (...parts: (string | Buffer)[]): Buffer =>
    createHash('sha1')
      .update(Buffer.concat(parts.map((part) => Buffer.from(part))))
      .digest()
  const key = Buffer.concat([0, 1].map((count) => sha1(Buffer.of(0, 0, 0, count), passphrase))).subarray(0, 32)
  return { key, iv: Buffer.alloc(16), macHash: 'sha1', macKey: sha1('putty-private-key-file-mac-key', passphrase) }
}

async function deriveNew(header: Headers, passphrase: string): Promise<Secrets> {
  if (passphrase === '') return { key: Buffer.of(), iv: Buffer.of(), macHash: 'sha256', macKey: Buffer.of() }
  const number = (name: string): number => Number(header(`Argon2-${name}`))
  const [memory, passes, parallelism] = [number('Memory'), number('Passes'), number('Parallelism')]
  if (memory > MOST_MEMORY_KIB || memory * passes > MOST_MEMORY_TIMES_PASSES) {
    throw new RpcError('KEY_UNSUPPORTED', 'The key takes too much memory or time to open')
  }
  const algorithm = (['argon2id', 'argon2i', 'argon2d'] as const).find(
    (name) => name === header('Key-Derivation').toLowerCase(),
  )
  if (!algorithm) throw keyError('KEY_PARSE_FAILED')
  const bytes = await promisify(argon2)(algorithm, {
    message: passphrase,
    nonce: Buffer.from(header('Argon2-Salt'), 'hex'),
    memory,
    passes,
    parallelism,
    tagLength: 80,
  })
  return { key: bytes.subarray(0, 32), iv: bytes.subarray(32, 48), macHash: 'sha256', macKey: bytes.subarray(48) }
}

/** PuTTY stores the public and the private numbers separately; OpenSSH's order mixes them. */
function joinHalves(publicHalf: Buffer, privateHalf: Buffer): Pick<PrivateKey, 'fields' | 'blob'> {
  const [open, secret] = [new SshReader(publicHalf), new SshReader(privateHalf)]
  const type = open.text()
  const strings = ((): Buffer[] => {
    if (type === 'ssh-rsa') {
      const [e, n] = [open.string(), open.string()]
      const [d, p, q, inverse] = [secret.string(), secret.string(), secret.string(), secret.string()]
      return [n, e, d, inverse, p, q]
    }
    if (type === 'ssh-ed25519') {
      const key = open.string()
      // Stored as a little-endian number, so trailing zeros are missing.
      const seed = Buffer.alloc(32)
      secret.string().copy(seed)
      return [key, Buffer.concat([seed, key])]
    }
    return [open.string(), open.string(), secret.string()]
  })()
  return readFields(new SshReader(Buffer.concat([type, ...strings].map(sshString))))
}
