import type { EntityView } from '#contract/ipc/views/entities'
import type { Host, KnownHost } from '#core-model/hosts/hosts'
import { i18n } from '../../i18n/i18n.ts'

export type KnownHostView = EntityView<'known_host'>

export const isHashed = ({ hostPattern }: Pick<KnownHost, 'hostPattern'>): boolean => hostPattern.startsWith('|1|')

/** "name:port" for an entry of one host; any other pattern unchanged. */
export function hostAndPort(entry: Pick<KnownHost, 'hostPattern' | 'port'>): string {
  const { hostPattern, port } = entry
  const bracketed = /^\[([^\]]+)\]:(\d+)$/.exec(hostPattern)
  if (bracketed) return `${bracketed[1]}:${bracketed[2]}`
  return isHashed(entry) || /[,*]/.test(hostPattern) ? hostPattern : `${hostPattern}:${port}`
}

/** A hash means nothing to a person, so such an entry is named after the first saved host that it matches. */
export function entryName(entry: KnownHost, linked: readonly Host[] | undefined): string {
  return isHashed(entry) ? (linked?.[0]?.label ?? i18n.t('knownhosts:list.hashed')) : hostAndPort(entry)
}
