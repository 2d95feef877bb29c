import { randomInt } from 'node:crypto'
import { MINUTE_MS } from '#core-model/expiry'

const CODE_DIGITS = 6
const CODE_MS = 15 * MINUTE_MS
const CODE_TRIES = 5
/** Beyond this number, the oldest code is removed. */
const MAX_CODES = 10_000

interface MailedCode {
  code: string
  /** The address that the code confirms. */
  email: string
  expiresAt: number
  triesLeft: number
}

/** Codes that were mailed but not yet entered, one for each account. Kept in memory only. */
export class MailedCodes {
  readonly #now: () => number
  readonly #codes = new Map<string, MailedCode>()

  constructor(now: () => number) {
    this.#now = now
  }

  issue(userId: string, email: string): { code: string; expiresAt: number } {
    const code = String(randomInt(10 ** CODE_DIGITS)).padStart(CODE_DIGITS, '0')
    const expiresAt = this.#now() + CODE_MS
    // Inserted again, so that the newest entry is last.
    this.#codes.delete(userId)
    this.#codes.set(userId, { code, email, expiresAt, triesLeft: CODE_TRIES })
    const [oldest] = this.#codes.keys()
    if (this.#codes.size > MAX_CODES && oldest !== undefined) this.#codes.delete(oldest)
    return { code, expiresAt }
  }

  /** Whether this is the code that was sent to the address. Each attempt counts, and a correct code works once. */
  take(userId: string, email: string, typed: string): boolean {
    const mailed = this.#codes.get(userId)
    if (!mailed || mailed.expiresAt <= this.#now() || mailed.triesLeft === 0) return false
    mailed.triesLeft--
    if (mailed.code !== typed || mailed.email !== email) return false
    this.#codes.delete(userId)
    return true
  }
}
