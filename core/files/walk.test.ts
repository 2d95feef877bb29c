import { expect, onTestFinished, test, vi } from 'vitest'
import { forEachAtOnce } from './walk.ts'

test('others have a turn of the event loop while a long list of items is processed', async () => {
  let now = 0
  const clock = vi.spyOn(performance, 'now').mockImplementation(() => now)
  onTestFinished(() => clock.mockRestore())
  let processed = 0
  const processedBefore = new Promise<number>((resolve) => setImmediate(() => resolve(processed)))
  await forEachAtOnce(Array.from({ length: 1000 }), new AbortController().signal, () => {
    processed++
    now++
  })
  expect(processed).toBe(1000)
  expect(await processedBefore).toBeLessThan(100)
})
