import { z } from 'zod'
import { Base, Id, Ts } from '../base.ts'
import { boundedText } from '../text/bounded-text.ts'
import { CertSerial, CertType, KeyType } from './key-types.ts'

const Label = boundedText(256).min(1)

export const Identity = Base.extend({
  type: z.literal('identity'),
  label: Label,
  username: boundedText(256),
  password: boundedText(4096).nullable(),
  keyId: Id.nullable(),
})
export type Identity = z.infer<typeof Identity>

export const SshKey = Base.extend({
  type: z.literal('key'),
  label: Label,
  keyType: z.enum([...KeyType.options, 'hardware']),
  bits: z.int(),
  /** Empty for a hardware key. */
  privateKey: boundedText(65_536),
  publicKey: boundedText(65_536),
  fingerprintSha256: boundedText(256),
  comment: boundedText(65_536),
  encrypted: z.boolean(),
  /** If null, the passphrase is asked for each time. */
  passphrase: boundedText(65_536).nullable(),
  source: z.enum(['generated', 'imported']),
  hardware: z
    .object({
      provider: boundedText(4096),
      handle: boundedText(65_536),
      sk: z.object({ application: boundedText(4096), flags: z.int(), keyHandle: boundedText(65_536) }).optional(),
    })
    .optional(),
  /** If set, the key is a certificate authority that signs on this device. */
  ca: z
    .object({
      maxValiditySec: z
        .int()
        .min(60)
        .max(366 * 86_400),
      lastSerial: CertSerial,
      lastIssuedAt: z.number().optional(),
      lastIssuedSerial: CertSerial.optional(),
    })
    .optional(),
  /** The step-ca server from which the key gets short-lived certificates. */
  stepCa: z
    .object({
      url: boundedText(2048).min(1),
      rootFingerprint: z.string().regex(/^[0-9a-f]{64}$/),
      provisioner: boundedText(256).min(1),
      provisionerType: z.enum(['JWK', 'OIDC']),
      principals: z.array(boundedText(255).min(1)).min(1).max(256),
    })
    .optional(),
})
export type SshKey = z.infer<typeof SshKey>

export const Certificate = Base.extend({
  type: z.literal('certificate'),
  keyId: Id,
  certificate: boundedText(65_536),
  certType: CertType,
  principals: z.array(boundedText(4096)).max(256),
  validAfter: Ts,
  /** 0 means no expiry. */
  validBefore: Ts,
  keyIdField: boundedText(4096),
  serial: boundedText(256),
  caFingerprintSha256: boundedText(256),
})
export type Certificate = z.infer<typeof Certificate>

/** Where the login of a host is sent. */
export const LoginPlace = z.object({
  address: boundedText(4096),
  port: z.number(),
  proxy: boundedText(65_536).nullable(),
  /** The id and address of each jump host. */
  chain: z.array(boundedText(4096)).max(256),
})
export type LoginPlace = z.infer<typeof LoginPlace>

/** The person's own login for a host in a shared vault. Stored in the personal vault. */
export const PersonalCredential = Base.extend({
  type: z.literal('personal_credential'),
  targetHostId: Id,
  /** The vault of the host, if it is a shared one. Records of earlier versions lack it. */
  targetVaultId: Id.optional().catch(undefined),
  username: boundedText(4096).nullish(),
  password: boundedText(65_536).nullish(),
  keyId: Id.nullish(),
  identityId: Id.nullish(),
  /** The login is sent nowhere else without a question. Records of earlier versions lack it until they are used. */
  savedFor: LoginPlace.optional(),
})
export type PersonalCredential = z.infer<typeof PersonalCredential>

/** A certificate that was signed by an authority in a shared vault. */
export const CaIssued = Base.extend({
  type: z.literal('ca_issued'),
  caKeyId: Id,
  serial: CertSerial,
  certType: CertType,
  principals: z.array(boundedText(4096)).max(256),
  validAfter: z.number(),
  validBefore: z.number(),
  subjectFingerprintSha256: boundedText(256),
  keyIdField: boundedText(4096),
  signedAt: z.number(),
  device: boundedText(4096),
})
export type CaIssued = z.infer<typeof CaIssued>
