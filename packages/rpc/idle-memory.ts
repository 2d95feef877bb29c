import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'

const CHECK_MS = 10_000
/** A collection takes some 30 ms, which should be worth it. */
const WORTH_BYTES = 32 * 1024 * 1024
/** The part of its time that an idle process works. */
const IDLE = 0.05

/**
 * Returns memory to the system while the process is idle. V8 collects garbage only when it needs room, so after a large
 * copy or a flood of output up to 200 MB would stay with a process that needs them no more.
 */
export function returnMemoryWhenIdle(checkMs = CHECK_MS): void {
  let release: (() => void) | undefined
  let checked = performance.eventLoopUtilization()
  let leastBytes = process.memoryUsage.rss()
  let releasedFrom = 0
  let mayHaveGarbage = true
  const check = (): void => {
    const { utilization } = performance.eventLoopUtilization(checked)
    checked = performance.eventLoopUtilization()
    const bytes = process.memoryUsage.rss()
    leastBytes = Math.min(leastBytes, bytes)
    // The first time may come too soon, and what closes connections needs a second time anyway.
    mayHaveGarbage ||= utilization > IDLE || bytes < releasedFrom - WORTH_BYTES
    if (utilization > IDLE || !mayHaveGarbage || bytes < leastBytes + WORTH_BYTES) return
    // If little was returned, what remains is in use until there was work again.
    mayHaveGarbage = false
    releasedFrom = bytes
    release ??= memoryRelease()
    release()
  }
  setInterval(check, checkMs).unref()
}

function memoryRelease(): () => void {
  setFlagsFromString('--expose-gc')
  const collect = runInNewContext('gc') as () => void
  const trim = heapTrim()
  return () => {
    collect()
    // Not at once, so that a key press may pass between the two.
    setImmediate(() => trim?.(0n))
  }
}

interface ForeignFunctions {
  dlopen(
    library: null,
    signatures: { malloc_trim: { arguments: ['u64']; return: 'i32' } },
  ): { functions: { malloc_trim: (keptBytes: bigint) => number } }
}

/**
 * The C library keeps freed buffers if they lie between others: 100 MB after a few floods of output. Returning them
 * takes 25 ms. Only glibc has this function, and the interface is experimental: should it change, the buffers stay.
 */
function heapTrim(): ((keptBytes: bigint) => number) | undefined {
  try {
    const ffi = process.getBuiltinModule('node:ffi') as unknown as ForeignFunctions
    return ffi.dlopen(null, { malloc_trim: { arguments: ['u64'], return: 'i32' } }).functions.malloc_trim
  } catch {
    return undefined
  }
}
