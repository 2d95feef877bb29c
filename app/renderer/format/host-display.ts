import { DAY_MS, HOUR_MS } from '#core-model/expiry'

const MINUTE_MS = 60_000

/** How long ago, for a translated text with the plural form of `count`. */
export function agoParts(at: number, now: number): { unit: 'now' | 'minutes' | 'hours' | 'days'; count: number } {
  const age = now - at
  if (age >= DAY_MS) return { unit: 'days', count: Math.floor(age / DAY_MS) }
  if (age >= HOUR_MS) return { unit: 'hours', count: Math.floor(age / HOUR_MS) }
  return age >= MINUTE_MS ? { unit: 'minutes', count: Math.floor(age / MINUTE_MS) } : { unit: 'now', count: 0 }
}
