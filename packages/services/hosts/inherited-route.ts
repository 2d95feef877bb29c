import { isDeepStrictEqual } from 'node:util'
import type { ConfigOverrides } from '#core-model/hosts/host-config'
import type { Group, Host } from '#core-model/hosts/hosts'
import type { EntityService } from '../context.ts'

export const ROUTE_FIELDS = ['sshPort', 'telnetPort', 'hostChain', 'proxy', 'username'] as const
type RouteField = (typeof ROUTE_FIELDS)[number]
type Route = Pick<ConfigOverrides, RouteField>
/** The part of a record that decides which groups it inherits from. */
export type Place = Pick<Host | Group, 'vaultId' | 'parentGroupId'>

/**
 * The part of its route that a host or group had from the groups above it, and that it would lose in its new place.
 * Without it, the same address would be another machine: behind another port, or in whichever network one happens to be
 * in. Only who chooses the new place also chooses its jump hosts, proxy and user.
 */
export async function routeLeftBehind(
  entities: EntityService,
  record: Host | Group,
  place: Place,
  { isChosen = true }: { isChosen?: boolean } = {},
): Promise<Route> {
  const had = await inheritedRoute(entities, record.id, record)
  const has = await inheritedRoute(entities, record.id, place)
  const hasNewWay = !isDirect(has.hostChain) || !isDirect(has.proxy)
  const isLost = (field: RouteField): boolean => {
    if (record.config[field] !== undefined || had[field] === undefined) return false
    if (isDeepStrictEqual(had[field], has[field]) || (isDirect(had[field]) && isDirect(has[field]))) return false
    if (field === 'username')
      return had.username !== null && !record.config.identityId && (!isChosen || has.username === undefined)
    const isWay = field === 'hostChain' || field === 'proxy'
    return !isChosen || !isWay || (!hasNewWay && has[field] === undefined)
  }
  return Object.fromEntries(ROUTE_FIELDS.filter(isLost).map((field) => [field, had[field]]))
}

const isDirect = (way: Route[RouteField]): boolean => !way || (Array.isArray(way) && way.length === 0)

async function inheritedRoute(entities: EntityService, id: string, { vaultId, parentGroupId }: Place): Promise<Route> {
  const route: Route = {}
  const passed = new Set<string>()
  for (let groupId = parentGroupId; groupId !== null && !passed.has(groupId);) {
    passed.add(groupId)
    const group = await entities.find('group', groupId, vaultId)
    if (!group) break
    // An identity has a user of its own, and does not go along.
    if (group.config.identityId && route.username === undefined) route.username = null
    for (const field of ROUTE_FIELDS) if (route[field] === undefined) copyField(field, group.config, route)
    groupId = group.parentGroupId
  }
  // A jump host in the group whose hosts it serves is reached through those before it.
  const position = route.hostChain?.indexOf(id) ?? -1
  return position < 0 ? route : { ...route, hostChain: route.hostChain!.slice(0, position) }
}

function copyField<Field extends RouteField>(field: Field, from: Route, to: Route): void {
  if (from[field] !== undefined) to[field] = from[field]
}
