import type { ComplianceStatus } from '#core-model/account/team-reports'
import { DAY_MS } from '#core-model/expiry'
import { compareSemver, isSemver } from '#core-model/semver'
import type { PolicyAttestation } from '#crypto/statements/attestation'

/** The first version that sends attestations. */
const FIRST_ATTESTING_VERSION = '0.1.0-alpha.53'
const STALE_AFTER_MS = { desktop: 2 * DAY_MS, mobile: 7 * DAY_MS }

/** The team's verified chain, by which its devices are judged. */
export interface Judge {
  now: number
  head: { epoch: number; hash: string; policyHash: string }
  /** Nothing for an epoch that the chain does not have. */
  hashAt: (epoch: number) => string | undefined
}

/** How a device stands with what its team has signed. `appVersion`: what it last told the server. */
export function complianceStatus(
  attestation: PolicyAttestation | null,
  appVersion: string | null,
  { now, head, hashAt }: Judge,
): ComplianceStatus {
  if (!attestation) {
    const couldAttest = isSemver(appVersion) && compareSemver(appVersion, FIRST_ATTESTING_VERSION) >= 0
    return couldAttest ? 'stale' : 'noE1'
  }
  const { epoch, statementHash, splitView, overruled, applied, gates, serverMismatch } = attestation
  const known = epoch === head.epoch ? head.hash : hashAt(epoch)
  if (splitView || (known !== undefined && known !== statementHash)) return 'splitView'
  if (overruled) return 'overruled'
  if (isStale(attestation, now)) return 'stale'
  if (epoch < head.epoch) return 'behind'
  const isUnmet = Object.values(applied).some((state) => state === 'unsupported' || state === 'gated')
  const isOther = serverMismatch || attestation.policyHash !== head.policyHash
  return isUnmet || isOther || Object.values(gates).includes(false) ? 'nonCompliant' : 'compliant'
}

/** The device should have been heard of again by now. */
export function isStale({ at, platform }: PolicyAttestation, now: number): boolean {
  return now - at > STALE_AFTER_MS[platform]
}
