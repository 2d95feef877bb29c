import { expect, test } from 'vitest'
import { VelmarchError } from '#core-model/errors'
import { needsProposal } from './refusals.ts'

test('a refused change can be proposed only where the owner decides', () => {
  expect(needsProposal(new VelmarchError('TEAM_PROPOSAL_REQUIRED'))).toBe(true)
  expect(needsProposal(new VelmarchError('TEAM_CHANGE_NOT_ALLOWED', null, { rule: 'R-P2' }))).toBe(true)
  expect(needsProposal(new VelmarchError('TEAM_CHANGE_NOT_ALLOWED', null, { rule: 'R-P4' }))).toBe(false)
  expect(needsProposal(new VelmarchError('TEAM_CHANGE_NOT_ALLOWED'))).toBe(false)
})
