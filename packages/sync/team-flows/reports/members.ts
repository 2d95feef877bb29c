/*
 * Compares the signed member list with what the server says about sign-in factors and app
 * versions, and with the safety numbers compared by this person. Members come from the signed
 * statement, and the server's rows are only looked up by user, so somebody whom only the server
 * lists gets no row. The sign-in and lockout tables share `meetsFactor`, so they agree on who
 * satisfies a requirement.
 */
import { compareSemver, isSemver } from '#core-model/semver'
import type { TeamReportData } from '#contract/api/team-chain'
import { indexBy } from '#crypto/checker/compare'
import { byUser } from '#crypto/statements/shared-rows'
import { type SignInRequirement, signInRequirement, stateOf } from '../../team-trust/requirements.ts'
import { ACCOUNT_DELAY_MS } from './chain.ts'
import { type ReportContent, type ReportFacts, row } from './facts.ts'

type ServedMember = TeamReportData['members'][number]

export function mfaReport({ head, server, now }: ReportFacts): ReportContent {
  const served = indexBy(server.members, byUser)
  const rows = head.members.map((member) => {
    const known = served.get(member.userId)
    const required = signInRequirement(head, member, now)
    const meets = meetsFactor(known, required)
    // A member whom the server does not list gets null in these cells, and then only meets the
    // requirement `none`.
    const { totpEnabled: totp = null, passkeys = null, signInFactor = null } = known ?? {}
    const cells = { user: member.userId, role: member.role, totp, passkeys, signInFactor, required, meets }
    return row(cells, !meets)
  })
  return { rows }
}

/** Members whose key was confirmed by somebody other than the owner. */
export function unverifiedReport({ head, userId: me, verified }: ReportFacts): ReportContent {
  const others = head.members.filter(({ userId, confirmedBy }) => userId !== me && confirmedBy !== head.ownerId)
  const rows = others.map(({ userId, role, confirmedBy }) => {
    // A compared safety number only removes the highlight; the row stays, because the owner still
    // has not confirmed the key.
    const verifiedHere = verified.has(userId)
    return row({ user: userId, role, confirmedBy, verifiedHere }, !verifiedHere)
  })
  return { rows }
}

/** Members that a new requirement will lock out soon, while there is still time to act. */
export function lockoutsReport({ chain, server }: ReportFacts): ReportContent {
  const served = indexBy(server.members, byUser)
  const rows = chain.tightenings.flatMap(({ statement, keys }) => {
    const { issuedAt, signedBy: signer, ownerId, members } = statement
    // The owner is left out here, so neither branch below can report the owner as locked out.
    const others = indexBy(
      members.filter(({ userId }) => userId !== ownerId),
      byUser,
    )
    const lockout = (cells: { user: string; device: string | null; reason: string; key: string }) =>
      row({ ...cells, effectiveAt: issuedAt + ACCOUNT_DELAY_MS, signer }, true)
    return keys.flatMap((key) => {
      if (key === 'apps.minVersion') {
        // The policy is read from the tightening statement as of its issue time, not from the
        // current head.
        const { value: minimum } = stateOf(statement, key, issuedAt)
        if (!isSemver(minimum)) return []
        // A missing or unreadable version counts as too old. With a minimum of 2.1.0, both null
        // and 2.0.9 are listed, and 2.1.0 is not.
        const isTooOld = (version: string | null) => !isSemver(version) || compareSemver(version, minimum) < 0
        return server.devices
          .filter(({ userId, appVersion }) => others.has(userId) && isTooOld(appVersion))
          .map(({ userId, name }) => lockout({ user: userId, device: name, reason: 'appTooOld', key }))
      }
      // A key that gets this far and is not `auth.requirePasskey` is handled as a two-factor
      // requirement.
      const factor = key === 'auth.requirePasskey' ? 'passkey' : 'totp'
      const reason = factor === 'passkey' ? 'passkey' : 'twoFactor'
      // The requirement must equal this key's factor, so a member who needs a passkey is not also
      // listed under the two-factor key.
      return [...others.values()]
        .filter((member) => signInRequirement(statement, member, issuedAt) === factor)
        .filter(({ userId }) => !meetsFactor(served.get(userId), factor))
        .map(({ userId }) => lockout({ user: userId, device: null, reason, key }))
    })
  })
  return { rows }
}

/**
 * A passkey also satisfies `totp`, but not the other way round: one passkey without TOTP meets
 * both, while TOTP with 0 passkeys fails `passkey`. An unknown member fails both.
 */
function meetsFactor(member: ServedMember | undefined, factor: SignInRequirement): boolean {
  if (factor === 'none') return true
  const hasPasskey = member !== undefined && member.passkeys > 0
  return hasPasskey || (factor === 'totp' && member?.totpEnabled === true)
}
