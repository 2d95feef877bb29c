/*
 * Turns the newest accepted statement of a team into the fields that windows show. `signedStateOf`
 * joins two sources: what the statement says, through `contentOf`, and what this device has noted
 * about the team in its record, such as overruled changes or a split view. Findings that are empty
 * are left out rather than sent as empty values. The one thing kept between calls is the cached
 * cause of a size warning.
 */
import type { TeamTrustView } from '#core-model/account/team-views'
import { encodeAnyTeamStatement } from '#crypto/statements/codec'
import type { TrustedStatement } from '#crypto/checker/accept'
import { defOf } from '#crypto/checker/classify'
import { isSigner, permsOf } from '#crypto/checker/permissions'
import { NON_OWNER_GROWTH_CAP, SIGNING_CAP } from '#crypto/checker/size'
import { isPurged, type PolicyItem, type TeamStatementV3 } from '#crypto/statements/statement-v3'
import { UNKNOWN_MAKER } from './chain-state.ts'
import { deviceGates, devicePolicy, differsOnServer } from './device-policy.ts'
import { isOwnerUpToDate } from './posting.ts'
import type { TrustState } from './state.ts'

/**
 * The helpers below read fields of version 3 without checking, so the caller has to narrow the
 * head first.
 */
type Head = TrustedStatement & { statement: TeamStatementV3 }

/** What windows show of a team with version 3 statements, in addition to what every team has. */
export async function signedStateOf(state: TrustState, teamId: string, head: Head): Promise<Partial<TeamTrustView>> {
  const { statement } = head
  const { userId } = state
  const isOwner = statement.ownerId === userId
  const { overruled, badEnvelopes, splitView, behind, deletedCopies } = state.record(teamId)
  const keyMissing = missingKeysOf(state, teamId)
  const gates = deviceGates(state, teamId)
  const warning = isOwner ? sizeWarningOf(head) : undefined
  // Spreading `false` or `undefined` adds nothing, so a condition that fails leaves its key out.
  // `updateRequired` differs: an owner gets it even when it is false, and others do not get it at
  // all.
  return {
    version: 3,
    authz: statement.authz,
    catalogue: statement.catalogue,
    signer: isOwner || (statement.authz === 2 && isSigner(statement, userId)),
    ...(isOwner && { updateRequired: !(await isOwnerUpToDate(state, teamId)) }),
    ...(overruled.length > 0 && { overruled }),
    ...(badEnvelopes.length > 0 && { badEnvelopes }),
    ...(keyMissing.length > 0 && { keyMissing }),
    ...(splitView && { splitView }),
    ...(behind && { behind }),
    ...(Object.keys(gates).length > 0 && { deviceGates: gates }),
    ...(differsOnServer(state, teamId) && { serverMismatch: true }),
    ...(isOwner && deletedCopies.length > 0 && { deletedCopies }),
    ...(warning && { sizeWarning: warning }),
    ...contentOf(state, teamId, statement),
  }
}

/**
 * `missingKeys` covers all teams, so this picks one team's entries and drops their `teamId`.
 */
export const missingKeysOf = ({ vaults }: TrustState, teamId: string) =>
  vaults.missingKeys.flatMap(({ vaultId, k, ...missing }) => (missing.teamId === teamId ? [{ vaultId, k }] : []))

function contentOf(state: TrustState, teamId: string, statement: TeamStatementV3): Partial<TeamTrustView> {
  const { members, roles, governance, vaults, deletedVaults } = statement
  // Undefined if the statement does not list this account, which then has no permissions.
  const own = members.find(({ userId }) => userId === state.userId)
  const { vaultMakers, deletedNames } = state.record(teamId)
  return {
    myPerms: own ? [...permsOf(statement, own)].toSorted() : [],
    roles: roles.map(({ roleId, name, perms }) => ({ roleId, name, perms: [...perms] })),
    governance: { ...governance },
    policy: policyOf(state, teamId, statement.catalogue, itemsOf(statement)),
    vaults: vaults.map(({ vaultId, keyVersion, keyCommits, access, logging }) => {
      // The maker comes from this device's record, not from the statement. A missing entry and
      // `UNKNOWN_MAKER` both leave `createdBy` out.
      const createdBy = vaultMakers[vaultId]
      const isKnown = createdBy !== undefined && createdBy !== UNKNOWN_MAKER
      return {
        vaultId,
        keyVersion,
        commitments: keyCommits.length,
        access: [...access],
        logging,
        ...(isKnown && { createdBy }),
      }
    }),
    deletedVaults: deletedVaults.map((entry) => {
      const { vaultId, epoch, signedBy } = entry
      // An entry has one date or the other: when the vault was purged, or from when it may be.
      const end = isPurged(entry) ? { purgedAt: entry.purgedAt } : { purgeAfter: entry.purgeAfter }
      const name = deletedNames[vaultId]
      return { vaultId, epoch, signedBy, ...(name !== undefined && { name }), ...end }
    }),
  }
}

/** A team that recorded its sessions before the upgrade goes on, without the policy by which its owner can end that. */
function itemsOf({ policy: { items }, recordSessions }: TeamStatementV3): readonly PolicyItem[] {
  // An item that is already there wins whatever its value, so an owner can switch recording off
  // even while `recordSessions` is set.
  const key = 'recording.required'
  if (!recordSessions || items.some((item) => item.key === key)) return items
  return [...items, { key, value: true, mode: 'locked' }]
}

function policyOf(state: TrustState, teamId: string, catalogue: number, items: readonly PolicyItem[]) {
  // Changes that this device does not apply yet, by key. Items without a waiting date get no
  // `pendingUntil`.
  const waiting = new Map(devicePolicy(state, teamId).map(({ key, pendingUntil }) => [key, pendingUntil]))
  const { relaxedBy } = state.record(teamId)
  return items.map((item) => {
    // A key that the catalogue does not define still shows up with its value, just without `row`,
    // `enforcement` and `scope`.
    const { row, enforcement, scope } = defOf(catalogue, item.key) ?? {}
    const pendingUntil = waiting.get(item.key)
    const relaxation = relaxedBy[item.key]
    return {
      ...item,
      ...(pendingUntil !== undefined && { pendingUntil }),
      ...(row !== undefined && { row, enforcement, scope }),
      ...(relaxation && {
        relaxedBy: { userId: relaxation.userId, epoch: relaxation.epoch, at: relaxation.at },
      }),
    }
  })
}

/** Cached, because encoding a long statement takes a while and windows ask after every sync. */
const causes = new WeakMap<TeamStatementV3, 'deletedVaults' | null>()

/** Deleted vaults leave the statement after a while; anything else that fills it does not. */
function sizeWarningOf({ statement, bytes }: Head): TeamTrustView['sizeWarning'] {
  // A statement of exactly this length gives no warning yet.
  if (bytes.length <= NON_OWNER_GROWTH_CAP) return undefined
  let cause = causes.get(statement)
  // `null` is a cached answer too, so just `undefined` means that the cause is still to be worked
  // out.
  if (cause === undefined) {
    // Measures the statement as if its deleted vaults had left already. If that fits, waiting is
    // enough; otherwise something else fills it.
    const rest = encodeAnyTeamStatement({ ...statement, deletedVaults: [] }).length
    cause = rest <= NON_OWNER_GROWTH_CAP ? 'deletedVaults' : null
    causes.set(statement, cause)
  }
  // The percentage refers to `SIGNING_CAP`, not to the limit that triggers the warning, and is
  // rounded down: 79.9 becomes 79.
  return { percent: Math.floor((bytes.length * 100) / SIGNING_CAP), bytes: bytes.length, cause }
}
