import { utf8 } from '../bytes.ts'
import { addressBytes, isValidIPv4, isValidIPv6 } from '../hosts/host-address.ts'

export const CA_DEFAULT_VALIDITY_SEC = 8 * 3600
export const CA_MIN_VALIDITY_SEC = 60
export const CA_MAX_VALIDITY_SEC = 366 * 86_400
/** A certificate is valid from this long before its creation, for hosts whose clocks are slow. */
export const CA_CLOCK_SKEW_MS = 60_000
/** How many records of issued certificates are kept for each authority, and how long after their expiry. */
export const CA_ISSUED_MAX = 500
export const CA_ISSUED_KEEP_AFTER_END_MS = 30 * 86_400_000

/** The permissions that a user certificate can include. */
export const CERT_EXTENSIONS: readonly string[] = [
  'permit-X11-forwarding',
  'permit-agent-forwarding',
  'permit-port-forwarding',
  'permit-pty',
  'permit-user-rc',
]

export interface CertSignFields {
  certType: 'user' | 'host'
  principals: string[]
  validitySec: number
  /** The longest validity that this authority grants. */
  maxValiditySec: number
  keyId: string
  forceCommand: string
  /** Addresses and ranges, separated by commas. */
  sourceAddress: string
  extensions: string[]
}

type CertFault = 'Principals' | 'Validity' | 'KeyId' | 'ForceCommand' | 'SourceAddress' | 'Extensions' | 'HostOptions'

export type CertSignErrors = Partial<
  Record<
    'principals' | 'validity' | 'keyId' | 'forceCommand' | 'sourceAddress' | 'extensions',
    `forms:errors.cert${CertFault}`
  >
>

/** The text keys of the errors, by field. Empty if the certificate can be signed. */
export function validateCertSign(fields: CertSignFields): CertSignErrors {
  const { principals, validitySec, keyId, forceCommand, sourceAddress, extensions } = fields
  const isHost = fields.certType === 'host'
  const errors: CertSignErrors = {}
  if (principals.length < 1 || principals.length > 256 || !principals.every(isPrincipal))
    errors.principals = 'forms:errors.certPrincipals'
  const longest = Math.min(fields.maxValiditySec, CA_MAX_VALIDITY_SEC)
  if (!(validitySec >= CA_MIN_VALIDITY_SEC && validitySec <= longest)) errors.validity = 'forms:errors.certValidity'
  if (utf8(keyId).length > 256 || MISLEADING.test(keyId)) errors.keyId = 'forms:errors.certKeyId'

  if (isHost) {
    const hostOptions = 'forms:errors.certHostOptions'
    if (forceCommand !== '') errors.forceCommand = hostOptions
    if (sourceAddress !== '') errors.sourceAddress = hostOptions
    if (extensions.length > 0) errors.extensions = hostOptions
    return errors
  }
  if (forceCommand.length > 4096 || /[\0\r\n]/.test(forceCommand)) errors.forceCommand = 'forms:errors.certForceCommand'
  const sources = sourceAddress === '' ? [] : sourceAddress.split(',')
  if (sources.length > 64 || !sources.every(isAddressOrCidr)) errors.sourceAddress = 'forms:errors.certSourceAddress'
  if (!extensions.every((extension) => CERT_EXTENSIONS.includes(extension)))
    errors.extensions = 'forms:errors.certExtensions'
  return errors
}

/** Whether this is an address, or a range without address bits outside its mask. */
export function isAddressOrCidr(item: string): boolean {
  const [address = '', mask, ...more] = item.split('/')
  if (more.length > 0 || address.includes('%') || !(isValidIPv4(address) || isValidIPv6(address))) return false
  if (mask === undefined) return true
  const bytes = addressBytes(address)
  const bits = /^\d{1,3}$/.test(mask) ? Number(mask) : Infinity
  return (
    bits <= bytes.length * 8 &&
    bytes.every((byte, i) => (byte & (0xff >> Math.min(8, Math.max(0, bits - 8 * i)))) === 0)
  )
}

/** A random 64-bit serial number in decimal, never 0. `randomBytes` must be a secure source. */
export function randomCertSerial(randomBytes: (count: number) => Uint8Array): string {
  for (;;) {
    const bytes = randomBytes(8)
    if (bytes.length !== 8) throw new Error('The random source gave the wrong number of bytes')
    const serial = bytes.reduce((number, byte) => (number << 8n) | BigInt(byte), 0n)
    if (serial !== 0n) return String(serial)
  }
}

/** Normalizes the usual notations to 64 hexadecimal digits. Null if the text is not a fingerprint. */
export function normalizeRootFingerprint(raw: string): string | null {
  const digits = raw.replace(/[:\s]/g, '').toLowerCase()
  return /^[0-9a-f]{64}$/.test(digits) ? digits : null
}

/** http is allowed only for an authority on this machine. */
export function isStepCaUrl(raw: string): boolean {
  const url = URL.parse(raw.trim())
  if (!url || url.username || url.password || /[?#]/.test(raw)) return false
  return url.protocol === 'https:' || (url.protocol === 'http:' && LOOPBACK.includes(url.hostname))
}

const LOOPBACK = ['localhost', '127.0.0.1', '[::1]']
/** Control characters, and characters that change how the surrounding text is displayed. */
const MISLEADING = /[\u0000-\u001f\u007f-\u009f\u061c\u200e\u200f\u202a-\u202e\u2066-\u2069]/

function isPrincipal(name: string): boolean {
  return name !== '' && utf8(name).length <= 255 && !MISLEADING.test(name) && !/[ ,]/.test(name)
}
