import type { ConfigOverrides } from '#core-model/hosts/host-config'
import type { Group, Host } from '#core-model/hosts/hosts'
import type { EntityService } from './context.ts'

export const ROUTE_FIELDS = ['hostChain', 'proxy'] as const
type Route = Pick<ConfigOverrides, (typeof ROUTE_FIELDS)[number]>
/** The part of a record that decides which groups it inherits from. */
export type Place = Pick<Host | Group, 'vaultId' | 'parentGroupId'>

/**
 * The part of its route that a host or group had from the groups above it, and that its new place says nothing about.
 * Without it, a private address would be looked for in whichever network one happens to be in.
 */
export async function routeLeftBehind(entities: EntityService, record: Host | Group, place: Place): Promise<Route> {
  const route = await inheritedRoute(entities, place)
  if (route.hostChain?.length || route.proxy) return {}
  const { hostChain = [], proxy } = await inheritedRoute(entities, record)
  const position = hostChain.indexOf(record.id)
  const hops = position < 0 ? hostChain : hostChain.slice(0, position)
  return {
    ...(hops.length > 0 && !record.config.hostChain && !route.hostChain && { hostChain: hops }),
    ...(proxy && record.config.proxy === undefined && route.proxy === undefined && { proxy }),
  }
}

async function inheritedRoute(entities: EntityService, { vaultId, parentGroupId }: Place): Promise<Route> {
  let route: Route = {}
  const passed = new Set<string>()
  for (let id = parentGroupId; id !== null && !passed.has(id);) {
    passed.add(id)
    const group = await entities.find('group', id, vaultId)
    if (!group) break
    const { hostChain, proxy } = group.config
    route = { hostChain: route.hostChain ?? hostChain, proxy: route.proxy === undefined ? proxy : route.proxy }
    id = group.parentGroupId
  }
  return route
}
