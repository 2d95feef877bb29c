/*
 * Builds view objects that set the server's list of teams and members against the signed
 * statements and the records held in one shared TrustState. viewTeams loads that state, reads the
 * list, then makes one view for each listed team and one for each accepted team that has left the
 * list but still has vaults here. Where a signed statement exists, its owner, roles and
 * fingerprints win over the server's. countAttention runs synchronously on what the state already
 * holds, so its result is only as recent as the last load and read.
 */
import type { TeamTrustMemberView, TeamTrustView } from '#core-model/account/team-views'
import { accessLiveAt } from '#core-model/expiry'
import type { Vault } from '#core-model/records/entities'
import type { TeamView } from '#contract/api/teams'
import type { TrustedStatement } from '#crypto/checker/accept'
import { safetyNumber } from '#crypto/statements/safety-number'
import type { Member } from '#crypto/statements/statement-v3'
import { isMissingRoute, NETWORK, toVelmarchError } from '../client/errors.ts'
import { appliedPolicy } from './device-policy.ts'
import { OWN_KEY_REPLACED } from './gate.ts'
import { fingerprintOf, formerKeyOf } from './member-keys.ts'
import type { TeamRecord } from './records.ts'
import { signedStateOf } from './signed-state.ts'
import type { TrustState } from './state.ts'
import { TEAMS_FRESH_MS } from './team-list.ts'

/** Every team of the account, with what this device trusts about it. */
export async function viewTeams(state: TrustState, since?: number): Promise<TeamTrustView[]> {
  // Must come first: the code below reads the records, heads and statuses directly, without
  // waiting for them.
  await state.load()
  const teams = await readTeams(state, since)
  const verified = await state.verifiedKeys()
  const local = (await state.ports.store.listVaults()).filter(({ kind }) => kind === 'team')
  const listed = await Promise.all(teams.map((team) => viewTeam(state, team, local, verified)))
  // If readTeams fell back to the last known list, a team is unlisted by that list too. The
  // isSettled check holds it back until a reason is on record.
  const gone = state.records.flatMap((record) => {
    const vaults = local.filter(({ teamId }) => teamId === record.teamId)
    const isUnlisted = record.accepted && vaults.length > 0 && !teams.some(({ id }) => id === record.teamId)
    // Until the next refresh, it is not known why.
    const isSettled = record.isGone || state.status(record.teamId).isLost
    return isUnlisted && isSettled ? [viewKeptTeam(state, record, vaults, verified)] : []
  })
  return [...listed, ...gone]
}

/** The number of teams that need a decision by the person. */
export function countAttention(state: TrustState): number {
  const waiting = new Set(state.vaults.pending.map(({ teamId }) => teamId))
  // Filters teams instead of adding up reasons: a team with two pending vaults and a newcomer
  // counts as one. Teams that are no longer listed are not counted.
  const needing = state.teams.list.filter(({ id, members }) => {
    const record = state.find(id)
    const { hasProposals, isOwnKeyReplaced } = state.status(id)
    // Decided before the statement is looked at, so these cases count whether or not the person
    // owns the team.
    if (!record?.accepted || record.keyChange || record.problem) return true
    // Without a head, isOwner is false, which turns off both the leaver and the newcomer check.
    const head = state.heads.get(id)
    const isOwner = head?.statement.ownerId === state.userId
    // Whoever has left keeps their signed access, and may go on reading, until the owner removes them.
    const hasLeaver = isOwner && Object.keys(record.membersMissing).length > 0
    // Whoever has joined gets no vault until the owner confirms them.
    const signed = signedMembers(head)
    // If the server lists A, B and C but the statement has only A and B, C is the newcomer.
    const hasNewcomer = isOwner && members.some(({ userId }) => !signed.has(userId))
    return waiting.has(id) || hasProposals || isOwnKeyReplaced || hasLeaver || hasNewcomer
  })
  return needing.length
}

async function readTeams(state: TrustState, since: number | undefined): Promise<readonly TeamView[]> {
  try {
    return await state.teams.read(since)
  } catch (error) {
    const failure = toVelmarchError(error)
    // If the server cannot be reached, the last known list is used.
    if (failure.code === NETWORK || isMissingRoute(failure)) return state.teams.list
    // Any other failure rejects viewTeams as a whole, so a refusal by the server is not hidden
    // behind an old list.
    throw failure
  }
}

type Verified = Readonly<Record<string, string>>
type Person = Pick<TeamTrustMemberView, 'userId' | 'role' | 'confirmed' | 'fingerprint'>

async function viewTeam(
  state: TrustState,
  team: TeamView,
  local: readonly Vault[],
  verified: Verified,
): Promise<TeamTrustView> {
  const { id: teamId } = team
  const { userId, vaults } = state
  const record = state.record(teamId)
  const head = state.heads.get(teamId)
  const headV3 = state.headV3(teamId)
  // The server's owner counts only while there is no signed statement. Both `mine` and the owner's
  // extra fields follow from this choice.
  const ownerId = head?.statement.ownerId ?? team.ownerId
  const mine = ownerId === userId
  const members = await viewMembers(state, team, head, verified)
  // Reported only until the team is accepted, and below only if the previous owner differs from
  // the present one.
  const previousOwnerId = record.accepted ? undefined : record.ownerChanged?.previousOwnerId
  const awaiting = mine ? [] : (vaults.findings.awaitingAccess.get(teamId) ?? [])
  const keptOut = record.rejectedKeys.at(-1)
  const nameOf = (vaultId: string) => local.find(({ id }) => id === vaultId)?.name ?? null
  // Later spreads win. The problem of a replaced own key hides the one from commonOf, and the
  // fields of signedStateOf and ownersView replace any of the same name before them.
  return {
    ...commonOf(record, head),
    ...(state.status(teamId).isOwnKeyReplaced && { problem: { code: OWN_KEY_REPLACED, at: state.now } }),
    state: standingOf(state, record, head),
    ownerId,
    mine,
    members,
    formerNames: Object.fromEntries(
      Object.entries(record.names).filter(([userId]) => !members.some((member) => member.userId === userId)),
    ),
    owner: members.find((member) => member.userId === ownerId) ?? null,
    pendingVaults: vaults.pending.flatMap(({ vaultId, name, ...vault }) =>
      vault.teamId === teamId ? [{ vaultId, name }] : [],
    ),
    keyChange: keyChangeOf(record),
    ownerChanged: previousOwnerId !== undefined && previousOwnerId !== ownerId ? { previousOwnerId } : null,
    ...(awaiting.length > 0 && {
      awaitingAccess: awaiting.map((vaultId) => ({ vaultId, name: nameOf(vaultId) })),
    }),
    ...(keptOut !== undefined && { keptOldKey: { fingerprint: keptOut, safetyNumber: safetyNumber(keptOut) } }),
    ...(headV3 && (await signedStateOf(state, teamId, headV3))),
    ...(mine && ownersView(state, record, head, verified)),
  }
}

/**
 * Shared by viewTeam and viewKeptTeam. Without a head, epoch and name are null; viewKeptTeam then
 * sets its own name.
 */
const commonOf = (record: TeamRecord, head: TrustedStatement | undefined) => ({
  teamId: record.teamId,
  migrated: record.migrated,
  problem: record.problem,
  secured: head !== undefined,
  epoch: head?.statement.epoch ?? null,
  name: head?.statement.name ?? null,
})

/**
 * The first match wins: a team that is not accepted stays 'pending' even if it also has a key
 * change.
 */
function standingOf(
  state: TrustState,
  { teamId, accepted, keyChange }: TeamRecord,
  head: TrustedStatement | undefined,
): TeamTrustView['state'] {
  if (!accepted) return 'pending'
  if (keyChange || state.status(teamId).isOwnKeyReplaced) return 'blocked'
  // A withheld finding blocks only while there is no head; with one, the team is 'trusted'.
  if (!head && state.vaults.findings.withheld.has(teamId)) return 'blocked'
  return head ? 'trusted' : 'legacy'
}

function keyChangeOf({ keyChange }: TeamRecord): TeamTrustView['keyChange'] {
  if (!keyChange) return null
  const { userId, presented, pinned } = keyChange
  return {
    userId,
    fingerprint: presented,
    safetyNumber: safetyNumber(presented),
    previousSafetyNumber: pinned === '' ? '' : safetyNumber(pinned),
  }
}

/** The server's list of members. Information about their keys comes from the signed statement. */
async function viewMembers(
  state: TrustState,
  team: TeamView,
  head: TrustedStatement | undefined,
  verified: Verified,
): Promise<TeamTrustMemberView[]> {
  const signed = signedMembers(head)
  // Keys are compared only for the signed owner. For everyone else the map is empty, so no member
  // gets `keyChanged`.
  const changed = head?.statement.ownerId === state.userId ? await changedKeys(state, team, head, verified) : new Map()
  return Promise.all(
    team.members.map(async ({ userId, role }) => {
      const row = signed.get(userId)
      // The server is asked only about members without a signed row. A signed member keeps the
      // signed fingerprint here, and a differing key appears separately in `keyChanged`.
      const fingerprint = row?.fp ?? (await servedKey(state, userId))
      const presented: string | undefined = changed.get(userId)
      return {
        ...viewMember({ userId, role: row?.role ?? role, confirmed: row !== undefined, fingerprint }, verified),
        ...(row?.confirmedBy !== undefined && { confirmedBy: row.confirmedBy }),
        ...(row?.roleId !== undefined && { roleId: row.roleId }),
        ...(presented !== undefined && {
          keyChanged: { fingerprint: presented, safetyNumber: safetyNumber(presented) },
        }),
      }
    }),
  )
}

/**
 * confirmedBy is optional here, so that a row without it fits as well; viewMembers then leaves the
 * field out.
 */
type SignedMember = Omit<Member, 'confirmedBy'> & Partial<Pick<Member, 'confirmedBy'>>

/**
 * Without a head this gives an empty map, so callers need no check of their own. If a userId
 * occurred twice, the last row would win.
 */
function signedMembers(head: TrustedStatement | undefined): Map<string, SignedMember> {
  return new Map(head?.statement.members.map((member): [string, SignedMember] => [member.userId, member]))
}

/**
 * Compares the shown fingerprint with the verified one: known A and shown B gives 'changed', A and
 * A gives 'yes'. If either is missing the result is 'no', so a key that could not be fetched does
 * not look like a changed one.
 */
function viewMember({ userId, role, confirmed, fingerprint }: Person, verified: Verified): TeamTrustMemberView {
  const known = verified[userId]
  const isChanged = known !== undefined && fingerprint !== null && known !== fingerprint
  return {
    userId,
    role,
    confirmed,
    fingerprint,
    safetyNumber: fingerprint === null ? null : safetyNumber(fingerprint),
    verified: isChanged ? 'changed' : known !== undefined && known === fingerprint ? 'yes' : 'no',
  }
}

/**
 * A failed fetch becomes null, so one unreachable key does not fail the view of the whole team.
 */
async function servedKey(state: TrustState, userId: string): Promise<string | null> {
  return state.keys.of(userId).then(fingerprintOf, () => null)
}

/**
 * Members whose key on the server differs from the signed one, or from the known one if they are not in the statement.
 * Nothing may be sealed for them until that is resolved.
 */
async function changedKeys(
  { keys, userId: own, ports }: TrustState,
  team: TeamView,
  head: TrustedStatement,
  verified: Verified,
): Promise<Map<string, string>> {
  // Fetches the team's keys in one call. Unlike the single lookups below, a failure here is not
  // caught and rejects the view.
  const current = await keys.ofTeam(team.id, TEAMS_FRESH_MS)
  const signed = signedMembers(head)
  const changed = new Map<string, string>()
  for (const { userId } of team.members) {
    // The person's own key is handled elsewhere, through isOwnKeyReplaced in the team's status.
    if (userId === own) continue
    // The first source that has a key decides: the signed row, the verified key, the pinned key,
    // then the statement's former key. The store is read only if the first two have none.
    const known =
      signed.get(userId)?.fp ??
      verified[userId] ??
      (await ports.store.pinnedKeys.get(userId))?.fingerprint ??
      formerKeyOf(head.statement, userId)
    // With nothing to compare against, a newcomer's key cannot count as changed.
    if (known === undefined) continue
    // A member missing from the team's keys is looked up alone. If that fails too, no change is
    // reported: only a key that was really served can differ.
    const served = current.get(userId) ?? (await keys.fresh(userId).catch(() => undefined))
    const fingerprint = served && fingerprintOf(served)
    if (fingerprint !== undefined && fingerprint !== known) changed.set(userId, fingerprint)
  }
  return changed
}

/**
 * Also runs without a head, when the server alone names this person as owner. The fields taken
 * from the statement are then empty or false.
 */
function ownersView(
  { now, vaults: { findings } }: TrustState,
  { teamId, restorable = {}, vaultsMissing, membersMissing, names }: TeamRecord,
  head: TrustedStatement | undefined,
  verified: Verified,
): Partial<TeamTrustView> {
  const vaults = head?.statement.vaults ?? []
  const signed = signedMembers(head)
  // Measured against the state's own `now`, so all entries of one view are judged at the same
  // moment. One ended entry is enough to list its vault in rotationDue, and the vault appears
  // there once.
  const hasEnded = ({ expiresAt }: { expiresAt?: number }) => !accessLiveAt(expiresAt, now)
  return {
    unsignedVaults: findings.unsigned.get(teamId) ?? [],
    rotationDue: vaults.filter(({ access }) => access.some(hasEnded)).map(({ vaultId }) => vaultId),
    endsSigned: vaults.some(({ access }) => access.some(({ expiresAt }) => expiresAt !== undefined)),
    restorable: Object.keys(restorable).length,
    missingVaults: Object.entries(vaultsMissing).map(([vaultId, since]) => ({ vaultId, since })),
    missingMembers: Object.entries(membersMissing).flatMap(([userId, since]) => {
      // Someone who is missing but has no signed row holds no signed access, so there is nothing
      // to show.
      const fingerprint = signed.get(userId)?.fp
      if (fingerprint === undefined) return []
      const member = viewMember({ userId, role: 'member', confirmed: true, fingerprint }, verified)
      return [{ ...member, since, name: names[userId] ?? null }]
    }),
  }
}

/** A team that the server no longer lists, but whose vaults are still on this device. */
function viewKeptTeam(
  state: TrustState,
  record: TeamRecord,
  vaults: readonly Vault[],
  verified: Verified,
): TeamTrustView {
  // viewTeams passes at least one vault. The first one's name stands in when no signed name
  // exists.
  const [vault] = vaults
  const head = state.heads.get(record.teamId)
  const ownerId = head?.statement.ownerId ?? record.legacyOwnerId ?? ''
  // These rows come from the statement and not from the server, hence all are confirmed. Without a
  // head the list is empty.
  const members = (head?.statement.members ?? []).map(({ userId, role, fp }) =>
    viewMember({ userId, role, confirmed: true, fingerprint: fp }, verified),
  )
  // The policy limits only people who do not own the team; an owner can save every vault left
  // here.
  const staysInTeam = appliedPolicy(state, record.teamId).some(
    ({ key, value }) => key === 'items.copyOut' && value === 'sameTeamOnly',
  )
  // viewTeams lets a record through if it is gone or lost, so `lost` is true exactly when isGone
  // is not set.
  return {
    ...commonOf(record, head),
    state: head ? 'trusted' : 'legacy',
    name: head?.statement.name ?? vault?.name ?? null,
    ownerId,
    members,
    owner: members.find(({ userId }) => userId === ownerId) ?? null,
    pendingVaults: [],
    keyChange: null,
    ownerChanged: null,
    mine: ownerId === state.userId,
    gone: true,
    lost: !record.isGone,
    savableVaults: ownerId === state.userId || !staysInTeam ? vaults.map(({ id }) => id) : [],
  }
}
