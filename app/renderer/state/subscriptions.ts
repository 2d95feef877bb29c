/** For requests whose failure the person could do nothing about, and whose answer an event or a later request brings. */
export function ignoreFailure(request: Promise<unknown>): void {
  request.catch(() => {})
}

/** Follows one state of the main process: asks once, then listens. An event that overtakes the answer is newer, and wins. */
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

/** One way to end several things. */
export function stopAll(...stops: (() => void)[]): () => void {
  return () => stops.forEach((stop) => stop())
}
