import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'

const CHECK_MS = 10_000
/** A collection takes some 30 ms, which should be worth it. */
const WORTH_BYTES = 32 * 1024 * 1024
/** The part of its time that an idle process works. */
const IDLE = 0.05

/**
 * Returns memory to the system while the process is idle. V8 collects garbage only when it needs room, so after a large
 * copy or a flood of output up to 100 MB would stay with a process that needs them no more.
 */
export function returnMemoryWhenIdle(checkMs = CHECK_MS): void {
  let collect: (() => void) | undefined
  let checked = performance.eventLoopUtilization()
  let leastBytes = usedBytes()
  const check = (): void => {
    const { utilization } = performance.eventLoopUtilization(checked)
    checked = performance.eventLoopUtilization()
    const bytes = usedBytes()
    leastBytes = Math.min(leastBytes, bytes)
    if (utilization > IDLE || bytes < leastBytes + WORTH_BYTES) return
    // What remains is in use.
    leastBytes = bytes
    collect ??= garbageCollector()
    collect()
  }
  setInterval(check, checkMs).unref()
}

function usedBytes(): number {
  const { heapTotal, external } = process.memoryUsage()
  return heapTotal + external
}

function garbageCollector(): () => void {
  setFlagsFromString('--expose-gc')
  return runInNewContext('gc') as () => void
}
