/*
 * Applies the draft edits to a sample team and passes each result to `authorizeChange`, the check
 * that devices make of a change. The `change` helper does this for a chosen signer and returns the
 * canonical statement, so the tests can chain edits and inspect fields. The first test covers
 * members and vaults, the second the delay of policy relaxations.
 */
import { expect, test } from 'vitest'
import { DAY_MS, MINUTE_MS } from '#core-model/expiry'
import { authorizeChange } from '#crypto/checker/check'
import { canonicalDraft } from '#crypto/checker/drafts'
import type { PolicyItem, TeamStatementV3 } from '#crypto/statements/statement-v3'
import {
  admin,
  guest,
  member,
  newPerson,
  owner,
  type Person,
  signedBy,
  team,
  uuid,
  VAULT,
} from '../../../test/profile/team.ts'
import {
  draftDeleteVault,
  draftPolicyItem,
  draftRestoreVault,
  draftVault,
  draftRemoveMembers,
  signMemberIn,
} from './drafts.ts'

/** The result of the edit if every device accepts it, which the drafts must ensure. */
function change(signer: Person, edit: (draft: TeamStatementV3) => void, prev = team): TeamStatementV3 {
  const { next } = canonicalDraft(signedBy(signer, edit, prev))
  if (next.v !== 3) throw new Error('the draft has lost its version')
  // Null means that the change has no objection against it.
  expect(authorizeChange(prev, next, signer.userId, { signerFp: signer.fp })).toBeNull()
  return next
}

test('every device accepts the drafts that add and remove members and vaults', () => {
  const newcomer = newPerson(7)
  const joined = change(admin, (draft) => signMemberIn(draft, newcomer.userId, newcomer.fp))
  expect(joined.members.at(-1)).toMatchObject({ userId: newcomer.userId, role: 'member', confirmedBy: admin.userId })
  // The newcomer is already listed with another fingerprint, so signing them in again must fail
  // rather than replace the key.
  expect(() => signMemberIn(joined, newcomer.userId, guest.fp)).toThrow('changed')

  const offered = { ...team, transferTo: { userId: member.userId, fp: member.fp } }
  // Removing a member also takes away their vault access and withdraws the offer of ownership made
  // to them.
  const left = change(owner, (draft) => draftRemoveMembers(draft, [member.userId]), offered)
  expect(left).toMatchObject({ transferTo: null, removed: [{ userId: member.userId, fp: member.fp }] })
  expect(left.vaults[0]!.access.map(({ userId }) => userId)).toEqual([admin.userId])

  const key = (fill: number) => new Uint8Array(32).fill(fill)
  const id = uuid(200)
  // The admin asks for logging, but is not the owner, so the vault starts without it and with
  // access for the admin alone.
  const made = change(admin, (draft) => draftVault(draft, id, new Map([[1, key(1)]]), true))
  expect(made.vaults.at(-1)).toMatchObject({ logging: false, access: [{ userId: admin.userId, permission: 'edit' }] })
  const ring = new Map([
    [3, key(3)],
    [1, key(1)],
  ])
  // Version 2 is missing from the ring. Counting down from 3 stops there, so `legacyThrough` is 2
  // and only version 3 gets a commitment, although version 1 is held too.
  const older = change(owner, (draft) => draftVault(draft, id, ring, true))
  expect(older.vaults.at(-1)).toMatchObject({ keyVersion: 3, legacyThrough: 2, keyCommits: [{ k: 3 }], logging: true })

  const deleted = change(owner, (draft) => draftDeleteVault(draft, VAULT))
  expect(deleted.deletedVaults).toMatchObject([{ vaultId: VAULT, purgeAfter: deleted.issuedAt + 30 * DAY_MS }])
  const restored = change(owner, (draft) => draftRestoreVault(draft, VAULT), deleted)
  // The vault returns with its key history but without anybody's access.
  expect(restored.vaults).toEqual([{ ...team.vaults[0], access: [] }])
})

test('a relaxation by somebody other than the owner waits for the whole delay, and a second change does not shorten it', () => {
  const lock = (value: number): PolicyItem => ({ key: 'lock.maxMinutes', value, mode: 'locked' })
  const set =
    (target: Omit<PolicyItem, 'key'> | null, prev: TeamStatementV3) =>
    (draft: TeamStatementV3): void =>
      draftPolicyItem(draft, prev, 'lock.maxMinutes', target)
  const before: TeamStatementV3 = {
    ...team,
    governance: { ...team.governance, relaxDelayMinutes: 15 },
    policy: { items: [lock(10)] },
  }
  // Going from 10 to 5 is stricter, so it applies at once, even when an admin signs it.
  const [tightened] = change(admin, set(lock(5), before), before).policy.items
  expect(tightened).toEqual(lock(5))
  // The owner may remove the policy without a delay.
  expect(change(owner, set(null, before), before).policy.items).toEqual([])

  const relaxed = change(admin, set(lock(20), before), before)
  const prior = { value: 10, mode: 'locked' }
  expect(relaxed.policy.items).toEqual([{ ...lock(20), prior, effectiveAt: relaxed.issuedAt + 15 * MINUTE_MS }])
  // The first relaxation is still pending, so the value in force is 10 and stays the `prior`. The
  // end moves to 15 minutes after this later change.
  const removed = change(admin, set(null, relaxed), relaxed)
  expect(removed.policy.items).toEqual([
    { key: 'lock.maxMinutes', mode: 'unset', prior, effectiveAt: removed.issuedAt + 15 * MINUTE_MS },
  ])
})
