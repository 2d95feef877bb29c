import { hash } from 'node:crypto'
import { z } from 'zod'
import { boundedText } from '#core-model/text/bounded-text'
import { canonicalJson } from '#core-model/canonical-json'
import { SIGNED_DOMAINS } from '../labels.ts'
import { CryptoError, type CryptoProvider } from '../provider.ts'
import { isFingerprint, isUuid, sortedBy } from './fields.ts'
import { byVault, byVersion } from './shared-rows.ts'
import { openBody, signBody, type SignedBody } from './signed-body.ts'
import { normalizePolicy, type TeamStatementV3 } from './statement-v3.ts'

export const ATTESTATION_MAX_BYTES = 4096

const Uuid = z.custom<string>(isUuid)
const Hash = z.custom<string>(isFingerprint)
const Positive = z.int().min(1)
const Count = z.int().min(0)
const ShortText = boundedText(64).min(1)
const some = <T extends z.ZodType>(row: T) => z.array(row).min(1).max(64).optional()

/**
 * A device's signed report about the team statement that it applies. No field has a default, because the exact bytes
 * are signed.
 */
export const PolicyAttestation = z.object({
  v: z.literal(1),
  teamId: Uuid,
  userId: Uuid,
  deviceId: boundedText(128).min(1),
  // The statement that the device applies:
  epoch: Positive,
  statementHash: Hash,
  catalogue: Positive,
  policyHash: Hash,
  appVersion: ShortText,
  platform: z.enum(['desktop', 'mobile']),
  at: Count,
  /** How the device applies each policy that the application enforces. */
  applied: z.record(ShortText, z.enum(['applied', 'unsupported', 'gated', 'pending'])),
  /** Whether the device meets each security requirement of the policy. */
  gates: z.record(ShortText, z.boolean()),
  /** Whether the policy that the server enforces differs from the signed one. */
  serverMismatch: z.boolean(),
  /** Statements that this device refused and a later one replaced. */
  overruled: some(z.object({ epoch: Positive, signerId: Uuid, code: ShortText })),
  /** Sealed keys that did not match their commitment, although their sender had signed them. */
  badEnvelopes: some(z.object({ vaultId: Uuid, k: Positive, senderId: Uuid })),
  /** Signed key versions that the device does not have. */
  keyMissing: some(z.object({ vaultId: Uuid, k: Positive })),
  splitView: z.literal(true).optional(),
  ownerVerified: z.boolean(),
  unverifiedMembers: Count,
})
export type PolicyAttestation = z.infer<typeof PolicyAttestation>

/** A hash of the policy that the device applies. */
export function policyHash(statement: TeamStatementV3): string {
  return hash('sha256', canonicalJson(normalizePolicy(statement.policy)))
}

export function normalizeAttestation(attestation: PolicyAttestation): PolicyAttestation {
  const { overruled, badEnvelopes, keyMissing } = attestation
  return {
    ...attestation,
    overruled: overruled?.length
      ? sortedBy(
          overruled,
          (row) => row.epoch,
          (row) => row.signerId,
        )
      : undefined,
    badEnvelopes: badEnvelopes?.length ? sortedBy(badEnvelopes, byVault, byVersion, (row) => row.senderId) : undefined,
    keyMissing: keyMissing?.length ? sortedBy(keyMissing, byVault, byVersion) : undefined,
  }
}

export function decodeAttestation(raw: unknown): PolicyAttestation {
  const { data } = PolicyAttestation.safeParse(raw)
  if (!data) throw new CryptoError('CRYPTO_BAD_SIGNATURE', 'Attestation is malformed')
  return normalizeAttestation(data)
}

export function signPolicyAttestation(
  provider: CryptoProvider,
  attestation: PolicyAttestation,
  signSk: Uint8Array,
): SignedBody {
  const value = decodeAttestation(normalizeAttestation(attestation))
  return signBody(provider, SIGNED_DOMAINS.attestation, value, signSk, ATTESTATION_MAX_BYTES)
}

export function openPolicyAttestation(
  provider: CryptoProvider,
  signed: SignedBody,
  signPk: Uint8Array,
): PolicyAttestation {
  return openBody(provider, SIGNED_DOMAINS.attestation, signed, signPk, ATTESTATION_MAX_BYTES, decodeAttestation)
}
