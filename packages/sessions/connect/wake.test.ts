/*
 * Runs `waitForWake` on a clock that only moves when a probe times out or a pause is taken, and
 * compares the exact probes and pauses.
 */
import { expect, test } from 'vitest'
import type { CoreClient } from '#rpc/client'
import { waitForWake } from './wake.ts'

// In the third row 50 ms are left after the first probe. They are raised to the shortest timeout
// of 100, so this wait ends at 2100, past its 2050.
test.each([
  ['awake at once', ['open'], 60_000, true, ['probe 2000']],
  ['a refusal waits out its cycle', ['refused', 'open'], 60_000, true, ['probe 2000', 'pause 2000', 'probe 2000']],
  ['a time-out has done so itself', ['timeout', 'timeout'], 2050, false, ['probe 2000', 'probe 100']],
  ['never past the deadline', ['dns', 'dns'], 2500, false, ['probe 2000', 'pause 2000', 'probe 500', 'pause 500']],
])('%s', async (_, outcomes, waitMs, isAwake, expected) => {
  let now = 0
  const steps: string[] = []
  const request = async (_method: string, { timeoutMs }: { timeoutMs: number }) => {
    steps.push(`probe ${timeoutMs}`)
    const outcome = outcomes.shift()
    if (outcome === 'timeout') now += timeoutMs
    return { outcome }
  }
  const sleep = async (ms: number) => {
    steps.push(`pause ${ms}`)
    now += ms
  }
  const wait = { probe: { host: 'web', port: 22 }, waitMs, clock: () => now, sleep }
  expect(await waitForWake({ request } as unknown as CoreClient, wait)).toBe(isAwake)
  expect(steps).toEqual(expected)
})
