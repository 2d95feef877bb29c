/*
 * Checks against a fake clipboard which formats a secret is written in.
 */
import { expect, test } from 'vitest'
import { platformClipboard } from './secret-clipboard.ts'

test('a secret is copied with its marks, or as plain text if those are refused', async () => {
  const written: string[][] = []
  const write = async (formats: object) => {
    // push returns the new length, so the first write is recorded and then refused.
    if (written.push(Object.keys(formats)) === 1) throw new Error('refused')
  }
  await platformClipboard({ readText: async () => '', write }, 'linux').writeSecretText?.('secret')
  expect(written).toEqual([['text/plain', 'x-kde-passwordManagerHint'], ['text/plain']])
})
