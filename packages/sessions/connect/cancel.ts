/*
 * Ends a wait early when an AbortSignal fires, by rejecting with a CANCELLED error.
 * unlessCancelled leaves the work itself running, while sleep builds on it and also clears its
 * timer.
 */
import { errorWithText } from '#core-model/error-text'
import { VelmarchError } from '#core-model/errors'

export function sleep(ms: number, signal?: AbortSignal): Promise<void> {
  const { promise, resolve } = Promise.withResolvers<void>()
  const timer = setTimeout(resolve, ms)
  return unlessCancelled(promise, signal).finally(() => clearTimeout(timer))
}

/** Stops waiting for work that cannot be cancelled itself, such as a question to the person. */
export function unlessCancelled<Value>(work: Promise<Value>, signal: AbortSignal | undefined): Promise<Value> {
  if (!signal) return work
  return new Promise((resolve, reject) => {
    const cancel = (): void => reject(cancelled())
    // A signal that was aborted before this call fires no further event, so the listener alone
    // would miss it.
    if (signal.aborted) cancel()
    signal.addEventListener('abort', cancel)
    void work.then(resolve, reject).finally(() => signal.removeEventListener('abort', cancel))
  })
}

export function throwIfCancelled(signal: AbortSignal | undefined): void {
  if (signal?.aborted) throw cancelled()
}

function cancelled(): VelmarchError {
  return errorWithText('CANCELLED')
}
