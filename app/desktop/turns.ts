/** Runs tasks one after the other. */
export class Turns {
  #last: Promise<unknown> = Promise.resolve()

  take<Result>(work: () => Promise<Result>): Promise<Result> {
    const result = this.#last.then(work)
    // The caller handles a failure; the next task runs all the same.
    this.#last = result.catch(() => {})
    return result
  }
}
