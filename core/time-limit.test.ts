/*
 * Checks with fake timers that a time limit stands still during a question and stays silent once
 * ended.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { TimeLimit } from './time-limit.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('the time while a person is asked does not count', async () => {
  const limit = new TimeLimit(1000, 'CONNECT_TIMEOUT')
  vi.advanceTimersByTime(400)
  const answer = Promise.withResolvers<string>()
  const asked = limit.whileAsking(answer.promise)
  vi.advanceTimersByTime(60_000)
  answer.resolve('yes')
  await asked
  // 400 ms were used before the question and its 60000 do not count, so this makes 990 of 1000,
  // and the next step 1010.
  vi.advanceTimersByTime(590)
  expect(limit.signal.aborted).toBe(false)
  vi.advanceTimersByTime(20)
  expect(limit.signal.reason).toMatchObject({ code: 'CONNECT_TIMEOUT' })
})

test('an ended limit never expires', async () => {
  const limit = new TimeLimit(1000, 'CONNECT_TIMEOUT')
  limit.end()
  await limit.whileAsking(Promise.resolve())
  vi.advanceTimersByTime(2000)
  expect(limit.signal.aborted).toBe(false)
})
