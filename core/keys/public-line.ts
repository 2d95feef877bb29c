import { type Certificate, isCertificateType, readCertificate } from '../ssh/certificate.ts'
import { sshString } from '../ssh/wire.ts'
import { keyError, parsing } from './errors.ts'
import { keyFacts } from './key-types.ts'

export interface PublicLine {
  blob: Buffer
  comment: string
}

/** Parses a line of authorized_keys without options. */
export function readPublicLine(text: string): PublicLine {
  const line = readLine(text)
  parsing(() => keyFacts(line.blob))
  return line
}

/** Parses the content of a "-cert.pub" file. */
export function readCertificateLine(text: string): Certificate {
  const { type, blob } = readLine(text)
  if (!isCertificateType(type)) throw keyError('KEY_PARSE_FAILED')
  return parsing(() => readCertificate(blob))
}

function readLine(text: string): PublicLine & { type: string } {
  const [type = '', body = '', ...words] = text
    .trim()
    .split(/[\r\n]/, 1)[0]!
    .split(/\s+/)
  const blob = Buffer.from(body, 'base64')
  // The encoded key repeats the type.
  const name = sshString(type)
  if (type === '' || !blob.subarray(0, name.length).equals(name)) throw keyError('KEY_PARSE_FAILED')
  return { type, blob, comment: words.join(' ') }
}
