/*
 * Checks which choices and reports of an import the schemas accept, and that parsing leaves valid
 * ones unchanged.
 */
import { expect, test } from 'vitest'
import { newId } from '../ids.ts'
import { ImportChoices, ImportReport } from './import-records.ts'

test('choices for conflicts and key files are validated', () => {
  const choices = { perConflict: {}, targetVaultId: newId(), targetGroupId: null }
  expect(ImportChoices.parse(choices)).toEqual(choices)
  expect(ImportChoices.safeParse({ ...choices, perConflict: { host: 'merge' } }).success).toBe(false)
  // The keys are checked too: a draft reference has at least one character.
  expect(ImportChoices.safeParse({ ...choices, perConflict: { '': 'skip' } }).success).toBe(false)
})

test('a report counts only the types that were created', () => {
  const report = { created: { host: 2 }, updated: 0, skipped: 1, warnings: [] }
  expect(ImportReport.parse(report)).toEqual(report)
  // Types may be left out of `created`, but a key that is no record type, such as `hosts`, is
  // refused.
  expect(ImportReport.safeParse({ ...report, created: { hosts: 2 } }).success).toBe(false)
})
