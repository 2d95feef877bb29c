/*
 * Checks when the connect screen control shows, ticks, skips and hides, on fake timers that start
 * at 0, so that the expected times are plain milliseconds. A helper creates a control, feeds it
 * the first progress and notes on each change callback when a state was first seen. The tests then
 * send further progress, run the timers and compare these notes, the current view and the number
 * of pending timers.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { ConnectProgress } from '#core-model/connect/connect-progress'
import { failing, progressAfter, planThrough, progressOf } from '../../../../../test/window/connect.ts'
import type { ConnectScreenConfig } from '../../../workspace/connect-progress.ts'
import { createConnectScreenControl } from './control.ts'

beforeEach(() => void vi.useFakeTimers({ now: 0 }))
afterEach(() => void vi.useRealTimers())

const READY = { type: 'ready' } as const

function start(progress: ConnectProgress, config: Partial<ConnectScreenConfig> = {}) {
  /** When each state was first drawn. */
  const firstAt = new Map<string, number>()
  const control = createConnectScreenControl({ mode: 'always', pace: 'full', reducedMotion: false, ...config }, () => {
    const view = control.view()
    const ticked = view?.progress.stages.filter(({ status }) => status === 'done').map(({ id }) => id) ?? []
    const handOff = view?.progress.handOff === undefined ? [] : ['handOff']
    for (const seen of [view?.screen ?? 'hidden', view?.motion?.beat ?? 'unpaced', ...ticked, ...handOff])
      if (!firstAt.has(seen)) firstAt.set(seen, Date.now())
  })
  // The constructor does not call back, so `control` is already assigned when the callback first
  // reads it.
  control.update(progress)
  return { control, times: () => Object.fromEntries(firstAt) }
}

// With full pace and four shares on one leg, departing and sailing take 100 + 700, so the first
// tick is at 800. Each further one adds 140 + 700, which gives 1640 and at last 3320; 1300 to
// arrive and 200 to leave end at 4820. In mode "slow" the boat departs at 700, holds from 800
// until the connection is ready at 900, and needs 4720 more: 5620.
test.each<[Partial<ConnectScreenConfig>, route: string[], readyAt: number, times: object]>([
  [{}, ['web'], 0, { shown: 0, 'reach:0': 800, 'identity:0': 1640, arrive: 3320, leaving: 4620, hidden: 4820 }],
  [{}, ['gate', 'web'], 0, { handOff: 2480, hidden: 8100 }],
  [{}, ['a', 'b', 'c', 'web'], 0, { hidden: expect.closeTo(12_000, -2) }],
  [{ pace: 'quick' }, ['web'], 0, { hidden: 2770 }],
  [{ reducedMotion: true }, ['gate', 'web'], 0, { handOff: 400, arrive: 1000, hidden: 1900 }],
  [{ pace: 'off' }, ['web'], 350, { shown: 150, leaving: 600, hidden: 780 }],
  [{ pace: 'off', reducedMotion: true }, ['web'], 350, { hidden: 600 }],
  [{ mode: 'slow' }, ['web'], 900, { shown: 700, hidden: 5620 }],
])('the screen with %j for %j, ready at %d ms, shows each state in time', (config, route, readyAt, expected) => {
  const progress = progressOf(planThrough(...route))
  const { control, times } = start(progress, config)
  vi.advanceTimersByTime(readyAt)
  control.update(progressAfter(progress, READY))
  vi.runAllTimers()
  expect(times()).toMatchObject(expected)
})

test.each<[Partial<ConnectScreenConfig>, readyAt: number]>([
  [{ mode: 'never' }, 5000],
  [{ mode: 'slow' }, 600],
  [{ pace: 'off' }, 100],
])('with %j the screen stays hidden for a connection that is ready at %d ms', (config, readyAt) => {
  const progress = progressOf(planThrough('web'))
  const { control, times } = start(progress, config)
  vi.advanceTimersByTime(readyAt)
  control.update(progressAfter(progress, READY))
  vi.runAllTimers()
  // A screen that is hidden before and after an update causes no callback, so the map stays empty.
  expect(times()).toEqual({})
})

test('the boat waits for the connection, and catches up with a failure; then no timer runs', () => {
  const dialling = progressOf(planThrough('web'), { type: 'step', hop: 0, step: 'dial' })
  const { control, times } = start(dialling)
  vi.runAllTimers()
  // The target 0.125 is half of the first of four shares. Half a share takes 350 ms, after 100 ms
  // to depart, hence 450.
  expect([times()['hold'], control.view()?.motion?.to, control.skip()]).toEqual([450, 0.125, false])

  const failed = progressAfter(dialling, { type: 'step', hop: 0, step: 'auth' }, failing('AUTH_FAILED'))
  control.update(failed)
  expect(control.view()?.progress.phase).toBe('connecting')
  // A sail that catches up takes at most 200 ms, however far it goes.
  vi.advanceTimersByTime(200)
  expect(times()['reach:0']).toBeLessThan(times()['identity:0']!)
  expect(control.view()?.progress).toBe(failed)
  expect(vi.getTimerCount()).toBe(0)
})

test('an attempt is animated once, and not at all if it was ready before it was first seen', () => {
  const progress = progressOf(planThrough('web'))
  const ready = progressAfter(progress, READY)
  expect(start(ready).times()).toEqual({})

  const { control } = start(progress)
  control.update(ready)
  expect(control.skip()).toBe(true)
  // The copy has the same id and start time, so it counts as the attempt that was just skipped.
  control.update({ ...ready })
  expect([control.view(), vi.getTimerCount()]).toEqual([undefined, 0])

  const dropped = progressAfter(ready, { type: 'retry', attempt: 1, error: { kind: 'CONNECTION_LOST', message: '' } })
  control.update(dropped)
  // A halted attempt shows at once with the boat at its real position, so the view holds the very
  // record that was passed in.
  expect(control.view()?.progress).toBe(dropped)
  vi.advanceTimersByTime(1000)
  control.update(
    progressAfter(dropped, { type: 'begin', id: 's1', protocol: 'ssh', label: '', reconnect: true, attempt: 1 }),
  )
  expect(control.view()?.motion).toMatchObject({ kind: 'quick', beat: 'depart' })
})
