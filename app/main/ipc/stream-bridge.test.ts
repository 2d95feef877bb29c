import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { sessionHooks } from '#sessions/session/hooks'
import { ACK_TIMEOUT_MS, StreamBridge } from './stream-bridge.ts'

const OWNER = 1

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/** Connects one session to one window. Tests tell the chunks apart by their lengths. */
function attach() {
  const world = { isLocked: false, windows: 1, shown: [] as number[], nextShells: [] as number[] }
  const released: number[] = []
  const hooks = sessionHooks()
  const bridge = new StreamBridge(
    ({ data, isNextShell }) => {
      if (isNextShell) world.nextShells.push(data.length)
      return world.windows > 0 ? (world.shown.push(data.length), 1) : 0
    },
    () => world.isLocked,
  )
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
    releasedAfter: async (ms = 0) => (await vi.advanceTimersByTimeAsync(ms), released),
  }
}

test('a chunk is released when its owner has acknowledged all of it, and none in advance', async () => {
  const { bridge, world, print, releasedAfter } = attach()
  print(10, 20)
  bridge.ack('id', 2, OWNER)
  bridge.ack('id', 100, OWNER + 1)
  expect(await releasedAfter()).toEqual([])
  bridge.ack('id', 8, OWNER)
  expect(await releasedAfter()).toEqual([10])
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
  expect(await releasedAfter(1)).toEqual([10])
  expect(vi.getTimerCount()).toBe(0)
})

test('output is held while locked and stays in order; acknowledgements lost meanwhile block nothing', async () => {
  const { bridge, world, print, releasedAfter } = attach()
  print(1)
  world.isLocked = true
  print(2, 3)
  bridge.flush()
  world.isLocked = false
  print(4)
  expect([world.shown, bridge.heldBytes('id')]).toEqual([[1], 9])
  bridge.flush()
  bridge.ack('id', 2, OWNER)
  expect([world.shown, await releasedAfter()]).toEqual([
    [1, 2, 3, 4],
    [1, 2],
  ])
})

test('the first output of the next shell is marked, also if the reconnect was not seen under the lock', () => {
  const { bridge, world, print, startNextShell } = attach()
  print(1)
  world.isLocked = true
  print(2)
  startNextShell()
  print(3, 4)
  world.isLocked = false
  bridge.flush()
  expect([world.shown, world.nextShells]).toEqual([[1, 2, 3, 4], [3]])
})

test.each([
  ['ends', [5]],
  ['is detached', []],
])('a session that %s while locked is released at once', async (how, shown) => {
  const { bridge, world, end, print, releasedAfter } = attach()
  world.isLocked = true
  print(5)
  if (how === 'ends') end()
  else bridge.detach('id')
  expect(await releasedAfter()).toEqual([5])
  world.isLocked = false
  bridge.flush()
  expect(world.shown).toEqual(shown)
})
