/** Tells listeners of something that has happened. One that fails undoes nothing, and keeps no other from hearing. */
export class Emitter<Event> {
  readonly #listeners = new Set<(event: Event) => void>()
  readonly #onFailure: (error: unknown) => void

  constructor(onFailure: (error: unknown) => void) {
    this.#onFailure = onFailure
  }

  /** Gives the way to stop. */
  on(listener: (event: Event) => void): () => void {
    this.#listeners.add(listener)
    return () => void this.#listeners.delete(listener)
  }

  emit(event: Event): void {
    for (const listener of this.#listeners)
      try {
        listener(event)
      } catch (error) {
        this.#onFailure(error)
      }
  }

  clear(): void {
    this.#listeners.clear()
  }
}
