/*
 * Checks that a refusal can become a proposal by its own code or by rule R-P2 in its details, and
 * not with another rule or without details.
 */
import { expect, test } from 'vitest'
import { internalError } from '#core-model/errors'
import { needsProposal } from './refusals.ts'

test('a refused change can be proposed only where the owner decides', () => {
  expect(needsProposal(internalError('TEAM_PROPOSAL_REQUIRED'))).toBe(true)
  expect(needsProposal(internalError('TEAM_CHANGE_NOT_ALLOWED', null, { rule: 'R-P2' }))).toBe(true)
  expect(needsProposal(internalError('TEAM_CHANGE_NOT_ALLOWED', null, { rule: 'R-P4' }))).toBe(false)
  expect(needsProposal(internalError('TEAM_CHANGE_NOT_ALLOWED'))).toBe(false)
})
