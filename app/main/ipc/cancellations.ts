import { errorWithText } from '#core-model/error-text'

/** Requests that a window can cancel, by the ids that it gave them. */
export class Cancellations {
  readonly #running = new Map<string, AbortController>()

  async run<Result>(id: string | undefined, work: (signal: AbortSignal) => Promise<Result>): Promise<Result> {
    const cancellation = new AbortController()
    if (id) this.#running.set(id, cancellation)
    try {
      return await work(cancellation.signal)
    } finally {
      if (id) this.#running.delete(id)
    }
  }

  cancel(id: string): void {
    this.#running.get(id)?.abort(errorWithText('CANCELLED'))
  }
}
