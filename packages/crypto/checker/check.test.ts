/*
 * Runs whole statement changes through `verdict` and compares the string it returns: `allowed`, or
 * the rule, the field and the message of the refusal. A row names the signer, an edit of the next
 * statement and, where needed, an edit of the earlier one and a context with times, keys or sizes.
 * The first broken rule wins, so an edit has to satisfy the checks that run before the one it is
 * meant to hit. The second table covers body sizes.
 */
import { expect, test } from 'vitest'
import {
  admin,
  DAY,
  guest,
  member,
  owner,
  team,
  uuid,
  verdict,
  type Edit,
  type Person,
} from '../../../test/profile/team.ts'
import type { CheckContext } from './change.ts'

/**
 * A complete hand-over, for which the earlier statement must hold the offer. The new owner id, the
 * cleared offer, the swapped roles and the former owner's row with its old key belong together:
 * leaving one out breaks the shape rule or R-C4.
 */
const takeOver: Edit = (next) => {
  next.ownerId = member.userId
  next.transferTo = null
  next.members = next.members.map((row) => {
    // Both roles change in one pass, because the shape allows exactly one owner row and it has to
    // match `ownerId`.
    if (row.userId === member.userId) return { ...row, role: 'owner' }
    return row.userId === owner.userId ? { ...row, role: 'member' } : row
  })
  next.formerOwners = [{ userId: owner.userId, fp: owner.fp, upTo: [] }]
}
const offered: Edit = (prev) => (prev.transferTo = { userId: member.userId, fp: member.fp })
/**
 * Fills the place of an edit when a later argument is needed.
 */
const nothing: Edit = () => {}

// The columns are the expected result, the signer, the edit of the next statement, the edit of the
// earlier one and the context. The rows about `issuedAt` mark its limits: the same time as before
// passes and 1 ms earlier fails, exactly 24 h ahead passes and 1 ms more fails.
test.each<[string, Person, Edit, Edit?, CheckContext?]>([
  ['allowed', owner, (next) => (next.name = 'Other')],
  ['shape members: Exactly one owner row, the ownerId', owner, (next) => (next.members[1]!.role = 'owner')],
  // The format is checked first, then the versions, and only then the rules, which a newer version might change.
  ['unknown-version authz: Unknown authz 3', owner, (next) => Object.assign(next, { authz: 3, teamId: uuid(8) })],
  ['unknown-version catalogue: Unknown catalogue 2', owner, (next) => (next.catalogue = 2)],
  ['R-C3 authz: authz never decreases', owner, (next) => (next.authz = 1)],
  ['unchanged teamId: It is for another team', owner, (next) => (next.teamId = uuid(8))],
  ['epoch epoch: It skips or repeats an epoch', owner, (next) => (next.epoch += 1)],
  ['R-C1 signedBy: signedBy is not the signer', owner, (next) => (next.signedBy = admin.userId)],
  ['allowed', owner, (next) => (next.issuedAt = team.issuedAt)],
  ['R-C2 issuedAt: It is dated before the statement before it', owner, (next) => (next.issuedAt = team.issuedAt - 1)],
  ['allowed', owner, (next) => (next.issuedAt = team.issuedAt + DAY), nothing, { now: team.issuedAt }],
  [
    'R-C2 issuedAt: It is dated more than 24 h ahead',
    owner,
    (next) => (next.issuedAt = team.issuedAt + DAY + 1),
    nothing,
    { now: team.issuedAt },
  ],

  ['allowed', member, takeOver, offered],
  [
    'R-C1 signedBy: The take-over is signed with the key transferTo names',
    member,
    takeOver,
    offered,
    { signerFp: guest.fp },
  ],
  ['R-C4 ownerId: ownerId changes only through the hand-over', owner, takeOver],
  [
    'R-C4 transferTo: The take-over ends the offer',
    member,
    (next) => {
      takeOver(next)
      // Has to run after `takeOver`, which sets `transferTo` to null; the other way round the
      // offer would be gone and the change allowed.
      offered(next)
    },
    offered,
  ],
  [
    'R-C4 formerOwners: The old owner becomes a former owner',
    member,
    (next) => {
      takeOver(next)
      // The user id still matches, so this shows that the key is compared as well.
      next.formerOwners[0]!.fp = guest.fp
    },
    offered,
  ],
  ['R-C1 signedBy: The signer is not a signer in the statement before', member, nothing, offered],
  ["R-C1 signedBy: The signer's key is not the one its row lists", admin, nothing, nothing, { signerFp: undefined }],

  ['R-C5 signerRev: An owner statement lowers signerRev', owner, nothing, nothing, { ownerSignerRev: 2 }],
  ['R-C5 signerRev: An owner statement lowers signerRev', owner, nothing, (prev) => (prev.signerRev = 2)],
  ['allowed', admin, (next) => (next.signerRev = 0), nothing, { ownerSignerRev: 2 }],

  ['allowed', owner, (next) => (next.checkpoint = true)],
  ['R-C4 checkpoint: Only the owner signs a checkpoint', admin, (next) => (next.checkpoint = true)],
  [
    'checkpoint checkpoint: A checkpoint changes nothing but the chain fields',
    owner,
    (next) => Object.assign(next, { checkpoint: true, name: 'Other' }),
  ],
  [
    'R-C4 supersedes: Only the owner signs supersedes',
    admin,
    (next) => (next.supersedes = { epoch: 1, hash: 'c'.repeat(64) }),
  ],
  [
    'authz-1 signedBy: Under authz 1 only the owner signs',
    admin,
    (next) => (next.authz = 2),
    (prev) => (prev.authz = 1),
  ],
])('%s (%#)', (expected, signer, edit, before, context) => {
  expect(verdict(signer, edit, before, context)).toBe(expected)
})

// The numbers are the bytes of the next body, then of the earlier one. 90% of 393,216 is
// 353,894.4, so an admin may grow the body to 353,894 but not to 353,895. Shrinking from 400,000
// to 390,000 passes above that limit, while 524,289 fails even though it is one byte less than
// before.
test.each<[string, number, number, Person, Edit?]>([
  ['allowed', 393_216, 0, owner],
  ['size body: Above the signing cap', 393_217, 0, owner],
  ['allowed', 353_894, 0, admin],
  ['size body: A non-owner grows the body only up to 90% of the signing cap', 353_895, 0, admin],
  ['allowed', 390_000, 400_000, admin],
  ['allowed', 500_000, 400_000, owner, (next) => (next.checkpoint = true)],
  ['allowed', 500_000, 400_000, admin, (next) => next.vaults[0]!.access.pop()],
  ['size body: Above the decoder cap', 524_289, 524_290, owner],
])('%s, at %i bytes after %i', (expected, next, prev, signer, edit = nothing) => {
  // The sizes come from the context, so no statement of that length has to be built.
  expect(verdict(signer, edit, nothing, { bytes: { prev, next } })).toBe(expected)
})
