import { setTimeout as delay } from 'node:timers/promises'
import type { Page } from 'playwright'
import type { Entity } from '#core-model/records/entities'

/** Saves 500 at a time, like the window itself. */
export async function saveAll(page: Page, entities: readonly Entity[]): Promise<void> {
  await page.evaluate(`(async (entities) => {
    while (entities.length > 0) {
      const answers = await Promise.all(entities.splice(0, 500).map((entity) => velmarch.invoke('entities.save', { entity })))
      for (const { error } of answers) if (error) throw new Error(error.message)
    }
  })(${JSON.stringify(entities)})`)
}

export type Timer = (act: () => Promise<unknown>) => Promise<number>

/**
 * Measures the CPU time of the page's thread for an action, including drawing, so that other programs do not matter.
 */
export async function busyTimer(page: Page): Promise<Timer> {
  const devtools = await page.context().newCDPSession(page)
  await devtools.send('Performance.enable', { timeDomain: 'threadTicks' })
  async function busyMs(): Promise<number> {
    await delay(80)
    const { metrics } = await devtools.send('Performance.getMetrics')
    return 1000 * metrics.find(({ name }) => name === 'TaskDuration')!.value
  }
  return async (act) => {
    const before = await busyMs()
    await act()
    return (await busyMs()) - before
  }
}

/** Waits until the window has read all lists ahead, since that would be measured, too. */
export async function untilIdle(timed: Timer): Promise<void> {
  let idleSeconds = 0
  while (idleSeconds < 3) idleSeconds = (await timed(() => delay(1000))) < 20 ? idleSeconds + 1 : 0
}

export async function repeated(
  timed: Timer,
  count: number,
  act: () => Promise<unknown>,
  before?: () => Promise<unknown>,
): Promise<number[]> {
  const times: number[] = []
  while (times.length < count) {
    await before?.()
    times.push(await timed(act))
  }
  return times
}

export function report(name: string, times: number[], bar?: number): void {
  const sorted = times.toSorted((a, b) => a - b)
  const [median, worst] = [sorted[sorted.length >> 1]!, sorted.at(-1)!].map((ms) => ms.toFixed(1))
  console.log(`${name.padEnd(26)} median ${median} ms, worst ${worst} ms${bar ? ` (bar: ${bar} ms)` : ''}`)
}
