import { hash } from 'node:crypto'
import { messageOf } from '#core-model/errors'

export type LeakCheck =
  | { status: 'disabled' }
  | { status: 'clean' }
  | { status: 'leaked'; count: number }
  | { status: 'unavailable'; error: string }

export interface LeakCheckOptions {
  enabled?: boolean
  fetch: typeof fetch
  /** The prefix of the hash is appended to this URL. */
  rangeUrl?: string
  /** Requests padding, so that the length of the response reveals nothing. On by default. */
  padding?: boolean
  signal?: AbortSignal
}

const SHA1_PREFIX_CHARS = 5
const RANGE_URL = 'https://api.pwnedpasswords.com/range/'

export function passwordSha1Hex(password: string): string {
  return hash('sha1', password, 'hex').toUpperCase()
}

export function splitSha1(sha1: string): { prefix: string; suffix: string } {
  if (!/^[0-9a-f]{40}$/i.test(sha1)) throw new Error('expected a 40-char SHA-1 hex string')
  const text = sha1.toUpperCase()
  return { prefix: text.slice(0, SHA1_PREFIX_CHARS), suffix: text.slice(SHA1_PREFIX_CHARS) }
}

/**
 * Maps the remaining characters of each hash, in upper case, to how often the password was found. Padding entries have
 * a count of 0.
 */
function parseRangeResponse(text: string): Map<string, number> {
  const lines = text.matchAll(/^[ \t]*([0-9a-f]{35}):(\d+)[ \t]*$/gim)
  const counts = Array.from(lines, ([, suffix = '', count]) => [suffix.toUpperCase(), Number(count)] as const)
  return new Map(counts.filter(([, count]) => count > 0))
}

/** Sends only the first five characters of the hash. Never rejects, because the result is only used for a warning. */
export async function checkPasswordLeaked(password: string, options: LeakCheckOptions): Promise<LeakCheck> {
  if (options.enabled !== true) return { status: 'disabled' }
  const { prefix, suffix } = splitSha1(passwordSha1Hex(password))
  try {
    const response = await options.fetch((options.rangeUrl ?? RANGE_URL) + prefix, {
      headers: options.padding === false ? {} : { 'Add-Padding': 'true' },
      signal: options.signal ?? null,
    })
    if (!response.ok) return { status: 'unavailable', error: `HTTP ${response.status}` }
    const count = parseRangeResponse(await response.text()).get(suffix)
    return count === undefined ? { status: 'clean' } : { status: 'leaked', count }
  } catch (error) {
    return { status: 'unavailable', error: messageOf(error) }
  }
}
