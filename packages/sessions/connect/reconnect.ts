import type { Settings } from '#core-model/settings/settings'
import type { ResolvedTarget } from './target.ts'

/** A connection that breaks sooner counts as a failed attempt. A firewall may cut each one after a look at it. */
export const LASTING_MS = 30_000

/** Errors that another attempt cannot fix, or that a person has already decided about. */
export const NOT_RETRIED: readonly string[] = [
  'HOSTKEY_REJECTED',
  'HOSTKEY_REVOKED',
  'AUTH_CANCELLED',
  'NEEDS_INPUT',
  'NOT_FOUND',
  'TEAM_HOST_CHANGED',
  'OTHER_MACHINE',
  'CHAIN_MISSING',
  'MISSING_IDENTITY',
  'MISSING_KEY',
]

/** By the current setting, not the one from when the host was resolved. */
export function reconnectsByItself({ ctx }: ResolvedTarget, settings: Settings): boolean {
  const { source, value } = ctx.resolved.autoReconnect
  return (source.kind === 'default' ? null : value) ?? settings['ssh.autoReconnect']
}

export interface ReconnectOptions {
  initialDelaySec?: number
  capSec?: number
  /** The number of quick attempts. The delay doubles each time. */
  maxAttempts?: number
  /** If set, the attempts then continue forever, at this interval. */
  steadyDelaySec?: number
}

/** Determines when to reconnect after a loss. */
export class ReconnectPolicy {
  readonly maxAttempts: number
  readonly #options: ReconnectOptions

  constructor(options: ReconnectOptions = {}) {
    this.maxAttempts = options.maxAttempts ?? 5
    this.#options = options
  }

  /** The delay before an attempt, counted from 1. Undefined if there are no attempts left. */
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
