/*
 * Checks how errors are put into words: from their code and details, from their cause, or with
 * their own message if nothing else fits. Errors made by `errorWithText` must give the same words
 * when they are told again.
 */
import { expect, test } from 'vitest'
import { errorText, errorWithText } from './error-text.ts'

// Rows that expect 'as reported' have no entry in the table or lack a detail that the text needs.
// In the last row, the cause has the same message as the error, so the cause is told instead.
test.each([
  [{ code: 'SFTP_PERMISSION_DENIED', details: { path: '/a\n' } }, 'Permission denied: /a\\x0a'],
  [{ code: 1, kind: 'COMMAND_SIGNAL', details: { signal: 'KILL' } }, 'The command was ended by signal KILL.'],
  [
    { code: 'VALIDATION', details: { variant: 'place', names: ['$NAME'], host: 'web' } },
    /^The value of \$NAME for web cannot/,
  ],
  [{ code: 'SFTP_FAILURE', details: { path: '/a', variant: 'EDQUOT' } }, 'Your disk quota is used up: /a'],
  [{ code: 'SFTP_PERMISSION_DENIED' }, 'as reported'],
  [
    {
      code: 'TRANSFER_INCOMPLETE',
      details: {
        path: '/a',
        part: '/b',
        cause: { kind: 'SFTP_FAILURE', details: { path: '/a', variant: 'ENOSPC' } },
      },
    },
    '/a is incomplete: No space left on the disk. All',
  ],
  [{ code: 'ELSE', details: { path: '/a' } }, 'as reported'],
  [{ code: 'TRANSFER_FAILED', details: { cause: { kind: 'CORE_CRASHED', message: 'as reported' } } }, /^Velmarch's/],
])('the error %j is told as %j', (error, text) => {
  expect(errorText({ message: 'as reported', ...error })).toMatch(text)
})

test('an error with a text has its code, and can be told again from its details', () => {
  const error = errorWithText('PERMISSION_DENIED_viewOnly', { vault: 'Ops' })
  expect(error).toMatchObject({ code: 'PERMISSION_DENIED', message: 'The vault “Ops” is view-only.' })
  // The record's message is overwritten, so the sentence has to come from the code, the variant
  // and the vault name.
  expect(errorText({ ...error.toJSON(), message: '' })).toBe(error.message)
})

test('an error that only holds others is told by the first', () => {
  // What a connection to a name with two addresses fails with.
  const refused = new AggregateError([
    new Error('connect ECONNREFUSED 127.0.0.1:1'),
    new Error('connect ECONNREFUSED ::1:1'),
  ])
  expect(errorWithText('AI_UNREACHABLE_at', { url: 'a', cause: refused }).message).toMatch('127.0.0.1:1')
})
