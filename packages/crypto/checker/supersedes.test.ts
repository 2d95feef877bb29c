/*
 * Checks how buildSupersedes returns a team to the state that a device last accepted. base is that
 * state and latest is what the server went on to, with each vault id set up for a different
 * outcome. The first test compares the result in detail, and the second moves the due time of a
 * waiting policy change.
 */
import { expect, test } from 'vitest'
import { admin, commitment, newVault, owner, team, uuid, VAULT } from '../../../test/profile/team.ts'
import type { PolicyItem, TeamStatementV3 } from '../statements/statement-v3.ts'
import { authorizeChange } from './check.ts'
import { canonicalDraft } from './drafts.ts'
import { buildSupersedes } from './supersedes.ts'
import { deletionOf } from './vaults.ts'

const issuedAt = team.issuedAt + 60_000
const waiting = (key: string, effectiveAt: number): PolicyItem => ({
  key,
  value: 'ask',
  mode: 'locked',
  reason: 'why',
  prior: { value: 'strict', mode: 'locked' },
  effectiveAt,
})
/**
 * A removal that is already due, so the item disappears from the draft.
 */
const removal: PolicyItem = { key: 'ai.mode', mode: 'unset', prior: { value: 'off', mode: 'locked' }, effectiveAt: 1 }

/** The changes by the server's later statements: a rotated key, and vaults that were purged, restored and created. */
const base: TeamStatementV3 = {
  ...team,
  checkpoint: true,
  authz: 1,
  vaults: [...team.vaults, newVault(uuid(101)), newVault(uuid(102))],
  deletedVaults: [deletionOf(newVault(uuid(103)), 2, owner.userId, 0)],
  policy: { items: [waiting('ssh.hostKeyPolicy', issuedAt + 1), removal] },
}
const rotated = newVault(VAULT, { keyVersion: 2, keyCommits: [1, 2].map((k) => ({ k, c: commitment('a') })) })
/**
 * Compared with the base, vault 101 has been purged, 102 deleted and 103 restored, while 104 and
 * 105 are new. Of the last two, the device saw 105 deleted.
 */
const latest: TeamStatementV3 = {
  ...team,
  epoch: 12,
  vaults: [rotated, ...[103, 104, 105].map((id) => newVault(uuid(id), { access: rotated.access }))],
  deletedVaults: [
    { vaultId: uuid(101), epoch: 9, signedBy: admin.userId, purgedAt: 1 },
    deletionOf(newVault(uuid(102), { logging: true }), 9, admin.userId, 0),
  ],
  closedVersions: [{ vaultId: VAULT, k: 1 }],
}

const input = {
  base,
  latest,
  ownerId: owner.userId,
  epoch: 13,
  prev: 'd'.repeat(64),
  issuedAt,
  signerRev: 1,
  supersedes: { epoch: 7, hash: 'e'.repeat(64) },
  seenDeleted: new Set([uuid(103), uuid(105)]),
  madeBy: () => '?',
}

test('a repair returns to the accepted state, but keeps changes that cannot be undone', () => {
  const { draft, deleted } = buildSupersedes(input)
  expect(draft.authz).toBe(2)
  expect(draft.closedVersions).toEqual(latest.closedVersions)
  expect(draft.policy.items).toEqual([{ key: 'ssh.hostKeyPolicy', value: 'strict', mode: 'locked', reason: 'why' }])
  // The first vault keeps its new key history, with the access of the base. The record of 102
  // becomes a vault again, with the logging flag it was deleted with.
  expect(draft.vaults).toEqual([
    { ...rotated, access: team.vaults[0]!.access },
    newVault(uuid(102), { logging: true }),
    newVault(uuid(103)),
    newVault(uuid(104)),
  ])
  // 103 is not deleted although the device saw it deleted, because the base holds its record.
  expect(draft.deletedVaults).toEqual([
    latest.deletedVaults[0],
    deletionOf(newVault(uuid(105)), 13, owner.userId, issuedAt),
  ])
  expect(deleted).toEqual([{ vaultId: uuid(105), deletedBy: '?' }])
  expect(canonicalDraft(draft).next).toEqual(draft)
  // The draft must also pass as an ordinary successor of the server's latest statement.
  expect(authorizeChange(latest, draft, owner.userId)).toBeNull()
})

// Due at exactly issuedAt. One millisecond later, as in the fixture above, the prior value wins.
test('a repair applies a relaxation that is due', () => {
  const due = { ...base, policy: { items: [waiting('ssh.hostKeyPolicy', issuedAt)] } }
  const { draft } = buildSupersedes({ ...input, base: due })
  expect(draft.policy.items).toEqual([{ key: 'ssh.hostKeyPolicy', value: 'ask', mode: 'locked', reason: 'why' }])
})
