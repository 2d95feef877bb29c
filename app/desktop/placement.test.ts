import { expect, test } from 'vitest'
import type { Session } from './devtools.ts'
import { Placement } from './placement.ts'

test('a window that is normal for a moment between full screen and maximised keeps its normal size', async () => {
  const [normal, screen] = [
    { left: 40, top: 50, width: 700, height: 500 },
    { left: 0, top: 0, width: 1280, height: 800 },
  ]
  let bounds: object = normal
  const root = { on: () => () => {}, send: async () => ({ bounds }) } as unknown as Session
  const placement = new Placement(
    { min: normal, title: '', chrome: 'system', background: '#000000', query: {} },
    () => {},
  )
  await placement.attach(root, 1)
  for (const [windowState, read] of [
    ['maximized', screen],
    ['fullscreen', screen],
    ['normal', screen],
    ['normal', { ...screen, left: 40 }],
    ['maximized', screen],
  ] as const) {
    bounds = { ...read, windowState }
    await placement.refresh()
  }
  expect(placement.normalBounds).toEqual({ x: 40, y: 50, width: 700, height: 500 })
  bounds = { ...normal, left: 90 }
  await placement.refresh()
  expect(placement.normalBounds).toMatchObject({ x: 90, width: 700 })
})
