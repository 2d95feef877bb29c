import { expect, test } from 'vitest'
import { returnMemoryWhenIdle } from './idle-memory.ts'

test('an idle process collects what its work has left', async () => {
  // In a shorter time, a busy machine makes the little work of this test look like much.
  returnMemoryWhenIdle(1000)
  const left = [new WeakRef(Buffer.alloc(64 * 1024 * 1024, 1))]
  await expect.poll(() => left[0]!.deref() === undefined, { interval: 200, timeout: 30_000 }).toBe(true)
})
