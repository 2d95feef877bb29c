/** The promise, or the signal's reason as soon as it aborts. What the promise then still gives is for `discard`. */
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
