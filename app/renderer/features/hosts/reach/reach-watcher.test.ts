/*
 * Drives ReachWatcher on fake timers with a probe of fixed duration that records the hosts it is
 * asked about. The tests compare those records and the stored results at chosen moments, so the
 * expected values follow from check duration, tick and interval together.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { Reachability } from '#contract/ipc/views/host-status'
import { ReachWatcher } from './reach-watcher.ts'

const UP = { state: 'up', ms: 3 } as const

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/** A watcher whose checks take `checkMs`; that of host "broken" fails. */
function watcherOf(checkMs: number) {
  const asked: string[] = []
  const watcher = new ReachWatcher((hostId) => {
    asked.push(hostId)
    return new Promise<Reachability>((resolve, reject) =>
      setTimeout(() => (hostId === 'broken' ? reject(new Error('no')) : resolve(UP)), checkMs),
    )
  })
  return { watcher, asked }
}

test('two hosts are checked at a time, and those that were scrolled out of view are skipped', async () => {
  const { watcher, asked } = watcherOf(1000)
  const stops = ['a', 'broken', 'gone', 'b'].map((id) => watcher.watch(id))
  expect(['a', 'b'].map((id) => watcher.get(id))).toEqual([{ state: 'checking' }, undefined])
  // Hosts a and broken fill both places, so gone and b still wait here; at 1000 ms the first two
  // end and b starts.
  stops[2]!()
  await vi.advanceTimersByTimeAsync(2000)
  expect(asked).toEqual(['a', 'broken', 'b'])
  expect(asked.map((id) => watcher.get(id))).toEqual([UP, { state: 'failed' }, UP])
})

test('a host is checked once a minute while it is visible anywhere, and keeps its result meanwhile', async () => {
  const { watcher, asked } = watcherOf(6000)
  const [stopRow, stopCard] = [watcher.watch('a'), watcher.watch('a')]
  stopRow()
  stopRow()
  // The first result arrives at 6000 ms and is due again at 66,000; the next tick after that is at
  // 70,000.
  await vi.advanceTimersByTimeAsync(65_999)
  expect(asked).toHaveLength(1)
  await vi.advanceTimersByTimeAsync(5000)
  expect([asked.length, watcher.get('a')]).toEqual([2, UP])
  stopCard()
  await vi.advanceTimersByTimeAsync(600_000)
  expect([asked.length, vi.getTimerCount()]).toEqual([2, 0])

  // The result is long overdue, so a third check starts at once, and it finishes although its
  // watch has ended.
  watcher.watch('a')()
  await vi.advanceTimersByTimeAsync(6000)
  watcher.expire()
  watcher.watch('a')
  expect(asked).toHaveLength(4)
})

test('every host is checked eventually, even if there are more slow hosts than fit into a minute', async () => {
  const { watcher, asked } = watcherOf(3000)
  for (let host = 0; host < 60; host++) watcher.watch(`host ${host}`)
  // Two at a time and 3 s each, 60 hosts need 30 rounds, or 90 s.
  await vi.advanceTimersByTimeAsync(90_000)
  expect(new Set(asked).size).toBe(60)
})
