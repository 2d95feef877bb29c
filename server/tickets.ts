import { newToken } from './secrets.ts'

/** Above this many the oldest goes, so that asking for tickets never fills the memory. */
const MAX_TICKETS = 100_000

interface Ticket<Value> {
  value: Value
  expiresAt: number
}

/** Short-lived proofs of something that the server has seen, each good for one use. A restart forgets them. */
export class Tickets<Value> {
  readonly #lifetimeMs: number
  readonly #now: () => number
  readonly #tickets = new Map<string, Ticket<Value>>()

  constructor(lifetimeMs: number, now: () => number) {
    this.#lifetimeMs = lifetimeMs
    this.#now = now
  }

  issue(value: Value): { ticket: string; expiresAt: number } {
    // All live equally long, so that the oldest end first.
    for (const [old, { expiresAt }] of this.#tickets) {
      if (expiresAt > this.#now() && this.#tickets.size < MAX_TICKETS) break
      this.#tickets.delete(old)
    }
    const [ticket, expiresAt] = [newToken(), this.#now() + this.#lifetimeMs]
    this.#tickets.set(ticket, { value, expiresAt })
    return { ticket, expiresAt }
  }

  /** What a ticket stands for. It stays good, in case the rest of the request is refused. */
  read(ticket: string): Value | undefined {
    const known = this.#tickets.get(ticket)
    return known && known.expiresAt > this.#now() ? known.value : undefined
  }

  spend(ticket: string): Value | undefined {
    const value = this.read(ticket)
    this.#tickets.delete(ticket)
    return value
  }
}
