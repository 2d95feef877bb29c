/*
 * Pure functions that turn fields of key and certificate records into a label, a yes or no, a file
 * name or a status. They share no state, and `certStatus` takes the time as an argument, so the
 * result depends on the arguments alone.
 */
import type { EntityView } from '#contract/ipc/views/entities'

export type KeyView = EntityView<'key'>
export type IdentityView = EntityView<'identity'>
export type CertificateView = EntityView<'certificate'>

export const CERT_EXPIRY_WARNING_MS = 7 * 86_400_000

/** Names of algorithms, which are not translated. */
const TYPE_LABELS: Record<KeyView['keyType'], string> = {
  ed25519: 'Ed25519',
  rsa: 'RSA',
  'ecdsa-p256': 'ECDSA P-256',
  'ecdsa-p384': 'ECDSA P-384',
  'ecdsa-p521': 'ECDSA P-521',
  'sk-ed25519': 'Ed25519 security key',
  'sk-ecdsa-p256': 'ECDSA P-256 security key',
  hardware: 'Hardware key',
}

/**
 * An RSA key with 4096 bits gives `RSA 4096`; with 0 bits it falls back to the plain `RSA`.
 */
export function keyTypeLabel({ keyType, bits }: Pick<KeyView, 'keyType' | 'bits'>): string {
  return keyType === 'rsa' && bits > 0 ? `RSA ${bits}` : TYPE_LABELS[keyType]
}

export const hasPublicKey = ({ publicKey }: Pick<KeyView, 'publicKey'>): boolean => publicKey.trim() !== ''

export const isSecurityKeyType = (type: string): boolean => type.startsWith('sk-')

/** The label as a file name that is neither hidden nor a path. */
export const keyFileBaseName = (label: string): string => label.replace(/[^\w.-]+/g, '_').replace(/^[._]+/, '') || 'key'

export function certStatus(validBefore: number, now: number): 'valid' | 'expiring' | 'expired' {
  // Zero means no end, so it must be caught here, or the next line would call it expired.
  if (validBefore === 0 || validBefore - now > CERT_EXPIRY_WARNING_MS) return 'valid'
  return validBefore <= now ? 'expired' : 'expiring'
}
