/*
 * Checks the pure helpers behind the team pages: reading a pasted invitation, telling which
 * refusals become a proposal, and turning two typed days into a time range.
 */
import { expect, test } from 'vitest'
import { VelmarchError } from '#core-model/errors'
import { exportRange } from './dates.ts'
import { inviteToken, needsProposal } from './util.ts'

// The token loses the link, query, fragment and surrounding white space. A link without a token
// comes back unchanged.
test.each([
  ['https://sync.example.com/invite/a-b_c?from=mail#top', 'a-b_c'],
  ['  a-b_c\n', 'a-b_c'],
  ['https://sync.example.com/invite/', 'https://sync.example.com/invite/'],
])('pasting %j joins with %j', (pasted, token) => expect(inviteToken(pasted)).toBe(token))

// The code TEAM_CHANGE_NOT_ALLOWED is not enough by itself: R-P2 leads to a proposal, while R-P4
// or a missing rule does not.
test('a refused change goes to the owner only where the owner decides', () => {
  expect(needsProposal(new VelmarchError('TEAM_PROPOSAL_REQUIRED'))).toBe(true)
  expect(needsProposal(new VelmarchError('TEAM_CHANGE_NOT_ALLOWED', null, { rule: 'R-P2' }))).toBe(true)
  expect(needsProposal(new VelmarchError('TEAM_CHANGE_NOT_ALLOWED', null, { rule: 'R-P4' }))).toBe(false)
  expect(needsProposal(new VelmarchError('TEAM_CHANGE_NOT_ALLOWED'))).toBe(false)
})

// Months count from 0 in `Date`, so `(2024, 2, 1)` is local midnight on 1 March. `to` is the start
// of the day after the last one: 29 February gives 1 March. A day without leading zeros is ignored
// too.
test('a range covers its last day whole, and a day that does not exist bounds nothing', () => {
  const firstOfMarch = new Date(2024, 2, 1).getTime()
  expect(exportRange('2024-03-01', '2024-03-31')).toEqual({ from: firstOfMarch, to: new Date(2024, 3, 1).getTime() })
  expect(exportRange('', '2024-02-29')).toEqual({ to: firstOfMarch })
  expect(exportRange('2024-02-31', '2024-3-1')).toEqual({})
})
