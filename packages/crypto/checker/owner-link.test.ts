/*
 * Checks when a device may accept a statement of the owner that doesn't directly follow its head,
 * and which vaults such a statement removes. Most cases start from the shared team as head and an
 * anchor signed later, then change one detail on either side. An expected null means accepted;
 * otherwise the exact refusal text is compared.
 */
import { expect, test } from 'vitest'
import {
  admin,
  commitment,
  DAY,
  newVault,
  owner,
  signedBy,
  team,
  uuid,
  VAULT,
  type Edit,
} from '../../../test/profile/team.ts'
import type { TeamStatementV2 } from '../statements/statement-v2.ts'
import type { KeyHistory, TeamStatementV3 } from '../statements/statement-v3.ts'
import { wipedBy } from './key-history.ts'
import { jumpRefusal, supersedesRefusal, type LinkContext } from './owner-link.ts'
import { deletionOf } from './vaults.ts'

const vault = team.vaults[0]!
/**
 * The clock is 90 days past the head, so an anchor of day 31 is not too far ahead unless a case
 * overrides now.
 */
const context: LinkContext = {
  presentedFp: owner.fp,
  ownerSignerRev: 1,
  seenDeleted: new Map(),
  now: team.issuedAt + 90 * DAY,
}

/** An anchor that the owner signs 31 days after the head. */
const anchor = (edit: Edit = () => {}, days = 31): TeamStatementV3 =>
  signedBy(owner, (draft) => {
    // Epoch and date are set before the edit runs, so a case can override both. Epoch 20 leaves
    // room for deletions at epoch 10, between the head's 7 and the anchor.
    draft.epoch = 20
    draft.issuedAt = team.issuedAt + days * DAY
    edit(draft)
  })

const remove: Edit = (s) => {
  s.vaults = []
  s.deletedVaults = [deletionOf(vault, 10, owner.userId, team.issuedAt)]
}
/**
 * The tombstone must be dated from 30 days after the head up to the anchor's own date. Day 30
 * passes, one millisecond earlier is too early, and day 32 lies after the anchor of day 31.
 */
const purge =
  (purgedAt: number, epoch = 10): Edit =>
  (s) => {
    s.vaults = []
    s.deletedVaults = [{ vaultId: VAULT, epoch, signedBy: owner.userId, purgedAt }]
  }
/**
 * Edits mutate their argument, so the head is cloned to keep the shared team intact for the other
 * cases.
 */
const edited = (edit: Edit): TeamStatementV3 => {
  const copy = structuredClone(team)
  edit(copy)
  return copy
}
/** Four versions, of which the first two are older than commitments and the third has none. */
const gap = { keyVersion: 4, legacyThrough: 2, keyCommits: [{ k: 4, c: commitment('d') }] }
/**
 * The last argument of Object.assign overrides gap's keyVersion and keyCommits but keeps
 * legacyThrough at 2. With versions 2, 4 and 5, the 2 is legacy, the 4 is known and the 5 is new.
 * Version 3 existed in the head without a commitment, so adding one now is refused.
 */
const commits =
  (...versions: number[]): Edit =>
  (s) =>
    Object.assign(s.vaults[0]!, gap, { keyVersion: 5, keyCommits: versions.map((k) => ({ k, c: commitment('d') })) })

// Columns are the refusal, the edit of the anchor, the edit of the head and overrides of the
// context. The first failing check decides the text, so each case must pass all the checks before
// its own. The date case sets now to one millisecond before day 30, which puts the anchor of day
// 31 just over the 24 hours allowed.
test.each<[string | null, Edit, Edit?, Partial<LinkContext>?]>([
  [null, () => {}],
  ['it is for another team', (c) => (c.teamId = uuid(8))],
  ['it is not signed by the owner', (c) => (c.signedBy = admin.userId)],
  ['it names another owner', (c) => Object.assign(c, { ownerId: admin.userId, signedBy: admin.userId })],
  ["it is not signed with the owner's key this device knows", () => {}, undefined, { presentedFp: admin.fp }],
  ["it does not list its signer's key as the owner", (c) => (c.members[0]!.fp = admin.fp)],
  ['it is not newer than this device’s head', (c) => (c.epoch = team.epoch)],
  ['its signerRev is below the owner’s highest', () => {}, undefined, { ownerSignerRev: 2 }],
  ['unknown version', (c) => (c.authz = 3)],
  ['a lower authz or catalogue', (c) => (c.authz = 1)],
  ['it is dated more than 24 h ahead', () => {}, undefined, { now: team.issuedAt + 30 * DAY - 1 }],
  ['it is dated before this device’s head', (c) => (c.issuedAt = team.issuedAt - 1)],
  ['Not one of the delays', (c) => (c.governance.relaxDelayMinutes = 1)],

  [`vault ${VAULT} is left out`, (c) => (c.vaults = [])],
  [null, remove],
  [null, purge(team.issuedAt + 30 * DAY)],
  [`vault ${VAULT} is purged before it could be`, purge(team.issuedAt + 30 * DAY - 1)],
  [`vault ${VAULT} is purged before it could be`, purge(team.issuedAt + 32 * DAY)],
  [null, purge(team.issuedAt + 30 * DAY), remove],
  [`purged vault ${VAULT} changes`, purge(2), purge(1)],
  [`vault ${VAULT} has other commitments`, (c) => (c.vaults[0]!.keyCommits[0]!.c = commitment('z'))],
  [`vault ${VAULT} lowers keyVersion`, (c) => (c.vaults[0]!.keyVersion = 1), (h) => (h.vaults[0]!.keyVersion = 2)],
  [`vault ${VAULT} lowers legacyThrough`, () => {}, (h) => (h.vaults[0]!.legacyThrough = 1)],
  [null, commits(2, 4, 5), (h) => Object.assign(h.vaults[0]!, gap)],
  [
    `vault ${VAULT} adds a commitment for an existing version`,
    commits(3, 4, 5),
    (h) => Object.assign(h.vaults[0]!, gap),
  ],
  [
    `restored vault ${uuid(101)} has other commitments than this device recorded`,
    (c) => c.vaults.push(newVault(uuid(101))),
    undefined,
    { seenDeleted: new Map([[uuid(101), newVault(uuid(101), { keyCommits: [{ k: 1, c: commitment('z') }] })]]) },
  ],
])('a jump: %s (%#)', (expected, edit, head = () => {}, more) => {
  expect(jumpRefusal(edited(head), anchor(edit), { ...context, ...more })).toBe(expected)
})

/**
 * Version 2 rows carry no commitments, and entriesOf gives them legacyThrough 3. The owner's
 * fingerprint is still needed, as it is compared with presentedFp.
 */
const old: TeamStatementV2 = {
  ...team,
  v: 2,
  members: [{ userId: owner.userId, fp: owner.fp, role: 'owner' }],
  vaults: [{ vaultId: VAULT, keyVersion: 3, access: [], logging: false }],
}

test('a vault of an old statement may be missing after thirty days, if this device skips ahead', () => {
  const without: Edit = (c) => (c.vaults = [])
  const supersedes = { epoch: 7, hash: 'e'.repeat(64) }
  // Epoch 7 has to be known with this hash, or the last expectation would stop at "split" before
  // the vaults are compared. That case is refused even at day 31, because the allowance for
  // missing vaults holds only for jumps.
  const hashes = new Map([[7, supersedes.hash]])
  expect(jumpRefusal(old, anchor(without, 31), context)).toBeNull()
  expect(jumpRefusal(old, anchor(without, 29), context)).toBe(`vault ${VAULT} is left out`)
  expect(supersedesRefusal(old, { ...anchor(without, 31), supersedes }, hashes, context)).toBe(
    `vault ${VAULT} is left out`,
  )
})

test.each([
  [null, { epoch: 6, hash: 'f' }],
  ['it supersedes nothing', undefined],
  ['it supersedes a statement after this device’s head', { epoch: 8, hash: 'f' }],
  ['split', { epoch: 5, hash: 'f' }],
  ['it supersedes another statement than this device verified', { epoch: 6, hash: 'e' }],
])('a statement that supersedes another: %s', (expected, supersedes) => {
  // Only epoch 6 is known here. Epoch 5 is therefore undecidable, 8 lies beyond the head's 7, and
  // 6 with another hash is a contradiction.
  expect(supersedesRefusal(team, { ...anchor(), supersedes }, new Map([[6, 'f']]), context)).toBe(expected)
})

test('the vaults that a statement removes from this device keep their key history', () => {
  const tombstone = { vaultId: uuid(101), epoch: 1, signedBy: owner.userId, purgedAt: 1 }
  const history = ({ vaultId, keyVersion, legacyThrough, keyCommits }: KeyHistory) => ({
    vaultId,
    keyVersion,
    legacyThrough,
    keyCommits,
  })
  const next = anchor((c) => {
    remove(c)
    c.deletedVaults.push(tombstone)
  })
  const purged = { vaultId: uuid(101), keyVersion: 0, legacyThrough: 0, keyCommits: [] }
  expect(wipedBy(team, next)).toEqual([history(vault), purged])
  expect(wipedBy({ ...team, deletedVaults: [tombstone] }, next)).toEqual([history(vault)])
  // The old head's history is used although next has a deletion record for the same vault, hence
  // legacyThrough 3 and no commitments.
  expect(wipedBy(old, next)).toEqual([{ vaultId: VAULT, keyVersion: 3, legacyThrough: 3, keyCommits: [] }, purged])
})
