import type { ComplianceStatus } from '#core-model/account/team-reports'
import { DAY_MS, HOUR_MS } from '#core-model/expiry'
import { compareSemver, isSemver } from '#core-model/semver'
import type { PolicyAttestation } from '#crypto/statements/attestation'

/** The first version of the application that sends attestations. */
const FIRST_ATTESTING_VERSION = '0.1.0-alpha.53'
/**
 * A device reads the newest statement before it reports, so only one that was signed at the same moment can be missing.
 * The rest is for clocks that differ.
 */
const WITHHELD_AFTER_MS = 2 * HOUR_MS
const STALE_AFTER_MS = { desktop: 2 * DAY_MS, mobile: 7 * DAY_MS }

/** What devices are compared with, from the verified statements of the team. */
export interface ComplianceCriteria {
  now: number
  head: { epoch: number; hash: string; policyHash: string }
  /** Undefined if the chain has no such epoch. */
  hashAt: (epoch: number) => string | undefined
  signedAt: (epoch: number) => number | undefined
}

/** Whether a device applies what its team has signed. `appVersion` is the one that it last reported to the server. */
export function complianceStatus(
  attestation: PolicyAttestation | null,
  appVersion: string | null,
  { now, head, hashAt, signedAt }: ComplianceCriteria,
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
  // Since then, the server may have hidden that somebody was removed.
  if (epoch < head.epoch)
    return attestation.at - (signedAt(epoch + 1) ?? now) > WITHHELD_AFTER_MS ? 'withheld' : 'behind'
  const isUnmet = Object.values(applied).some((state) => state === 'unsupported' || state === 'gated')
  const isOther = serverMismatch || attestation.policyHash !== head.policyHash
  return isUnmet || isOther || Object.values(gates).includes(false) ? 'nonCompliant' : 'compliant'
}

/** Whether the device should have sent another report by now. */
export function isStale({ at, platform }: PolicyAttestation, now: number): boolean {
  return now - at > STALE_AFTER_MS[platform]
}
