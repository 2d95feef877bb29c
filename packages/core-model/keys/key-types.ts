import { z } from 'zod'

/** The types of keys that consist of a file. */
export const KeyType = z.enum([
  'ed25519',
  'ecdsa-p256',
  'ecdsa-p384',
  'ecdsa-p521',
  'rsa',
  'sk-ed25519',
  'sk-ecdsa-p256',
])
export type KeyType = z.infer<typeof KeyType>

export const CertType = z.enum(['user', 'host'])

/** An unsigned 64-bit integer in decimal, which a JSON number cannot represent. */
export const CertSerial = z.string().regex(/^\d{1,20}$/)

export const CertInfo = z.object({
  certType: CertType,
  keyId: z.string(),
  serial: CertSerial,
  principals: z.array(z.string()),
  validAfter: z.int().min(0),
  /** 0 means no expiry. */
  validBefore: z.int().min(0),
  caFingerprintSha256: z.string(),
  publicKeyFingerprintSha256: z.string(),
  criticalOptions: z.record(z.string(), z.string()),
  extensions: z.array(z.string()),
  expired: z.boolean(),
})
export type CertInfo = z.infer<typeof CertInfo>
