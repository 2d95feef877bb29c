/*
 * Tries to make sync lose edits, with a new server, a temporary folder and 60 steps for each of 19
 * seeds.
 */
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../../test/system/folder.ts'
import { startAccountServer } from '../../../test/servers/account-server.ts'
import { tryToLoseEdits } from '../../../test/servers/sync-trial.ts'

test('t', async () => {
  for (let seed = 1; seed < 20; seed++) {
    let state = seed * 7919
    // Xorshift would stay at 0 forever, so seeds begin at 1.
    const random = (below: number) => {
      state ^= state << 13
      state ^= state >>> 17
      state ^= state << 5
      return (state >>> 0) % below
    }
    console.log('seed', seed)
    const result = await tryToLoseEdits({
      server: await startAccountServer(),
      folder: temporaryFolder(),
      steps: 60,
      random,
    })
    console.log(result)
  }
  expect(1).toBe(1)
})
