/*
 * Tests how a statement draft is derived from its base, when overdue deletion records turn into
 * tombstones, and which drafts the encoding round trip refuses. The purge cases build a draft with
 * an edit, let autoPurge change it in place, and read back the ids that carry purgedAt.
 */
import { expect, test } from 'vitest'
import { admin, DAY, owner, signedBy, team, uuid, type Edit, type Person } from '../../../test/profile/team.ts'
import { autoPurge, canonicalDraft, nextDraft } from './drafts.ts'
import { deletionOf } from './vaults.ts'

test('a draft follows its base, and never has version 1', () => {
  const draft = nextDraft({ ...team, checkpoint: true }, 'c'.repeat(64), 5, admin.userId)
  const { checkpoint, epoch, prev, issuedAt, signerRev } = draft
  // The base has epoch 7, so the draft gets 8. toEqual ignores undefined, so leaving checkpoint
  // out of the expectation proves that the flag was dropped.
  expect({ checkpoint, epoch, prev, issuedAt, signerRev, signedBy: draft.signedBy }).toEqual({
    epoch: 8,
    prev: 'c'.repeat(64),
    issuedAt: 5,
    signerRev: 1,
    signedBy: admin.userId,
  })
  const old = { ...team, v: 1 as const, members: [], vaults: [] }
  expect(nextDraft(old, '', 5, owner.userId).v).toBe(2)
})

test('a change purges deletions that are due, unless a signer other than the owner makes a safety change', () => {
  const gone = team.vaults[0]!
  const record = (vaultId: string, at: number) => deletionOf({ ...gone, vaultId }, 2, owner.userId, at)
  const due = record(uuid(101), team.issuedAt - 30 * DAY)
  const fresh = record(uuid(102), team.issuedAt)
  const prev = { ...team, deletedVaults: [due, fresh] }
  const purged = (signer: Person, edit: Edit) => {
    const draft = signedBy(signer, edit, prev)
    autoPurge(prev, draft, signer === owner)
    return draft.deletedVaults.flatMap((entry) => ('purgedAt' in entry ? [entry.vaultId] : []))
  }
  const revoke: Edit = (draft) => draft.vaults[0]!.access.pop()
  const rename: Edit = (draft) => (draft.name = 'Other')
  // Dated long ago but absent from prev, so autoPurge must leave it alone: only a deletion that an
  // earlier statement listed can become a tombstone.
  const deleteNow: Edit = (draft) => draft.deletedVaults.push(record(uuid(103), 0))
  expect(purged(owner, revoke)).toEqual([uuid(101)])
  expect(purged(admin, rename)).toEqual([uuid(101)])
  // Purging here would turn a pure safety change into a mixed one, so even the overdue record
  // stays.
  expect(purged(admin, revoke)).toEqual([])
  expect(purged(owner, deleteNow)).toEqual([uuid(101)])
})

test('a draft that could not be parsed is not signed', () => {
  const refused = (name: string) => ({
    code: 'TEAM_CHANGE_NOT_ALLOWED',
    message: `This change can't be signed: ${name}`,
    details: { rule: 'shape', path: 'body' },
  })
  // Encoding restores the canonical member order, so a reversed list decodes to the original team.
  expect(canonicalDraft({ ...team, members: team.members.toReversed() }).next).toEqual(team)
  const large = { ...team, name: 'x'.repeat(2 ** 19) }
  expect(() => canonicalDraft(large)).toThrow(
    expect.objectContaining(refused('Team statement is above the decoder cap')),
  )
  const twice = { ...team, members: [...team.members, team.members[2]!] }
  expect(() => canonicalDraft(twice)).toThrow(
    expect.objectContaining(refused('Team statement is malformed: member listed twice')),
  )
})
