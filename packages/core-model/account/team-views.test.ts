/*
 * Pins down which inputs two of the zod schemas accept. Proposals go through `safeParse`, so a
 * refusal shows up as `false` instead of an exception. The team view is parsed whole first, and
 * then spoiled one field at a time.
 */
import { expect, test } from 'vitest'
import { ProposalOpInput, TeamTrustView } from './team-views.ts'

/**
 * Exactly 64 lowercase hex digits, as the anchored pattern of `Fingerprint` requires. Upper case
 * fails, and so do the 63 digits left by `slice(1)`.
 */
const fp = '0123456789abcdef'.repeat(4)

test.each([
  [{ kind: 'members.invite', op: { userId: 'u', fp } }, true],
  [{ kind: 'members.invite', op: { userId: 'u', fp: fp.toUpperCase() } }, false],
  [{ kind: 'members.invite', op: { userId: 'u', fp: fp.slice(1) } }, false],
  [{ kind: 'vaults.share', op: { vaultId: 'v', userId: 'u', permission: 'view' } }, true],
  [{ kind: 'vaults.share', op: { vaultId: 'v', userId: 'u', permission: 'view', expiresAt: 0 } }, false],
  [{ kind: 'policies.set', op: { key: 'share.maxHours', value: 8, mode: 'unset' } }, false],
  [{ kind: 'vaults.rename', op: { vaultId: 'v' } }, false],
])('the proposal %o is valid: %s', (input, isValid) => {
  expect(ProposalOpInput.safeParse(input).success).toBe(isValid)
})

test('a team view has an explicit null if there is no problem', () => {
  const member = {
    userId: 'u',
    role: 'owner',
    confirmed: true,
    fingerprint: null,
    safetyNumber: null,
    verified: 'no',
  }
  const view = {
    teamId: 't',
    state: 'trusted',
    secured: true,
    migrated: false,
    epoch: 3,
    name: 'Ops',
    ownerId: 'u',
    owner: member,
    members: [member],
    pendingVaults: [],
    problem: null,
    keyChange: null,
    ownerChanged: null,
    mine: false,
    deviceGates: { 'lock.required': false },
  }
  // `z.object` drops unknown keys, so equality also proves that the schema declares every key used
  // here.
  expect(TeamTrustView.parse(view)).toEqual(view)
  // `nullable()` accepts null but not undefined.
  expect(TeamTrustView.safeParse({ ...view, problem: undefined }).success).toBe(false)
  expect(TeamTrustView.safeParse({ ...view, members: [{ ...member, verified: 'maybe' }] }).success).toBe(false)
})
