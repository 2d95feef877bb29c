/** Runs tasks one after the other. */
export class TaskQueue {
  #last: Promise<unknown> = Promise.resolve()

  run<Result>(task: () => Promise<Result>): Promise<Result> {
    const result = this.#last.then(task)
    // The caller handles a failure; the next task runs all the same.
    this.#last = result.catch(() => {})
    return result
  }
}
