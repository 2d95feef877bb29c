/*
 * Runs a task of 5 ms steps beside a list of 500 trivial items. If the list advanced one item per
 * turn, about 500 long steps would pass before it ended, not under 50.
 */
import { setImmediate as nextTurn } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { mapInSlices, yieldIfOverdue } from './time-slice.ts'

test('a task with long steps does not hold up one with many short steps', async () => {
  let isDone = false
  let longSteps = 0
  async function takeLongSteps(): Promise<void> {
    for (; !isDone; longSteps++) {
      await yieldIfOverdue()
      for (const end = performance.now() + 5; performance.now() < end;);
    }
  }
  const other = takeLongSteps()
  await nextTurn()
  await mapInSlices(Array.from({ length: 500 }), () => {})
  isDone = true
  await other
  expect(longSteps).toBeLessThan(50)
})
