import { setImmediate as nextTurn } from 'node:timers/promises'
import { expect, test, vi } from 'vitest'
import { forwardedAgent } from './agent.ts'
import { sshString } from './wire.ts'

test('a host that does not read the answers of the forwarded agent is held back, and then gets them all', async () => {
  const key = { blob: Buffer.alloc(10_000), comment: '', keyRef: '', sign: () => Promise.reject(new Error('unused')) }
  const load = vi.fn(async () => [key])
  const agent = forwardedAgent(load)
  const listKeys = sshString(Buffer.of(11))
  agent.end(Buffer.concat(Array.from({ length: 500 }, () => listKeys)))
  await nextTurn()
  expect(load.mock.calls.length).toBeLessThan(50)
  expect(Buffer.concat(await agent.toArray()).length).toBe(500 * 10_017)
})
