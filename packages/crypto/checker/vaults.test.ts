/*
 * Checks the rules of checkVaults by applying an edit to the fixture team and comparing the
 * verdict, which holds rule, path and message in one string. The edits at the top describe steps
 * in the life of a vault, and edits chains them in order. The same step can be the change under
 * test or, in the fourth column, the preparation of the predecessor. Some rows test a limit from
 * both sides.
 */
import { expect, test } from 'vitest'
import {
  admin,
  commitment,
  DAY,
  edits,
  member,
  newVault,
  owner,
  rotate,
  team,
  uuid,
  VAULT,
  verdict,
  type Edit,
  type Person,
} from '../../../test/profile/team.ts'
import type { TeamStatementV3 } from '../statements/statement-v3.ts'
import type { CheckContext } from './change.ts'
import { deletionOf } from './vaults.ts'

const vault = team.vaults[0]!

/**
 * Builds the record from the statement's own epoch, signer and time, which checkDeletion
 * recomputes and compares. An edit that changes these must run first.
 */
const remove: Edit = (s) => {
  s.vaults = []
  s.deletedVaults = [deletionOf(vault, s.epoch, s.signedBy, s.issuedAt)]
}
/**
 * Object returns the same object, typed as any, so an edit can read or write the fields of a
 * record and of a tombstone without a cast.
 */
const record = (s: TeamStatementV3) => Object(s.deletedVaults[0])
/**
 * Keeps the epoch and signer of the deletion, and takes only the date from the current statement.
 * Chained to remove in one change it is a forbidden direct purge, but with remove in the
 * predecessor it is the regular one.
 */
const purge: Edit = (s) => {
  const { vaultId, epoch, signedBy } = record(s)
  s.deletedVaults = [{ vaultId, epoch, signedBy, purgedAt: s.issuedAt }]
}
/**
 * Access is empty, as a restore requires. The logging flag may be set freely, because
 * checkRestores does not compare it.
 */
const restore: Edit = (s) => {
  s.vaults = [{ ...structuredClone(vault), access: [], logging: true }]
  s.deletedVaults = []
}
/**
 * Counts from the fixture's time. The offset in ms reaches the moment just before a limit:
 * later(30, -1) is one millisecond too early for a purge, and later(30) is the first moment at
 * which it is allowed.
 */
const later =
  (days: number, ms = 0): Edit =>
  (s) =>
    (s.issuedAt = team.issuedAt + days * DAY + ms)

/** Four versions, of which the first two are older than commitments. */
const legacy: Edit = (s) =>
  Object.assign(s.vaults[0]!, {
    keyVersion: 4,
    legacyThrough: 2,
    keyCommits: [3, 4].map((k) => ({ k, c: commitment('a') })),
  })
/**
 * Adds a commitment without raising keyVersion. After legacy, version 1 lies under legacyThrough
 * and the owner may add it, but version 3 lies above and is refused even for the owner.
 */
const commit =
  (k: number): Edit =>
  (s) =>
    s.vaults[0]!.keyCommits.push({ k, c: commitment('c') })
const role = { roleId: 'ops', name: 'Ops', perms: [] }
/**
 * Gives a member the id whether or not the role exists, which both L5 rules depend on.
 */
const carried: Edit = (s) => (s.members[2]!.roleId = 'ops')

// The columns are the verdict, the signer, the change, the preparation of the predecessor, and the
// device's context.
test.each<[string, Person, Edit, Edit?, CheckContext?]>([
  [
    'R-C4 closedVersions[100:1]: A closed version is never reopened',
    owner,
    (next) => (next.closedVersions = []),
    (prev) => (prev.closedVersions = [{ vaultId: VAULT, k: 1 }]),
  ],
  [
    'L5 roles[ops]: A role is created while a member row carries its id',
    owner,
    (next) => next.roles.push(role),
    carried,
  ],
  [
    "L5 roles[ops]: A deleted role's holders keep its id",
    owner,
    (next) => (next.roles = []),
    edits((prev) => prev.roles.push(role), carried),
  ],

  ['allowed', owner, remove],
  ['allowed', admin, remove],
  ['R-V3 vaults[100]: A vault leaves the list only by moving to deletedVaults', owner, (next) => (next.vaults = [])],
  [
    'R-V3 deletedVaults[100]: A vault is deleted to a record, never straight to a tombstone',
    owner,
    edits(remove, purge),
  ],
  [
    'R-V3 deletedVaults[100]: A deletion record keeps the row as it was, signed now, purged after 30 days',
    owner,
    edits(remove, (next) => record(next).purgeAfter--),
  ],
  [
    'R-V3 deletedVaults[100]: The signer does not hold vaults.delete',
    member,
    remove,
    edits(carried, (prev) => prev.roles.push({ ...role, perms: ['vaults.rotate'] })),
  ],
  [
    'R-V3 deletedVaults[100]: Deleting needs unexpired edit access',
    admin,
    remove,
    (prev) => (prev.vaults[0]!.access[0]!.expiresAt = team.issuedAt + 60_000),
  ],
  [
    'R-V3 deletedVaults[100]: Governance does not let admins delete vaults directly',
    admin,
    remove,
    (prev) => (prev.governance.deleteApproval = true),
  ],

  ['allowed', admin, edits(later(30), purge), remove],
  [
    'R-V3 deletedVaults[100]: A deletion record is purged before purgeAfter',
    owner,
    edits(later(30, -1), purge),
    remove,
  ],
  [
    "R-V3 deletedVaults[100]: A purge keeps the deletion's epoch and signer, dated by the purge",
    owner,
    edits(later(31), purge, (next) => record(next).purgedAt--),
    remove,
  ],
  [
    'unchanged deletedVaults[100]: A deleted vault entry changes, other than by its purge',
    owner,
    edits(later(31), purge),
    edits(remove, purge),
  ],
  [
    'R-V3 deletedVaults[100]: A deleted vault entry is never removed',
    owner,
    (next) => (next.deletedVaults = []),
    remove,
  ],
  [
    'R-V3 deletedVaults[101]: A deletion record without a deletion',
    owner,
    (next) => next.deletedVaults.push(deletionOf(newVault(uuid(101)), 1, owner.userId, 1)),
  ],

  ['allowed', owner, restore, remove],
  ['R-V1 vaults[100]: A purged vault id is never listed again', owner, restore, edits(remove, purge)],
  ['R-C4 deletedVaults[100]: Only the owner restores a vault', admin, restore, remove],
  [
    'restore vaults[100]: A restore keeps the commitments, keyVersion and legacyThrough, with no access',
    owner,
    edits(restore, (next) => next.vaults[0]!.access.push({ userId: member.userId, permission: 'view' })),
    remove,
  ],
  [
    'restore vaults[100]: A restore keeps the commitments, keyVersion and legacyThrough, with no access',
    owner,
    edits(restore, rotate),
    remove,
  ],

  [
    'R-V1 vaults[101]: A vault id this device saw deleted is reused',
    owner,
    (next) => next.vaults.push(newVault(uuid(101))),
    undefined,
    { seenDeleted: new Set([uuid(101)]) },
  ],
  [
    'R-V1 vaults[101].keyCommits: A new vault commits every version above legacyThrough',
    owner,
    (next) => next.vaults.push(newVault(uuid(101), { keyVersion: 2 })),
  ],

  ['allowed', admin, rotate],
  [
    'R-V4 vaults[100].keyCommits[1]: A commitment changes or goes',
    owner,
    (next) => (next.vaults[0]!.keyCommits[0]!.c = commitment('z')),
  ],
  ['R-V2 vaults[100].keyVersion: keyVersion rises by exactly 1, with a rotation', owner, edits(rotate, rotate)],
  [
    'R-V4 vaults[100].legacyThrough: legacyThrough never lowers',
    owner,
    (next) => (next.vaults[0]!.legacyThrough = 1),
    legacy,
  ],
  [
    'R-V2 vaults[100].keyCommits: A rotation adds the commitment for the new version',
    owner,
    (next) => next.vaults[0]!.keyVersion++,
  ],
  ['allowed', owner, commit(1), legacy],
  ['R-V4 vaults[100].keyCommits[1]: A commitment is added outside a rotation', admin, commit(1), legacy],
  [
    'R-V4 vaults[100].keyCommits[3]: A commitment is added outside a rotation',
    owner,
    commit(3),
    edits(legacy, (prev) => prev.vaults[0]!.keyCommits.shift()),
  ],
])('%s (%#)', (expected, signer, edit, before, context) => {
  expect(verdict(signer, edit, before, context)).toBe(expected)
})
