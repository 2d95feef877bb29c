/*
 * Checks that a signed team proposal opens unchanged and that altered ones are refused with the
 * expected message. `open` signs any value with `signBody` directly, so malformed proposals get a
 * valid signature and the refusal comes from their content.
 */
import { expect, test } from 'vitest'
import { SIGNED_DOMAINS } from '../labels.ts'
import { guest, member, provider, team, VAULT } from '../../../test/profile/team.ts'
import { openTeamProposal, signTeamProposal, type TeamProposal } from './proposal.ts'
import { signBody } from './signed-body.ts'

const WEEK = 604_800_000

/**
 * Expires exactly one week after `createdAt`, the longest span accepted; one millisecond more is
 * refused below.
 */
const proposal: TeamProposal = {
  v: 1,
  proposalId: 'A'.repeat(22),
  teamId: team.teamId,
  proposer: member.userId,
  baseEpoch: 7,
  createdAt: 1,
  expiresAt: 1 + WEEK,
  kind: 'vaults.share',
  op: { vaultId: VAULT, userId: guest.userId, permission: 'view' },
}
const policy = { key: 'ai.approvedProviders', value: ['https://a'], mode: 'locked' }

const open = (value: unknown) => {
  const signed = signBody(provider, SIGNED_DOMAINS.proposal, value, member.signSk, 1e6)
  return openTeamProposal(provider, signed, member.signPk)
}

test('a proposal can be opened unchanged', () => {
  expect(openTeamProposal(provider, signTeamProposal(provider, proposal, member.signSk), member.signPk)).toEqual(
    proposal,
  )
  expect(open({ ...proposal, kind: 'policies.set', op: policy })).toMatchObject({ op: policy })
})

/**
 * The entries are distinct because each starts with its index, so the refusal is not about
 * duplicates. Together they have 60 × 280 = 16,800 characters, well within the 1e6 passed to
 * `signBody`.
 */
const largeValue = Array.from({ length: 60 }, (_, i) => `${i}`.padEnd(280))

// The changes replace whole top-level properties, so a new `op` must be complete. Messages about a
// team statement come from the shared field tests, which proposals reuse for policy values.
test.each<[string, object]>([
  ['Proposal is malformed', { expiresAt: 1 }],
  ['Proposal is malformed', { expiresAt: 2 + WEEK }],
  ['Proposal is malformed', { proposalId: 'A'.repeat(21) }],
  ['Proposal is malformed', { kind: 'vaults.purge' }],
  ['Proposal is malformed', { kind: 'vaults.revoke', op: { vaultId: VAULT } }],
  ['Signed body is not canonical', { op: { ...proposal.op, note: 1 } }],
  ['Proposal is malformed', { kind: 'policies.set', op: { ...policy, mode: 'unset' } }],
  ['Proposal is malformed', { kind: 'policies.set', op: { ...policy, value: largeValue } }],
  ['Team statement is malformed: policy value', { kind: 'policies.set', op: { ...policy, value: undefined } }],
  [
    'Team statement is malformed: policy value entry listed twice',
    { kind: 'policies.set', op: { ...policy, value: ['a', 'a'] } },
  ],
])('%s (%#)', (message, changes) => {
  const opened = () => open({ ...proposal, ...changes })
  expect(opened).toThrow(expect.objectContaining({ code: 'CRYPTO_BAD_SIGNATURE', message }))
})
