/*
 * Carries the events of one profile from its lifecycle to the services that subscribed. Listeners
 * run in the order of subscription, and a failing one is logged without stopping the others.
 */
import { createLogger } from '#core-model/logger'
import type { ProfileEvents } from '../context/context.ts'

const logger = createLogger('container')

type Listener<Name extends keyof ProfileEvents> = (...args: ProfileEvents[Name]) => unknown

export class ProfileEmitter {
  #listeners: { [Name in keyof ProfileEvents]?: Set<Listener<Name>> } = {}

  on<Name extends keyof ProfileEvents>(event: Name, listener: Listener<Name>): () => void {
    const all: { [Key in Name]?: Set<Listener<Key>> } = this.#listeners
    // Being a Set, it holds a listener once even if it is added twice, and the first stop function
    // then removes it.
    const listeners = (all[event] ??= new Set()).add(listener)
    return () => void listeners.delete(listener)
  }

  /** Calls all listeners synchronously, and waits for all of them. Never fails. */
  async emit<Name extends keyof ProfileEvents>(event: Name, ...args: ProfileEvents[Name]): Promise<void> {
    // Promise.try also turns a synchronous throw into a rejection, so one catch covers both.
    const call = (listener: Listener<Name>) =>
      Promise.try(() => listener(...args)).catch((error: unknown) => logger.warn('a listener failed', { event, error }))
    // The copy fixes who is called: a listener added during this round waits for the next event.
    await Promise.all([...(this.#listeners[event] ?? [])].map(call))
  }

  clear(): void {
    this.#listeners = {}
  }
}
