/*
 * Kills a process working on a fresh profile once for each step, with 500 hosts per group.
 */
import { join } from 'node:path'
import { test } from 'vitest'
import { temporaryFolder } from '../../system/folder.ts'
import { killDuring, STEPS } from './kill.ts'

test.each(STEPS)('after a kill during a long %s, a profile contains all of it or nothing', async (step) => {
  await killDuring(step, join(temporaryFolder(), 'velmarch.db'), 500)
})
