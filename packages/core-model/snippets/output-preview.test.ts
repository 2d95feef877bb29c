/*
 * Runs one output through the default limits of four lines and 200 characters, so "1" and "2" drop
 * out.
 */
import { expect, test } from 'vitest'
import { outputPreview } from './output-preview.ts'

test('the last lines that are not empty are shown', () => {
  const output = `1\r\n2\n\x1b[1;32m3\x1b[0m\t\n\n  \n4\n${'x'.repeat(250)}\n6\r\n`
  expect(outputPreview(output)).toEqual(['3', '4', `${'x'.repeat(200)}…`, '6'])
})
