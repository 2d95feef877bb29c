import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'

const CHECK_MS = 10_000
/** A collection takes some 30 ms, which should be worth it. */
const WORTH_BYTES = 32 * 1024 * 1024
/** The part of its time that an idle process works. */
const IDLE = 0.05

/**
 * Returns memory to the system while the process is idle. V8 collects garbage only when it needs room, and the C library
 * keeps freed buffers that lie between others: after a large copy or a flood of output up to 200 MB would stay with a
 * process that needs them no more.
 */
export function returnMemoryWhenIdle(checkMs = CHECK_MS): void {
  let release: (() => void) | undefined
  let checked = performance.eventLoopUtilization()
  let leastBytes = process.memoryUsage.rss()
  const check = (): void => {
    const { utilization } = performance.eventLoopUtilization(checked)
    checked = performance.eventLoopUtilization()
    const bytes = process.memoryUsage.rss()
    leastBytes = Math.min(leastBytes, bytes)
    if (utilization > IDLE || bytes < leastBytes + WORTH_BYTES) return
    release ??= memoryRelease()
    release()
    // What remains is in use.
    leastBytes = Infinity
  }
  setInterval(check, checkMs).unref()
}

function memoryRelease(): () => void {
  setFlagsFromString('--expose-gc')
  const collect = runInNewContext('gc') as () => void
  const trim = heapTrim()
  return () => {
    collect()
    // Also some 10 ms for each 100 MB, so a key press may pass between the two.
    setImmediate(() => trim?.(0n))
  }
}

interface ForeignFunctions {
  dlopen(
    library: null,
    signatures: { malloc_trim: { arguments: ['u64']; return: 'i32' } },
  ): { functions: { malloc_trim: (keptBytes: bigint) => number } }
}

/** Only glibc has it. The interface is experimental: should it change, the freed buffers stay. */
function heapTrim(): ((keptBytes: bigint) => number) | undefined {
  try {
    const ffi = process.getBuiltinModule('node:ffi') as unknown as ForeignFunctions
    return ffi.dlopen(null, { malloc_trim: { arguments: ['u64'], return: 'i32' } }).functions.malloc_trim
  } catch {
    return undefined
  }
}
