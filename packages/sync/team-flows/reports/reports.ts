/*
 * Gathers the facts for the reports in one pass and hands them to `buildReports`. The verified
 * head is fixed first, then the server's answers are fetched, and the chain is read up to that
 * same head. Attestations pass through `openAttestations`, which drops those that do not fit the
 * signed member list, and then `newestOf`, which leaves one for each device.
 */
import { internalError } from '#core-model/errors'
import { createLogger } from '#core-model/logger'
import type { ReportId, TeamReport } from '#core-model/account/team-reports'
import type { TeamAttestationWire } from '#contract/api/team-chain'
import { indexBy } from '#crypto/checker/compare'
import { byUser } from '#crypto/statements/shared-rows'
import { openPolicyAttestation, type PolicyAttestation, policyHash } from '#crypto/statements/attestation'
import type { TeamStatementV3 } from '#crypto/statements/statement-v3'
import { toVelmarchError } from '../../client/errors.ts'
import { appliedPolicy } from '../../team-trust/device-policy.ts'
import { fingerprintOf } from '../../team-trust/member-keys.ts'
import type { TrustState } from '../../team-trust/state.ts'
import { buildReports } from './build.ts'
import { digestChain, verifiedChain } from './chain.ts'
import { deviceKey } from './facts.ts'

const logger = createLogger('core-sync')

/**
 * Builds reports that compare what this device has verified about a team with what the server and the members' devices
 * report.
 */
export async function teamReports(state: TrustState, teamId: string, ids?: readonly ReportId[]): Promise<TeamReport[]> {
  await state.load()
  const verified = state.headV3(teamId)
  if (!verified) throw internalError('VALIDATION', 'Reports need a team on statement version 3')
  const { statement: head, hash } = verified
  const { now, userId, ports } = state
  const team = { params: { id: teamId } }
  // If one of these requests fails, the whole call fails. The answers may be newer than `head`,
  // which was read before them.
  const [server, status, { attestations }] = await Promise.all([
    ports.api['teams.reportData.get'](team),
    ports.api['teams.chain.get'](team),
    ports.api['teams.attestations.list'](team),
  ])
  const chain = await digestChain(verifiedChain(state, head), now)
  // A comparison only counts while its fingerprint equals the signed one, so a member whose key
  // has changed since then is no longer in `verified`.
  const compared = await state.verifiedKeys()
  // Entries without a time drop out: null, 500 and 300 give 300. With nothing left the result is
  // null, because `Math.min()` of no values would be Infinity.
  const waiting = appliedPolicy(state, teamId).flatMap(({ pendingUntil }) => pendingUntil ?? [])
  const hashes = new Map(state.record(teamId).hashes)
  const facts = {
    now,
    userId,
    head,
    chain,
    server,
    status,
    verified: new Set(head.members.filter((member) => compared[member.userId] === member.fp).map(byUser)),
    pendingUntil: waiting.length > 0 ? Math.min(...waiting) : null,
    criteria: {
      now,
      head: { epoch: head.epoch, hash, policyHash: policyHash(head) },
      hashAt: (epoch: number) => hashes.get(epoch),
      // Undefined for an epoch that is not among the steps of the digest.
      signedAt: (epoch: number) => chain.steps.find((step) => step.epoch === epoch)?.issuedAt,
    },
    attestations: newestOf(await openAttestations(state, head, attestations)),
    devices: indexBy(server.devices, deviceKey),
  }
  return buildReports(facts, ids)
}

/** Verifies each attestation with the key that the team has signed for its member. */
async function openAttestations(
  state: TrustState,
  { teamId, members }: TeamStatementV3,
  listed: readonly TeamAttestationWire[],
): Promise<PolicyAttestation[]> {
  const signed = indexBy(members, byUser)
  const opened: PolicyAttestation[] = []
  for (const { userId, ...attestation } of listed) {
    const member = signed.get(userId)
    // The server may list attestations of people who are not in the signed statement; these are
    // ignored.
    if (!member) continue
    // The key lookup is inside the `try` too, so one failing member costs only their own
    // attestation and not the reports.
    try {
      const keys = await state.keys.of(userId)
      // The signature proves nothing unless the key is the one the team signed, so this comes
      // before opening.
      if (fingerprintOf(keys) !== member.fp) continue
      const body = openPolicyAttestation(state.ports.crypto, attestation, keys.signPk)
      // A valid signature is not enough: the signed body must also name this member and this team,
      // or an attestation made for another team would count here.
      if (body.userId === userId && body.teamId === teamId) opened.push(body)
    } catch (error) {
      logger.warn('an attestation does not verify', { teamId, userId, code: toVelmarchError(error).code })
    }
  }
  return opened
}

function newestOf(attestations: readonly PolicyAttestation[]): Map<string, PolicyAttestation> {
  const newest = new Map<string, PolicyAttestation>()
  for (const attestation of attestations) {
    const key = deviceKey(attestation)
    const known = newest.get(key)
    // The signed time decides, not the order of the list. At equal times the first one stays.
    if (!known || attestation.at > known.at) newest.set(key, attestation)
  }
  return newest
}
