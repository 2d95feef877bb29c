import os from 'node:os'
import { onTestFinished, vi } from 'vitest'

/** Replaces timers and the computer's uptime. Returns a function that lets it sleep: time passes, but no timer runs. */
export function fakeUptime(): (minutes: number) => void {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] })
  let asleepMs = 0
  const uptime = vi.spyOn(os, 'uptime').mockImplementation(() => (performance.now() + asleepMs) / 1000)
  onTestFinished(() => {
    vi.useRealTimers()
    uptime.mockRestore()
  })
  return (minutes) => void (asleepMs += minutes * 60_000)
}
