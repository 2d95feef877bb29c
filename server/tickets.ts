import { newToken } from './secrets.ts'

/** Beyond this number, the oldest ticket is removed, so that requests for tickets cannot exhaust the memory. */
const MAX_TICKETS = 100_000

interface Ticket<Value> {
  value: Value
  expiresAt: number
}

/** Short-lived tokens that each stand for something the server has verified, and work once. Kept in memory only. */
export class Tickets<Value> {
  readonly #lifetimeMs: number
  readonly #now: () => number
  readonly #tickets = new Map<string, Ticket<Value>>()

  constructor(lifetimeMs: number, now: () => number) {
    this.#lifetimeMs = lifetimeMs
    this.#now = now
  }

  issue(value: Value): { ticket: string; expiresAt: number } {
    // All tickets have the same lifetime, so the oldest expire first.
    for (const [old, { expiresAt }] of this.#tickets) {
      if (expiresAt > this.#now() && this.#tickets.size < MAX_TICKETS) break
      this.#tickets.delete(old)
    }
    const [ticket, expiresAt] = [newToken(), this.#now() + this.#lifetimeMs]
    this.#tickets.set(ticket, { value, expiresAt })
    return { ticket, expiresAt }
  }

  /** The value of a ticket. Does not use it up, in case the rest of the request is refused. */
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
