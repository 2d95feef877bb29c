/*
 * Keeps one set of listeners per event; `emit` calls them synchronously, in the order they were
 * added.
 */
import type { Dispose } from './desktop-shell.ts'

/** Event listeners, by event. */
export class Listeners<Events extends { [Event in keyof Events]: (...args: never[]) => void }> {
  readonly #sets: { [Event in keyof Events]?: Set<Events[Event]> } = {}

  on<Event extends keyof Events>(event: Event, listener: Events[Event]): Dispose {
    // A function added twice is held once, so either `Dispose` removes it.
    const set = (this.#sets[event] ??= new Set())
    set.add(listener)
    return () => set.delete(listener)
  }

  emit<Event extends keyof Events>(event: Event, ...args: Parameters<Events[Event]>): void {
    for (const listener of this.#sets[event] ?? []) listener(...args)
  }
}
