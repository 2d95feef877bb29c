/*
 * Runs one round for each of three faults, each in a fresh run that is stopped afterwards.
 */
import { onTestFinished, test } from 'vitest'
import { startFaultRun } from './faults.ts'

test.each(['sshd killed', 'core killed', 'link silent'] as const)(
  '%s at any moment: nothing is called done that is not, and all comes back',
  async (fault) => {
    const run = await startFaultRun()
    onTestFinished(run.stop)
    await run.round(fault)
  },
)
