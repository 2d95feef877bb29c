import type { ResolvedTarget } from '../connect/target.ts'

/** The records whose secrets a macro may type into a session: those of all hosts on its route. */
export interface SecretScope {
  hostIds: string[]
  identityIds: string[]
  keyIds: string[]
  /** The account that each host is logged in to, by host id. */
  accounts: ReadonlyMap<string, string | null>
}

/** Null for a quick address. */
export function secretScopeOf({ host, ctx }: ResolvedTarget): SecretScope | null {
  if (!host) return null
  const legs = [...ctx.hops, { host, resolved: ctx.resolved }]
  const identityIds = legs.flatMap(({ resolved }) => {
    const logins = [resolved.effectiveUsername, resolved.effectivePassword, resolved.effectiveKeyId]
    return [resolved.identityId.value, ...logins.map(({ source }) => (source.kind === 'identity' ? source.id : null))]
  })
  return {
    hostIds: distinct(legs.map((leg) => leg.host.id)),
    identityIds: distinct(identityIds),
    keyIds: distinct(legs.map(({ resolved }) => resolved.effectiveKeyId.value)),
    accounts: new Map(legs.map((leg) => [leg.host.id, leg.resolved.effectiveUsername.value])),
  }
}

function distinct(ids: (string | null | undefined)[]): string[] {
  return [...new Set(ids)].filter((id) => typeof id === 'string')
}
