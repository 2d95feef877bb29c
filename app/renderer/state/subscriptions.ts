/** For requests whose failure needs no message, because an event or a later request brings the same result. */
export function ignoreFailure(request: Promise<unknown>): void {
  request.catch(() => {})
}

/**
 * Follows a state of the main process: fetches it once, then listens. An event that arrives before the answer is newer.
 */
export function mirror<State>(
  ask: () => Promise<State>,
  listen: (listener: (state: State) => void) => () => void,
  apply: (state: State) => void,
): () => void {
  let isAnswerWanted = true
  const stop = listen((state) => {
    isAnswerWanted = false
    apply(state)
  })
  ignoreFailure(ask().then((state) => isAnswerWanted && apply(state)))
  return () => {
    isAnswerWanted = false
    stop()
  }
}

/** Combines several functions that stop something into one. */
export function stopAll(...stops: (() => void)[]): () => void {
  return () => stops.forEach((stop) => stop())
}
