/*
 * Checks what signers other than the owner may do to members, tombstones, vaults and access. Small
 * builders return edits: some change the next statement, others prepare the earlier one, for
 * example with a role, an expired entry or a policy. The table passes them to `verdict` and
 * compares the text of the first refusal. What an edit adds to the earlier statement is also in
 * the next one, so it does not count as a change by the signer.
 */
import { expect, test } from 'vitest'
import {
  admin,
  commitment,
  DAY,
  drop,
  edits,
  guest,
  member,
  newPerson,
  newVault,
  owner,
  rotate,
  team,
  uuid,
  VAULT,
  verdict,
  versions,
  type Edit,
  type Person,
} from '../../../test/profile/team.ts'
import type { Access } from '../statements/shared-rows.ts'
import type { Member, PolicyItem } from '../statements/statement-v3.ts'

/**
 * The expected results rest on the next statement having this date: an entry that ends at `now`
 * has expired, and a grant until `WEEK` lasts exactly 7 days.
 */
const now = team.issuedAt + 60_000
const WEEK = now + 7 * DAY

/**
 * Somebody who is not in the team yet; the messages show this person as number 5.
 */
const fifth = newPerson(5)
/**
 * By default a row that an admin may add: a plain member without a role id, confirmed by that
 * admin. The changes then break one rule at a time.
 */
const row = (changes: Partial<Member> = {}): Member => ({
  userId: fifth.userId,
  fp: fifth.fp,
  role: 'member',
  confirmedBy: admin.userId,
  ...changes,
})
const invite =
  (changes?: Partial<Member>): Edit =>
  (next) =>
    next.members.push(row(changes))
/**
 * A tombstone with the key that `row` uses by default, so the same person may come back with it,
 * but not with the key of `guest`.
 */
const removed = { userId: fifth.userId, fp: fifth.fp }

/** Gives the member a role with these permissions. */
const withPerms =
  (...perms: string[]): Edit =>
  (prev) => {
    // Replaces the list of roles, so the member holds just the permissions named here. With
    // `policies.manage` the member counts as a signer, whose access entry an admin may not touch.
    prev.roles = [{ roleId: 'ops', name: 'Ops', perms }]
    // The index is the position in the list, while messages show the user's number: this row is
    // `members[3]` there.
    prev.members[2]!.roleId = 'ops'
  }

/**
 * Adds a vault that an admin may create, with that admin as the only one with access. The changes
 * replace whole fields, such as `access`. A member without `vaults.create` is refused for the
 * permission before the contents are compared.
 */
const create =
  (changes: object = {}): Edit =>
  (next) =>
    next.vaults.push({ ...newVault(uuid(101)), access: [{ userId: admin.userId, permission: 'edit' }], ...changes })

/** Replaces a person's access to the vault. */
const access =
  (person: Person, changes: Partial<Access> | null): Edit =>
  (s) => {
    const vault = s.vaults[0]!
    // Takes out the old entry first, so that a person never has two.
    vault.access = vault.access.filter(({ userId }) => userId !== person.userId)
    // With null the entry is just removed. Otherwise a new one is built from scratch with `view`
    // and no end, so nothing of the old permission or expiry carries over unless it is given
    // again.
    if (changes) vault.access.push({ userId: person.userId, permission: 'view', ...changes })
  }
/**
 * Limits grants to 7 days unless changed: one until `WEEK` passes, and one that lasts 1 ms longer
 * is refused.
 */
const maxDays =
  (changes: Partial<PolicyItem> = {}): Edit =>
  (prev) =>
    prev.policy.items.push({ key: 'grants.maxDays', value: 7, mode: 'locked', ...changes })

// The columns are the expected result, the signer, the edit of the next statement and the edit of
// the earlier one. Many rows come in pairs around a limit: a vault with 49 commitments may be
// rotated and one with 50 may not, and a rotation is refused while an expired entry stays but
// allowed once it is dropped. Where several rules could apply, the row shows which one is checked
// first: a member with `vaults.share` alone fails a rotation on the permission, and one with
// `vaults.rotate` alone on the missing edit access.
test.each<[string, Person, Edit, Edit?]>([
  ['R-C4 name: Only the owner changes name', admin, (next) => (next.name = 'Mine')],
  [
    'R-C4 closedVersions: Only the owner changes closedVersions',
    admin,
    (next) => next.closedVersions.push({ vaultId: VAULT, k: 1 }),
  ],

  ['allowed', admin, invite()],
  ['allowed', member, invite({ confirmedBy: member.userId }), withPerms('members.invite')],
  ["R-M3 members[3].fp: Only the owner changes a member's fp", admin, (next) => (next.members[2]!.fp = fifth.fp)],
  ["R-M4 members[3].role: Only the owner changes a member's role", admin, (next) => (next.members[2]!.role = 'admin')],
  [
    "R-M4 members[3].confirmedBy: Only the owner changes a member's confirmedBy",
    admin,
    (next) => (next.members[2]!.confirmedBy = admin.userId),
  ],
  ['R-M1 members[5]: The signer does not hold members.invite', member, invite(), withPerms('members.remove')],
  ['R-M1 members[5].role: A non-owner adds plain members only', admin, invite({ role: 'admin' })],
  ['R-M1 members[5].role: A non-owner adds plain members only', admin, invite({ roleId: 'ops' })],
  ['R-M1 members[5].confirmedBy: confirmedBy is the signer', admin, invite({ confirmedBy: owner.userId })],
  ['allowed', admin, invite(), (prev) => prev.removed.push(removed)],
  [
    'R-M1 members[5].fp: A removed member comes back only with the key it had',
    admin,
    invite({ fp: guest.fp }),
    (prev) => prev.removed.push(removed),
  ],

  ['allowed', admin, drop(2)],
  ['R-M2 members[3]: The signer does not hold members.remove', member, drop(2), withPerms('members.invite')],
  ['R-M2 members[2]: A non-owner removes plain members only', admin, drop(1)],
  [
    'R-M2 removed[3]: A removal leaves a tombstone with the removed key',
    admin,
    edits(drop(2), (next) => (next.removed = [])),
  ],
  [
    'R-C4 removed[5]: Only the owner deletes a tombstone',
    admin,
    (next) => (next.removed = []),
    (prev) => prev.removed.push(removed),
  ],
  [
    "R-M3 removed[5].fp: Only the owner changes a tombstone's key",
    admin,
    (next) => (next.removed[0]!.fp = guest.fp),
    (prev) => prev.removed.push(removed),
  ],
  ['R-M2 removed[5]: A tombstone appears without a removal', admin, (next) => next.removed.push(removed)],

  ['allowed', admin, create()],
  ['R-V1 vaults[101]: The signer does not hold vaults.create', member, create(), withPerms('vaults.share')],
  ...[
    { logging: true },
    { access: [{ userId: admin.userId, permission: 'edit', expiresAt: WEEK }] },
    { keyVersion: 2, keyCommits: [1, 2].map((k) => ({ k, c: commitment('a') })) },
  ].map((changes): [string, Person, Edit] => [
    'R-V1 vaults[101]: A new vault: version 1, one commitment, the signer with edit, logging off',
    admin,
    create(changes),
  ]),
  [
    'R-C4 vaults[100].logging: Only the owner changes session logging',
    admin,
    (next) => (next.vaults[0]!.logging = true),
  ],
  [
    'R-C4 vaults[100].legacyThrough: Only the owner changes legacyThrough',
    admin,
    (next) => (next.vaults[0]!.legacyThrough = 1),
  ],
  ['R-V2 vaults[100].keyVersion: The signer does not hold vaults.rotate', member, rotate, withPerms('vaults.share')],
  ['R-V2 vaults[100].keyVersion: Rotating needs unexpired edit access', member, rotate, withPerms('vaults.rotate')],
  ['allowed', admin, rotate, versions(49)],
  ['R-V2 vaults[100].keyCommits: The vault has 50 commitments', admin, rotate, versions(50)],
  ['R-V2 vaults[100].access: A rotation drops every expired entry', admin, rotate, access(member, { expiresAt: now })],
  ['allowed', admin, edits(rotate, access(owner, null)), access(owner, { expiresAt: now })],

  ['allowed', admin, access(guest, { expiresAt: WEEK })],
  ['allowed', admin, access(member, null)],
  [
    'R-A1 vaults[100].access[4]: The signer does not hold vaults.share',
    member,
    access(guest, {}),
    withPerms('vaults.rotate'),
  ],
  [
    'R-A1 vaults[100].access[4]: Changing access needs the signer’s unexpired access',
    admin,
    access(guest, { expiresAt: WEEK }),
    access(admin, { permission: 'edit', expiresAt: now }),
  ],
  ['R-A2 vaults[100].access[2]: Never the signer’s own entry', admin, access(admin, null)],
  ['R-A3 vaults[100].access[1]: Never the entry of a signer or the owner', admin, access(owner, { expiresAt: WEEK })],
  [
    'R-A3 vaults[100].access[3]: Never the entry of a signer or the owner',
    admin,
    access(member, null),
    withPerms('policies.manage'),
  ],
  [
    'R-A4 vaults[100].access[4].permission: A grant above the signer’s own permission',
    admin,
    access(guest, { permission: 'edit', expiresAt: WEEK }),
    access(admin, { permission: 'view' }),
  ],
  ['R-A5 vaults[100].access[4].expiresAt: A non-owner grant has an end', admin, access(guest, {})],
  [
    'R-A5 vaults[100].access[4].expiresAt: A grant outlives the signer’s own access',
    admin,
    access(guest, { expiresAt: WEEK + 1 }),
    access(admin, { permission: 'edit', expiresAt: WEEK }),
  ],
  ['allowed', admin, access(guest, { expiresAt: WEEK }), maxDays()],
  [
    'R-A5 vaults[100].access[4].expiresAt: A grant longer than grants.maxDays',
    admin,
    access(guest, { expiresAt: WEEK + 1 }),
    maxDays(),
  ],
  [
    // A pending relaxation does not count yet.
    'R-A5 vaults[100].access[4].expiresAt: A grant longer than grants.maxDays',
    admin,
    access(guest, { expiresAt: WEEK + 1 }),
    maxDays({ value: 30, prior: { value: 7, mode: 'locked' }, effectiveAt: now + 1 }),
  ],
  // Reducing access counts as sharing, but not as a grant.
  [
    'allowed',
    admin,
    access(member, { expiresAt: WEEK }),
    edits(access(member, { permission: 'edit' }), maxDays({ value: 1 })),
  ],
  [
    'R-A5 vaults[100].access[3].expiresAt: A non-owner grant has an end',
    admin,
    access(member, {}),
    access(member, { expiresAt: WEEK }),
  ],
  [
    'R-A6 vaults[100].access[4]: No grant while the vault has an uncommitted version not closed',
    admin,
    access(guest, { expiresAt: WEEK }),
    (prev) => Object.assign(prev.vaults[0]!, { legacyThrough: 1, keyCommits: [] }),
  ],
  [
    'allowed',
    admin,
    access(guest, { expiresAt: WEEK }),
    (prev) => {
      // Version 1 now has no commitment, which on its own blocks new grants, as the row above
      // shows.
      Object.assign(prev.vaults[0]!, { legacyThrough: 1, keyCommits: [] })
      // Closing that same version of the same vault lifts the block. It is done in the earlier
      // statement, because only the owner may change `closedVersions`.
      prev.closedVersions = [{ vaultId: VAULT, k: 1 }]
    },
  ],
])('%s (%#)', (expected, signer, edit, before) => {
  // No context is passed, so the dates and keys are the defaults of `verdict`.
  expect(verdict(signer, edit, before)).toBe(expected)
})
