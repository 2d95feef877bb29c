/** Runs tasks one after the other, in the order of the calls. An error is only passed on to the caller of that task. */
export class TaskQueue {
  #last: Promise<unknown> = Promise.resolve()

  run<Result>(task: () => Result | Promise<Result>): Promise<Result> {
    const result = this.#last.then(task)
    this.#last = result.catch(() => {})
    return result
  }

  /** Waits for all tasks that were added so far. */
  async settled(): Promise<void> {
    await this.#last
  }
}
