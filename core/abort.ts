/**
 * Settles as the promise does, or rejects with the signal's reason once that aborts. A value that arrives later goes to
 * `discard`.
 */
export function orAbort<Value>(
  promise: Promise<Value>,
  signal: AbortSignal,
  discard?: (value: Value) => void,
): Promise<Value> {
  return new Promise((resolve, reject) => {
    const abort = (): void => reject(signal.reason)
    if (signal.aborted) abort()
    signal.addEventListener('abort', abort, { once: true })
    promise
      .then((value) => (signal.aborted ? discard?.(value) : resolve(value)), reject)
      .finally(() => signal.removeEventListener('abort', abort))
  })
}
