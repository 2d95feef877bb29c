import { expect, test } from 'vitest'
import type { CastEvent } from '#core-model/terminal/asciicast'
import { CastPlayer, type PlayerTimers } from './cast-player.ts'

/** Logs what reaches the screen: "+text" for output, "size" for a resize and "=size" for a reset. */
function playerOf(events: CastEvent[], options: { speed?: number; skipIdle?: boolean } = {}) {
  const shown: string[] = []
  const clock = manualClock()
  const sink = {
    reset: (cols: number, rows: number) => void shown.push(`=${cols}x${rows}`),
    write: (text: string) => void shown.push(`+${text}`),
    resize: (cols: number, rows: number) => void shown.push(`${cols}x${rows}`),
  }
  const cast = { header: { version: 2, width: 80, height: 24 } as const, events }
  const player = new CastPlayer(cast, sink, { ...options, timers: clock.timers })
  return { player, pass: clock.pass, shown: () => shown.splice(0) }
}

function manualClock() {
  let now = 0
  let due: { at: number; run: () => void; handle: number } | undefined
  let handles = 0
  const timers: PlayerTimers = {
    now: () => now,
    setTimeout(run, ms) {
      due = { at: now + ms, run, handle: ++handles }
      return handles
    },
    clearTimeout(handle) {
      if (due?.handle === handle) due = undefined
    },
  }
  return {
    timers,
    pass: (ms: number) => {
      const end = now + ms
      while (due && due.at <= end) {
        const { at, run } = due
        due = undefined
        now = at
        run()
      }
      now = end
    },
  }
}

const EVENTS: CastEvent[] = [
  [0, 'o', 'a'],
  [2, 'o', 'b'],
  [2, 'i', 'typed'],
  [2, 'r', '100x30'],
  [2, 'r', '0x0'],
  [12, 'o', 'c'],
]

test('playback keeps the recorded timing, stops at the end, and then starts again', () => {
  const { player, pass, shown } = playerOf(EVENTS)
  expect(shown()).toEqual(['=80x24'])
  player.play()
  pass(0)
  expect(shown()).toEqual(['+a'])
  pass(1999)
  expect(shown()).toEqual([])
  pass(1)
  expect(shown()).toEqual(['+b', '100x30'])
  pass(60_000)
  expect(player.state).toMatchObject({ playing: false, position: 12, duration: 12 })
  shown()
  player.play()
  expect(shown()).toEqual(['=80x24', '+a'])
})

test('a new speed applies from the current position', () => {
  const { player, pass } = playerOf(EVENTS, { speed: 0.1 })
  player.play()
  pass(2000)
  expect(player.state).toMatchObject({ speed: 0.5, position: 1 })
  player.setSpeed(10)
  pass(500)
  expect(player.state).toMatchObject({ speed: 4, position: 3 })
})

test('seeking forward continues from the current screen, and seeking back starts from the beginning', () => {
  const { player, shown } = playerOf(EVENTS)
  player.seek(1)
  player.seek(5)
  expect(shown()).toEqual(['=80x24', '+a', '+b', '100x30'])
  player.seek(3)
  expect(shown()).toEqual([])
  player.seek(1.5)
  expect(shown()).toEqual(['=80x24', '+a'])
  player.seek(99)
  expect(player.position).toBe(12)
})

test('skipping idle time keeps the position between two events', () => {
  const { player, shown } = playerOf(EVENTS, { skipIdle: true })
  expect(player.duration).toBe(2)
  player.seek(1.5)
  shown()
  player.setSkipIdle(false)
  expect(player.state).toMatchObject({ position: 2.5, duration: 12 })
  player.seek(9)
  player.setSkipIdle(true)
  expect(player.position).toBe(2)
  expect(shown()).toEqual([])
})

test('no write is longer than the limit of the terminal', () => {
  const { player, shown } = playerOf([
    [0, 'o', 'x'],
    [1, 'o', 'y'.repeat(199_999)],
  ])
  player.seek(1)
  expect(shown().map(({ length }) => length - 1)).toEqual([5, 65_536, 65_536, 65_536, 3392])
})
