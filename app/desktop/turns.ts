/** Runs pieces of work one after the other. */
export class Turns {
  #last: Promise<unknown> = Promise.resolve()

  take<Result>(work: () => Promise<Result>): Promise<Result> {
    const result = this.#last.then(work)
    // A failure is its caller's, and holds up nobody.
    this.#last = result.catch(() => {})
    return result
  }
}
