/*
 * Checks which plan a drop gets from its protocol, file count and total size, and how the name of
 * a clipboard item is reduced to a plain file name.
 */
import { expect, test } from 'vitest'
import { planTerminalUpload, TERMINAL_UPLOAD_CONFIRM_BYTES as LARGE, terminalUploadName } from './terminal-upload.ts'

// The nine files stay just below the count that asks. LARGE - 1 plus 1 adds up to LARGE exactly,
// which already asks. Ten files of LARGE pass both limits, and `many` wins.
test.each([
  ['ssh', [], { kind: 'refuse', reason: 'empty' }],
  ['telnet', [1], { kind: 'refuse', reason: 'telnet' }],
  ['serial', [1], { kind: 'refuse', reason: 'serial' }],
  ['local', [LARGE], { kind: 'local' }],
  ['mosh', Array(9).fill(1), { kind: 'upload' }],
  ['ssh', [LARGE - 1, 1], { kind: 'upload', confirm: { reason: 'large', files: 2, bytes: LARGE } }],
  ['ssh', Array(10).fill(LARGE), { kind: 'upload', confirm: { reason: 'many', files: 10, bytes: 10 * LARGE } }],
] as const)('a drop on %s of %j', (protocol, sizes, plan) => {
  const files = sizes.map((size: number) => ({ size }))
  expect(planTerminalUpload(protocol, files)).toEqual(plan)
})

test('more files than the shell could take are refused before any question', () => {
  // Empty objects are enough, because the count is checked before any size is read.
  expect(planTerminalUpload('ssh', Array(1001).fill({}))).toEqual({ kind: 'refuse', reason: 'tooMany' })
})

test('the name of a clipboard item cannot contain a path', () => {
  expect(['../x', 'C:\\a\\ b ', ' .. ', 'a/'].map(terminalUploadName)).toEqual(['x', 'b', 'file', 'file'])
})
