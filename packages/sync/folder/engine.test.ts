/*
 * Runs a reproducible trial of 80 steps on two devices that share a temporary folder.
 */
import { expect, test } from 'vitest'
import { tryToLoseFolderEdits } from '../../../test/profile/folder-trial.ts'
import { temporaryFolder } from '../../../test/system/folder.ts'

test('two profiles end up equal and lose no edit, whatever the program does that transfers their files', async () => {
  let state = 20_261_226
  // A fixed sequence, so that failures can be reproduced.
  const random = (below: number) => (state = (state * 48_271) % 2_147_483_647) % below
  const { hosts } = await tryToLoseFolderEdits({ folder: temporaryFolder(), devices: 2, steps: 80, random })
  // Two empty profiles would be equal too, so some hosts must exist.
  expect(hosts).toBeGreaterThan(0)
})
