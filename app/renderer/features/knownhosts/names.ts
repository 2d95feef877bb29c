import type { EntityView } from '#contract/ipc/views/entities'
import type { Host, KnownHost } from '#core-model/hosts/hosts'
import { splitKnownHost } from '#core-model/hosts/known-hosts'
import { i18n } from '../../i18n/i18n.ts'

export type KnownHostView = EntityView<'known_host'>

export const isHashed = ({ hostPattern }: Pick<KnownHost, 'hostPattern'>): boolean => hostPattern.startsWith('|1|')

/** "name:port" for an entry of one host, with the way there if it has one; any other pattern unchanged. */
export function hostAndPort(entry: Pick<KnownHost, 'hostPattern' | 'port'>): string {
  const { way, name } = splitKnownHost(entry.hostPattern)
  const isWhole = isHashed(entry) || /[,*]|^\[.*\]:/.test(name)
  const machine = isWhole ? withoutBrackets(name) : `${name}:${entry.port}`
  if (way.length === 0) return machine
  // What a ProxyCommand runs is not in the entry.
  const through = way.map((one) => withoutBrackets(one).replace(/^command:.*/, 'ProxyCommand')).join(' → ')
  return i18n.t('knownhosts:list.through', { name: machine, way: through })
}

const withoutBrackets = (name: string): string => name.replace(/^\[([^\]]+)\]:(\d+)$/, '$1:$2')

/** A hash means nothing to a person, so such an entry is named after the first saved host that it matches. */
export function entryName(entry: KnownHost, linked: readonly Host[] | undefined): string {
  return isHashed(entry) ? (linked?.[0]?.label ?? i18n.t('knownhosts:list.hashed')) : hostAndPort(entry)
}
