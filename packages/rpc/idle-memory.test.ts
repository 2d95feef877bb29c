import { expect, test } from 'vitest'
import { returnMemoryWhenIdle } from './idle-memory.ts'

test('an idle process collects what its work has left', async () => {
  returnMemoryWhenIdle(50)
  const left = [new WeakRef(Buffer.alloc(64 * 1024 * 1024))]
  await expect.poll(() => left[0]!.deref() === undefined).toBe(true)
})
