import { expect, onTestFinished, test, vi } from 'vitest'
import { JsonRpcPeer } from '#rpc/peer'
import { Streams } from './streams.ts'

test('a host may send less while its output is shown slowly, and as much as before once it is not', () => {
  vi.useFakeTimers({ toFake: ['performance'] })
  onTestFinished(() => void vi.useRealTimers())
  const nothing = () => {}
  const app = new JsonRpcPeer({ send: nothing, close: nothing, onMessage: () => nothing, onClose: () => nothing })
  let allowed = 0
  const stream = new Streams(app).open({ write: nothing, close: nothing, allow: (bytes) => (allowed = bytes) })
  const show = (afterMs: number): number => {
    const output = Buffer.alloc(100_000)
    stream.output(output)
    vi.advanceTimersByTime(afterMs)
    stream.acknowledge(output.length)
    return allowed
  }
  const atFirst = show(1)
  expect(show(1000)).toBeLessThan(atFirst / 2)
  expect(show(1)).toBe(atFirst)
})
