import { setImmediate as nextTurn } from 'node:timers/promises'
import { expect, test, vi } from 'vitest'
import { forwardedAgent } from './agent.ts'
import { sshString, uint32 } from './wire.ts'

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

test('hosts that ask for many signatures leave the event loop to others', async () => {
  const sign = vi.fn(async () => Buffer.alloc(1))
  const key = { blob: Buffer.alloc(50), comment: '', keyRef: '', sign }
  const request = sshString(Buffer.concat([Buffer.of(13), sshString(key.blob), sshString('data'), uint32(0)]))
  const agents = Array.from({ length: 3 }, () => forwardedAgent(async () => [key]))
  for (const agent of agents) agent.resume().end(Buffer.concat(Array.from({ length: 20 }, () => request)))
  for (let turn = 1; sign.mock.calls.length < 60; turn++) {
    await nextTurn()
    expect(sign.mock.calls.length).toBeLessThanOrEqual(turn)
  }
})
