import { errorWithText } from '#core-model/error-text'
import { z } from 'zod'
import { isValidNewPassphrase } from '#core-model/settings/passphrase'
import { elapsedMs } from './clock.ts'

const FREE_ATTEMPTS = 5
const BACKOFF_BASE_MS = 30_000

/** The wrong attempts since the last correct one, as they are stored and shown. */
const Attempts = z.object({ failedAttempts: z.int().min(0), backoffUntil: z.number().optional() })
type Attempts = z.infer<typeof Attempts>

/** Counts wrong guesses, and makes the next one wait. */
export class WrongGuesses {
  readonly #clock: () => number
  #count = 0
  /** By `elapsedMs`, because the date may be set during the wait. */
  #waitsUntil = 0

  constructor(clock: () => number) {
    this.#clock = clock
  }

  /** The stored time may be from a clock that was ahead, so the wait is at most what these attempts have earned. */
  restore(stored: unknown): void {
    const { failedAttempts, backoffUntil = 0 } = Attempts.catch({ failedAttempts: 0 }).parse(stored)
    this.#count = failedAttempts
    this.#waitsUntil = elapsedMs() + Math.min(backoffUntil - this.#clock(), delayAfter(failedAttempts))
  }

  get isWaiting(): boolean {
    return elapsedMs() < this.#waitsUntil
  }

  add(): void {
    this.#waitsUntil = elapsedMs() + delayAfter(++this.#count)
  }

  clear(): void {
    this.#count = this.#waitsUntil = 0
  }

  status(): Attempts {
    const attempts = { failedAttempts: this.#count }
    return this.isWaiting ? { ...attempts, backoffUntil: this.#clock() + this.#waitsUntil - elapsedMs() } : attempts
  }
}

/**
 * After the fifth wrong attempt, the next one has to wait for half a minute. The delay doubles with each further one.
 */
function delayAfter(attempts: number): number {
  return attempts < FREE_ATTEMPTS ? 0 : 2 ** (attempts - FREE_ATTEMPTS) * BACKOFF_BASE_MS
}

export function assertPassphrase(text: string): void {
  if (!isValidNewPassphrase(text)) throw errorWithText('VALIDATION_passphrase')
}

export function assertPin(text: string): void {
  if (text.length < 4) throw errorWithText('VALIDATION_pin')
}
