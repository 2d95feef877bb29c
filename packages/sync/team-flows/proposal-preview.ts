/*
 * Works out what a proposal would do to the team's current statement and whether the owner can
 * accept it. previewProposal drafts a successor of the head and lets apply edit it, which gives a
 * statement or null. That result goes to problemOf, which turns null into an error code, and a
 * statement can go to changeLines for the list of differences. isRelaxation needs only the head
 * and the proposal. Callers should pass the same head and time to all of them, or the answers will
 * not fit together.
 */
import type { TeamChangeLine } from '#core-model/account/team-views'
import { canonicalJson } from '#core-model/canonical-json'
import { accessLiveAt } from '#core-model/expiry'
import { classifyChange, defOf, effectiveItem } from '#crypto/checker/classify'
import { eq, indexBy } from '#crypto/checker/compare'
import { nextDraft } from '#crypto/checker/drafts'
import type { Permission } from '#core-model/account/team-permissions'
import { holds, isPlainMember } from '#crypto/checker/permissions'
import type { TeamProposal } from '#crypto/statements/proposal'
import { byUser, byVault } from '#crypto/statements/shared-rows'
import type { TeamStatementV3 } from '#crypto/statements/statement-v3'
import { draftDeleteVault, draftPolicyItem, draftRemoveMembers, signMemberIn } from '../team-trust/drafts.ts'

/** Placeholder for the commitment to a key that is created only when the proposal is carried out. */
const NO_KEY_YET = '…'

/**
 * Revoking needs the permission to share, and both policy kinds need the one to manage policies.
 * The record is keyed by kind, so a new kind does not compile until it is given a permission here.
 */
const PERMISSIONS: Readonly<Record<TeamProposal['kind'], Permission>> = {
  'members.invite': 'members.invite',
  'members.remove': 'members.remove',
  'vaults.create': 'vaults.create',
  'vaults.share': 'vaults.share',
  'vaults.revoke': 'vaults.share',
  'vaults.rotate': 'vaults.rotate',
  'vaults.delete': 'vaults.delete',
  'policies.set': 'policies.manage',
  'policies.remove': 'policies.manage',
}

/** The statement that the owner would sign now. Null if the proposal no longer applies. */
export function previewProposal(head: TeamStatementV3, proposal: TeamProposal, now: number): TeamStatementV3 | null {
  // The draft is in the owner's name, not the proposer's, because the owner is the one who would
  // sign it.
  const draft = nextDraft(head, '', now, head.ownerId)
  // The draft is edited in place and dropped if apply returns false. Each case therefore makes its
  // checks before its first edit.
  return apply(draft, head, proposal) ? draft : null
}

/** Returns whether there was anything to change. */
function apply(draft: TeamStatementV3, head: TeamStatementV3, { proposer, ...change }: TeamProposal): boolean {
  // Both lookups return objects of the draft itself, so assigning to a vault's fields below
  // changes the draft. The head stays as it is only while nextDraft shares no nested objects with
  // it.
  const memberOf = (userId: string) => draft.members.find((member) => member.userId === userId)
  const vaultOf = (vaultId: string) => draft.vaults.find((vault) => vault.vaultId === vaultId)
  switch (change.kind) {
    case 'members.invite': {
      const { userId, fp } = change.op
      if (memberOf(userId)) return false
      signMemberIn(draft, userId, fp)
      return true
    }
    case 'members.remove': {
      const { userId } = change.op
      // The owner stays a member whatever is proposed, so such a removal counts as nothing to
      // change.
      if (!memberOf(userId) || userId === draft.ownerId) return false
      draftRemoveMembers(draft, [userId])
      return true
    }
    case 'vaults.create': {
      const { vaultId } = change.op
      // The id of a deleted vault cannot be used again, so it is refused just like one in use.
      if (vaultOf(vaultId) || draft.deletedVaults.some((entry) => entry.vaultId === vaultId)) return false
      // The proposer starts as the only person with access, and can edit.
      const access = [{ userId: proposer, permission: 'edit' as const }]
      draft.vaults.push({
        vaultId,
        keyVersion: 1,
        legacyThrough: 0,
        keyCommits: [{ k: 1, c: NO_KEY_YET }],
        access,
        logging: false,
      })
      return true
    }
    case 'vaults.share': {
      const { vaultId, ...grant } = change.op
      const vault = vaultOf(vaultId)
      if (!vault || !memberOf(grant.userId)) return false
      // The old entry goes before the new one is added, so a person has one grant per vault.
      // Sharing with 'view' where somebody had 'edit' leaves only 'view'.
      vault.access = [...vault.access.filter(({ userId }) => userId !== grant.userId), grant]
      return true
    }
    case 'vaults.revoke': {
      const vault = vaultOf(change.op.vaultId)
      const access = vault?.access.filter(({ userId }) => userId !== change.op.userId)
      // An unchanged length means that the person had no access to this vault, so there is nothing
      // to revoke.
      if (!vault || !access || access.length === vault.access.length) return false
      vault.access = access
      return true
    }
    case 'vaults.rotate': {
      const vault = vaultOf(change.op.vaultId)
      if (!vault) return false
      // The version is raised before it is used: a vault at version 1 goes to 2 and gets a
      // commitment with k 2. Earlier commitments stay in the list.
      vault.keyCommits.push({ k: ++vault.keyVersion, c: NO_KEY_YET })
      // Access that has run out by the draft's issue time is dropped here, so the list beside the
      // new key version names only people whose access is live.
      vault.access = vault.access.filter(({ expiresAt }) => accessLiveAt(expiresAt, draft.issuedAt))
      return true
    }
    case 'vaults.delete':
      if (!vaultOf(change.op.vaultId)) return false
      draftDeleteVault(draft, change.op.vaultId)
      return true
    case 'policies.set': {
      const { key, ...target } = change.op
      // Nothing is checked first, so setting a policy is never reported as stale.
      draftPolicyItem(draft, head, key, target)
      return true
    }
    case 'policies.remove': {
      const { key } = change.op
      if (!draft.policy.items.some((item) => item.key === key)) return false
      // A null target removes the item.
      draftPolicyItem(draft, head, key, null)
      return true
    }
  }
}

/** Whether accepting the proposal relaxes a policy in the owner's name. */
export function isRelaxation({ policy, catalogue }: TeamStatementV3, change: TeamProposal, now: number): boolean {
  if (change.kind !== 'policies.set' && change.kind !== 'policies.remove') return false
  const item = policy.items.find(({ key }) => key === change.op.key)
  // Removing an item counts as a relaxation whatever its value was. If there is no such item,
  // nothing is relaxed.
  if (change.kind === 'policies.remove') return item !== undefined
  const { key, value, mode } = change.op
  // The comparison uses the item in effect at `now`, which need not be the stored one.
  return classifyChange(defOf(catalogue, key), effectiveItem(item, now), { value, mode }) === 'relaxation'
}

/** The error code that says why the owner cannot accept the proposal. `next` is the resulting statement. */
export function problemOf(
  head: TeamStatementV3,
  proposal: TeamProposal,
  now: number,
  next: TeamStatementV3 | null,
): string | null {
  // The order decides which code is shown when several apply: expiry first, then missing rights,
  // then staleness. A proposal has already expired at exactly `expiresAt`.
  if (now >= proposal.expiresAt) return 'TEAM_PROPOSAL_EXPIRED'
  if (!mayPropose(head, proposal, now)) return 'TEAM_PROPOSAL_NOT_ALLOWED'
  return next === null ? 'TEAM_PROPOSAL_STALE' : null
}

/**
 * Judges the proposer by the current head, so rights lost since the proposal was made no longer
 * count.
 */
function mayPropose(head: TeamStatementV3, proposal: TeamProposal, now: number): boolean {
  const { kind, op, proposer } = proposal
  if (!holds(head, proposer, PERMISSIONS[kind])) return false
  if (kind === 'vaults.delete') {
    // Deleting also needs live edit access of the proposer's own. If the vault is already gone, no
    // access is found, and the answer is "not allowed" rather than "stale".
    const access = head.vaults.find(({ vaultId }) => vaultId === op.vaultId)?.access
    const own = access?.find(({ userId }) => userId === proposer)
    return own?.permission === 'edit' && accessLiveAt(own.expiresAt, now)
  }
  if (kind === 'members.remove') {
    const member = head.members.find(({ userId }) => userId === op.userId)
    // An absent member passes, so that problemOf goes on to report the proposal as stale.
    return !member || isPlainMember(member)
  }
  return true
}

/** The differences between two statements, entry by entry. */
export function changeLines(before: TeamStatementV3, after: TeamStatementV3): TeamChangeLine[] {
  return [
    ...linesOf('members', before.members, after.members, byUser),
    ...linesOf('removed', before.removed, after.removed, byUser),
    ...linesOf('vaults', before.vaults, after.vaults, byVault),
    ...linesOf('deletedVaults', before.deletedVaults, after.deletedVaults, byVault),
    ...linesOf('policy.items', before.policy.items, after.policy.items, ({ key }) => key),
  ]
}

function linesOf<Entry>(
  name: string,
  before: readonly Entry[],
  after: readonly Entry[],
  keyOf: (entry: Entry) => string,
): TeamChangeLine[] {
  const [old, next] = [indexBy(before, keyOf), indexBy(after, keyOf)]
  // An entry found on one side only is compared with undefined, so additions and removals are kept
  // along with edits.
  const keys = [...new Set([...old.keys(), ...next.keys()])].filter((key) => !eq(old.get(key), next.get(key)))
  // Sorting by key makes the result independent of the order in the statements. An added entry has
  // no `before` field and a removed one no `after`, since spreading false adds nothing.
  return keys.toSorted().map((key) => ({
    path: `${name}[${key}]`,
    ...(old.has(key) && { before: canonicalJson(old.get(key)) }),
    ...(next.has(key) && { after: canonicalJson(next.get(key)) }),
  }))
}
