import { DAY_MS, HOUR_MS } from '#core-model/expiry'
import { bracketAddress } from '#core-model/hosts/host-address'
import type { Host } from '#core-model/hosts/hosts'
import { readableAddress } from '#core-model/text/shown-name'

const MINUTE_MS = 60_000

/** Includes the user and port if the host sets them itself, but not inherited ones. */
export function hostTarget({
  address,
  config,
}: {
  address: string
  config: Pick<Host['config'], 'username' | 'sshPort'>
}): string {
  const user = config.username ? `${config.username}@` : ''
  const shown = readableAddress(address)
  return config.sshPort ? `${user}${bracketAddress(shown)}:${config.sshPort}` : user + shown
}

/** How long ago, for a translated text with the plural form of `count`. */
export function agoParts(at: number, now: number): { unit: 'now' | 'minutes' | 'hours' | 'days'; count: number } {
  const age = now - at
  if (age >= DAY_MS) return { unit: 'days', count: Math.floor(age / DAY_MS) }
  if (age >= HOUR_MS) return { unit: 'hours', count: Math.floor(age / HOUR_MS) }
  return age >= MINUTE_MS ? { unit: 'minutes', count: Math.floor(age / MINUTE_MS) } : { unit: 'now', count: 0 }
}
