import { join } from 'node:path'
import { test } from 'vitest'
import { temporaryFolder } from '../../system/folder.ts'
import { killDuring, STEPS } from './kill.ts'

test.each(STEPS)('killed in a long %s, a profile holds all of it or nothing', async (step) => {
  await killDuring(step, join(temporaryFolder(), 'velmarch.db'), 500)
})
