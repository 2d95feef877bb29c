/** Runs tasks one after the other, in the order of the calls. A failure reaches only the caller of that task. */
export class TaskQueue {
  #last: Promise<unknown> = Promise.resolve()

  run<Result>(task: () => Result | Promise<Result>): Promise<Result> {
    const result = this.#last.then(task)
    this.#last = result.catch(() => {})
    return result
  }

  /** Waits for the tasks that were given so far. */
  async settled(): Promise<void> {
    await this.#last
  }
}
