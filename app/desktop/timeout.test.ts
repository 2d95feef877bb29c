/*
 * Silence must fail with the name of who was asked, while an answer delayed by a blocked event
 * loop must still count.
 */
import { setTimeout as delay } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { withTimeout } from './timeout.ts'

test('a missing answer is an error, unless this process was too busy to receive it', async () => {
  await expect(withTimeout(40, 'The bus', new Promise(() => {}))).rejects.toThrow('The bus does not answer')
  const answer = withTimeout(100, 'The bus', delay(120, 'late'))
  // Blocks the thread for 200 ms, past both the answer at 120 ms and the limit of 100 ms; the
  // overdue interval then ticks once, not 20 times.
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 200)
  expect(await answer).toBe('late')
})
