/*
 * Drives `Streams` with a fake peer that takes the place of the app. Only `performance` is faked,
 * so time stands still until a test moves it. Full chunks are sent within the call to `output`, so
 * the checks can follow at once.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { JsonRpcPeer } from '#rpc/peer'
import { Streams } from './streams.ts'

const nothing = () => {}

test('a flood goes only a little ahead while another terminal prints, and loses nothing', () => {
  vi.useFakeTimers({ toFake: ['performance'] })
  onTestFinished(() => void vi.useRealTimers())
  const sent: Record<string, number> = {}
  const send = (text: string) => {
    const { method, params } = JSON.parse(text)
    if (method === 'stream.data') sent[params.sid] = (sent[params.sid] ?? 0) + Buffer.from(params.data, 'base64').length
  }
  const app = new JsonRpcPeer({ send, close: nothing, onMessage: () => nothing, onClose: () => nothing })
  const streams = new Streams(app)
  const [flood, other] = ['flood', 'other'].map((sid) => streams.open({ write: nothing, close: nothing }, sid))
  const print = (bytes: number) => {
    // Two pieces pass the chunk size of 65,536 bytes, so the flood leaves in chunks of 100,000.
    for (let at = 0; at < bytes; at += 50_000) flood!.output(Buffer.alloc(50_000))
  }
  print(1_000_000)
  expect(sent['flood']).toBe(1_000_000)
  flood!.acknowledge(1_000_000)

  other!.output(Buffer.alloc(100_000))
  print(1_000_000)
  // Two chunks go out; then 200,000 unacknowledged bytes exceed the shared limit of 196,608, and
  // the total stays at 1,200,000.
  expect(sent['flood']).toBeLessThan(1_500_000)
  for (let chunk = 0; chunk < 10; chunk++) flood!.acknowledge(100_000)
  expect(sent['flood']).toBe(2_000_000)

  other!.output(Buffer.alloc(100_000))
  print(1_000_000)
  // Ending sends the 800,000 bytes that still wait, without an acknowledgement.
  flood!.end({ reason: 'closed' })
  expect(sent['flood']).toBe(3_000_000)
})

test('a host may send less while its output is shown slowly, and as much as before once it is not', () => {
  vi.useFakeTimers({ toFake: ['performance'] })
  onTestFinished(() => void vi.useRealTimers())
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
  // 100,000 bytes shown in 1000 ms give a window below the minimum, so it becomes 524,288 instead
  // of 3,145,728.
  expect(show(1000)).toBeLessThan(atFirst / 2)
  expect(show(1)).toBe(atFirst)
})
