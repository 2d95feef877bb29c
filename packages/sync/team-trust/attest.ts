/*
 * Builds a signed report for each team on version 3 and posts it, unless the same was said
 * recently. What was last sent, and when, is kept per user in the store's meta, and each new
 * report is compared with it as canonical JSON. A report passes from reportOf through fitted,
 * which shortens it, to the signature. One team's failure is logged and does not stop the others.
 */
import { z } from 'zod'
import { canonicalJson } from '#core-model/canonical-json'
import { DAY_MS, HOUR_MS, MINUTE_MS } from '#core-model/expiry'
import { createLogger } from '#core-model/logger'
import { ROWS } from '#core-model/policy/policy-catalogue'
import type { TrustedStatement } from '#crypto/checker/accept'
import {
  ATTESTATION_MAX_BYTES,
  normalizeAttestation,
  type PolicyAttestation,
  policyHash,
  signPolicyAttestation,
} from '#crypto/statements/attestation'
import type { TeamStatementV3 } from '#crypto/statements/statement-v3'
import { toVelmarchError } from '../client/errors.ts'
import { appliedPolicy, deviceGates, differsOnServer } from './device-policy.ts'
import { LIST_MAX } from './records.ts'
import { missingKeysOf } from './signed-state.ts'
import type { Me, TrustState } from './state.ts'

const logger = createLogger('core-sync')

/**
 * The shortest time between two reports for a team, which holds even if the content has changed.
 */
const MIN_GAP_MS = 5 * MINUTE_MS
/** An unchanged report is repeated after this time, to show the owner that the device is still active. */
const REPEATED_AFTER_MS = { sync: DAY_MS, foreground: 6 * HOUR_MS }
export type AttestationTrigger = keyof typeof REPEATED_AFTER_MS

const Sent = z.record(z.string(), z.object({ at: z.number(), said: z.string() }))
/**
 * Without the time, because two reports that differ in nothing else must compare as equal.
 */
type Report = Omit<PolicyAttestation, 'at'>

/** Reports to every team on version 3 how this device applies the signed policy. */
export async function sendAttestations(state: TrustState, trigger: AttestationTrigger): Promise<void> {
  const { me, now, ports } = state
  const deviceId = await ports.deviceId?.()
  if (!me || deviceId === undefined) return
  const sentKey = `team-attest.sent:${me.userId}` as const
  // If the stored value is absent or does not parse, nothing counts as sent, and each team gets a
  // fresh report.
  const sent = Sent.safeParse(await ports.store.meta.get(sentKey)).data ?? {}
  const verified = await state.verifiedKeys()
  let isAnySent = false
  for (const teamId of state.heads.keys()) {
    const head = state.headV3(teamId)
    if (!head) continue
    const report = reportOf(state, me, head, { deviceId, verified })
    // Taken before the report is shortened, so a change among entries that fitted drops still
    // counts as a change.
    const said = canonicalJson(report)
    const last = sent[teamId]
    // The absolute value, so that reports continue after the clock was set back.
    const age = Math.abs(now - (last?.at ?? -Infinity))
    // An unchanged report that is seven hours old is repeated on foreground but not on sync. A
    // team without an earlier report has an infinite age and passes both checks.
    if (age < MIN_GAP_MS || (last?.said === said && age < REPEATED_AFTER_MS[trigger])) continue
    try {
      const body = signPolicyAttestation(ports.crypto, fitted({ ...report, at: now }), me.keys.signSk)
      await ports.api['teams.attestations.post']({ params: { id: teamId }, body })
      // Noted only after the post has succeeded, so a failed report is tried again on the next
      // call without waiting for the gap.
      sent[teamId] = { at: now, said }
      isAnySent = true
    } catch (error) {
      logger.warn('attestation not sent', { teamId, code: toVelmarchError(error).code })
    }
  }
  if (isAnySent) await ports.store.meta.set(sentKey, sent)
}

interface Known {
  deviceId: string
  verified: Readonly<Record<string, string>>
}

function reportOf(
  state: TrustState,
  { userId }: Me,
  { statement, hash }: TrustedStatement & { statement: TeamStatementV3 },
  { deviceId, verified }: Known,
): Report {
  const { teamId, epoch, catalogue, ownerId, members } = statement
  const gates = deviceGates(state, teamId)
  const applied = appliedPolicy(state, teamId)
    .filter(({ key }) => ROWS.get(key)?.enforcement === 'APP')
    .map(({ key, pendingUntil }): [string, 'applied' | 'gated' | 'pending'] => {
      // A closed gate comes before a pending change: a key with both is reported as gated. A key
      // that has no gate at all is not gated.
      if (gates[key] === false) return [key, 'gated']
      return [key, pendingUntil === undefined ? 'applied' : 'pending']
    })
  const { overruled, badEnvelopes, splitView } = state.record(teamId)
  const keyMissing = missingKeysOf(state, teamId).slice(-LIST_MAX)
  // The fingerprint must match the one in the statement, so a member whose key has changed since
  // the check counts as unverified.
  const isVerified = (member: { userId: string; fp: string }) => verified[member.userId] === member.fp
  return {
    v: 1,
    teamId,
    userId,
    deviceId,
    epoch,
    statementHash: hash,
    catalogue,
    policyHash: policyHash(statement),
    appVersion: state.ports.appVersion ?? '0.0.0',
    platform: 'desktop',
    applied: Object.fromEntries(applied),
    gates,
    serverMismatch: differsOnServer(state, teamId),
    ...(overruled.length > 0 && { overruled }),
    ...(badEnvelopes.length > 0 && { badEnvelopes }),
    ...(keyMissing.length > 0 && { keyMissing }),
    ...(splitView && { splitView }),
    ownerVerified: ownerId === userId || members.some((member) => member.userId === ownerId && isVerified(member)),
    unverifiedMembers: members.filter((member) => member.userId !== userId && !isVerified(member)).length,
  }
}

/**
 * Drops the oldest entries until the report fits the size limit: a device with many problems must still be able to
 * report.
 */
function fitted(attestation: PolicyAttestation): PolicyAttestation {
  // A shallow copy is enough, since slice makes new arrays and the lists of the caller stay as
  // they are.
  const next = { ...attestation }
  const lengthOf = () => Buffer.byteLength(canonicalJson(normalizeAttestation(next)))
  while (lengthOf() > ATTESTATION_MAX_BYTES) {
    const { overruled = [], badEnvelopes = [], keyMissing = [] } = next
    const longest = Math.max(overruled.length, badEnvelopes.length, keyMissing.length)
    // Nothing is left to drop, so the report is returned even if it is still too long. Without
    // this the loop would not end.
    if (longest === 0) return next
    // The longest list gives up its first entry, and bad envelopes go first on a tie. With 12 bad
    // envelopes and 10 overruled entries, the former shrink to 10, then to 9, and then an
    // overruled entry goes.
    if (badEnvelopes.length === longest) next.badEnvelopes = badEnvelopes.slice(1)
    else if (overruled.length === longest) next.overruled = overruled.slice(1)
    else next.keyMissing = keyMissing.slice(1)
  }
  return next
}
