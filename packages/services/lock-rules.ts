import { z } from 'zod'
import { isValidNewPassphrase } from '#core-model/settings/passphrase'
import { validationError } from './vault-rules.ts'

const FREE_ATTEMPTS = 5
const BACKOFF_BASE_MS = 30_000

/** The wrong attempts since the last correct one. */
export const Attempts = z.object({ failedAttempts: z.int().min(0), backoffUntil: z.number().optional() })
export type Attempts = z.infer<typeof Attempts>

export const NO_ATTEMPTS: Attempts = { failedAttempts: 0 }

/**
 * After the fifth wrong attempt, the next one has to wait for half a minute. The delay doubles with each further one.
 */
export function afterWrongGuess(attempts: Attempts, now: number): Attempts {
  const failedAttempts = attempts.failedAttempts + 1
  if (failedAttempts < FREE_ATTEMPTS) return { failedAttempts }
  return { failedAttempts, backoffUntil: now + 2 ** (failedAttempts - FREE_ATTEMPTS) * BACKOFF_BASE_MS }
}

export function isBackingOff({ backoffUntil = 0 }: Attempts, now: number): boolean {
  return now < backoffUntil
}

/** Removes a delay that is over. */
export function attemptsAt(attempts: Attempts, now: number): Attempts {
  return isBackingOff(attempts, now) ? attempts : { failedAttempts: attempts.failedAttempts }
}

export function assertPassphrase(text: string): void {
  if (!isValidNewPassphrase(text))
    throw validationError('The app lock passphrase must be at least 8 characters and not only digits')
}

export function assertPin(text: string): void {
  if (text.length < 4) throw validationError('The PIN must be at least 4 characters')
}
