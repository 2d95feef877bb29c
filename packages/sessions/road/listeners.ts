/** Callbacks by session. Adding one twice keeps one; a call works on a copy, so that a callback may leave. */
export class Listeners<Args extends unknown[], Result = unknown> {
  readonly #bySession = new Map<string, Set<(...args: Args) => Result>>()

  add(sessionId: string, listener: (...args: Args) => Result): () => void {
    const set = this.#bySession.get(sessionId) ?? new Set()
    this.#bySession.set(sessionId, set.add(listener))
    return () => set.delete(listener)
  }

  call(sessionId: string, ...args: Args): Result[] {
    return [...(this.#bySession.get(sessionId) ?? [])].map((listener) => listener(...args))
  }

  drop(sessionId: string): void {
    this.#bySession.delete(sessionId)
  }
}
