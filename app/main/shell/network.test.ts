/*
 * Feeds `watchNetwork` a fixed list of readings under fake timers and notes how many are left at
 * each change.
 */
import type { NetworkInterfaceInfo } from 'node:os'
import { expect, onTestFinished, test, vi } from 'vitest'
import { watchNetwork } from './network.ts'

const at = (address: string, internal = false): NetworkInterfaceInfo[] => [
  { address, internal, family: 'IPv4', netmask: '', mac: '', cidr: null },
]

test('only a changed address counts, but not the order, the loopback address or a failed check', () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const looks = [
    { eth: at('10.0.0.2'), wlan: at('10.0.1.2') },
    { wlan: at('10.0.1.2'), eth: at('10.0.0.2'), lo: at('127.0.0.2', true) },
    undefined,
    { eth: at('10.0.0.2'), wlan: at('10.0.1.2') },
    { eth: at('10.0.0.2') },
    { eth: at('10.0.0.2') },
  ]
  const changesWithLeft: number[] = []
  // The undefined entry makes this throw, which plays the failed check.
  const read = () => looks.shift() ?? expect.unreachable()
  const stop = watchNetwork({ onChange: () => changesWithLeft.push(looks.length), read })
  // One reading is taken at once and five follow, every 5 s. The fourth tick loses `wlan`, with
  // one left.
  vi.advanceTimersByTime(25_000)
  stop()
  expect(changesWithLeft).toEqual([1])
})
