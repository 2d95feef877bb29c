/*
 * Plays both ends of a StreamBridge: the session that prints through its hooks, and the window
 * that acknowledges bytes. A chunk counts as released once the promise from its data hook
 * resolves. Fake timers let the tests step through the silence limit exactly.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { sessionHooks } from '#sessions/session/hooks'
import { ACK_TIMEOUT_MS, StreamBridge } from './stream-bridge.ts'

const OWNER = 1

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/** Connects one session to one window. Tests tell the chunks apart by their lengths. */
function attach() {
  const world = { windows: 1, shown: [] as number[], nextShells: [] as number[] }
  const released: number[] = []
  const hooks = sessionHooks()
  const bridge = new StreamBridge(({ data, isNextShell }) => {
    if (isNextShell) world.nextShells.push(data.length)
    // The return value is the number of windows reached. With 0 the bridge expects no
    // acknowledgement.
    return world.windows > 0 ? (world.shown.push(data.length), 1) : 0
  })
  bridge.setOwner('id', OWNER)
  bridge.attach({ id: 'id', hooks })
  return {
    bridge,
    world,
    startNextShell: () => hooks.nextShell.emit(''),
    end: () => hooks.closed.emit(undefined),
    print: (...lengths: number[]) => {
      for (const length of lengths) void hooks.data.fire(new Uint8Array(length))?.then(() => released.push(length))
    },
    // Even an advance by 0 ms lets pending promise callbacks run, so releases that have just
    // happened are in the list.
    releasedAfter: async (ms = 0) => (await vi.advanceTimersByTimeAsync(ms), released),
  }
}

test('a chunk is released when its owner has acknowledged all of it, and none in advance', async () => {
  const { bridge, world, print, releasedAfter } = attach()
  // The chunks end at 10 and 30 bytes in total. The 2 bytes reach neither mark, and the 100 come
  // from a page that is not the owner.
  print(10, 20)
  bridge.ack('id', 2, OWNER)
  bridge.ack('id', 100, OWNER + 1)
  expect(await releasedAfter()).toEqual([])
  bridge.ack('id', 8, OWNER)
  expect(await releasedAfter()).toEqual([10])
  // The surplus is cut to the 30 bytes sent so far. Otherwise the next chunk, which ends at 60,
  // would already be covered.
  bridge.ack('id', 100, OWNER)
  print(30)
  expect(await releasedAfter()).toEqual([10, 20])
  world.windows = 0
  print(40)
  expect(await releasedAfter()).toEqual([10, 20, 40])
})

test('output in flight is released only after continuous silence, whatever changes the system clock', async () => {
  const { bridge, print, releasedAfter } = attach()
  print(10)
  await releasedAfter(ACK_TIMEOUT_MS - 1)
  bridge.ack('id', 1, OWNER)
  vi.setSystemTime(0)
  expect(await releasedAfter(ACK_TIMEOUT_MS - 1)).toEqual([])
  // The acknowledgement came at 14,999 ms, so the first timer finds 1 ms of silence at 15,000 and
  // runs on for the remaining 14,999.
  expect(await releasedAfter(1)).toEqual([10])
  expect(vi.getTimerCount()).toBe(0)
})

test('the first output of the next shell is marked', () => {
  const { world, print, startNextShell } = attach()
  print(1)
  startNextShell()
  print(2, 3)
  // The chunk of 2 bytes uses up the mark, so the one of 3 bytes is ordinary output again.
  expect([world.shown, world.nextShells]).toEqual([[1, 2, 3], [2]])
})

test.each(['ends', 'is detached'])('output in flight is released at once when its session %s', async (how) => {
  const { bridge, end, print, releasedAfter } = attach()
  print(5)
  if (how === 'ends') end()
  else bridge.detach('id')
  expect(await releasedAfter()).toEqual([5])
})
