export interface ReconnectOptions {
  initialDelaySec?: number
  capSec?: number
  /** The quick attempts, each after twice the wait of the one before. */
  maxAttempts?: number
  /** With it the attempts go on for ever, at this interval. */
  steadyDelaySec?: number
}

/** When to try again what has dropped. */
export class ReconnectPolicy {
  readonly maxAttempts: number
  readonly #options: ReconnectOptions

  constructor(options: ReconnectOptions = {}) {
    this.maxAttempts = options.maxAttempts ?? 5
    this.#options = options
  }

  /** The wait before an attempt, counted from 1. None when they are used up. */
  delayMs(attempt: number): number | undefined {
    const { initialDelaySec = 1, capSec = 30, steadyDelaySec } = this.#options
    if (!Number.isInteger(attempt) || attempt < 1) return undefined
    if (attempt <= this.maxAttempts) return Math.min(initialDelaySec * 2 ** (attempt - 1), capSec) * 1000
    return steadyDelaySec === undefined ? undefined : steadyDelaySec * 1000
  }

  isSteady(attempt: number): boolean {
    return attempt > this.maxAttempts && this.#options.steadyDelaySec !== undefined
  }
}
