import { messageOf } from '#core-model/errors'
import { hash } from 'node:crypto'

export type LeakCheck =
  | { status: 'disabled' }
  | { status: 'clean' }
  | { status: 'leaked'; count: number }
  | { status: 'unavailable'; error: string }

export interface LeakCheckOptions {
  enabled?: boolean
  fetch: typeof fetch
  /** The prefix of the hash is appended to it. */
  rangeUrl?: string
  /** Asks for filler lines, so that the length of the answer tells nothing. On unless false. */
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

/** How often each password was seen, by the upper-case rest of its hash. Filler lines have the count 0. */
function parseRangeResponse(text: string): Map<string, number> {
  const lines = text.matchAll(/^[ \t]*([0-9a-f]{35}):(\d+)[ \t]*$/gim)
  const counts = Array.from(lines, ([, suffix = '', count]) => [suffix.toUpperCase(), Number(count)] as const)
  return new Map(counts.filter(([, count]) => count > 0))
}

/** Only the first five characters of the hash leave the device. Never fails: a notice is all that depends on it. */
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
