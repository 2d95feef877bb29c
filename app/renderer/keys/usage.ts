import { useMemo } from 'react'
import type { Group, Host } from '#core-model/hosts/hosts'
import { useGroups, useHosts, useIdentities, usePersonalCredentials } from '../state/entities.ts'
import { useHostResolver } from '../state/host-resolver.ts'
import type { IdentityView } from './key-facts.ts'

export interface Usage {
  identities: IdentityView[]
  groups: Group[]
  hosts: Host[]
}

type Login = Pick<Host['config'], 'keyId' | 'identityId'>

interface Used {
  id: string
  vaultId: string
}

/** The vaults of some records, by id: a reference into another vault leads nowhere. */
type Places = ReadonlyMap<string, string>

const isIn = (places: Places, vaultId: string | undefined, id: string | null | undefined): boolean =>
  id != null && vaultId !== undefined && places.get(id) === vaultId

/**
 * Finds what logs in with these keys or identities: the records that refer to them, directly or through an identity,
 * and the hosts that inherit them from a group or a personal credential. `usage` is undefined until every list is
 * loaded.
 */
export function useUsage(...used: Used[]): { usage?: Usage; error?: Error } {
  const lists = [useIdentities(), useGroups(), useHosts(), usePersonalCredentials()] as const
  const [{ data: identities }, { data: groups }, { data: hosts }, { data: credentials, isLoading }] = lists
  const { resolve } = useHostResolver()
  const usedText = used.map(({ vaultId, id }) => `${id} ${vaultId}`).join()

  const usage = useMemo(() => {
    if (!identities || !groups || !hosts || isLoading) return undefined
    const places = new Map(usedText.split(',').map((text) => [text.split(' ')[0]!, text.split(' ')[1]!]))
    const usingIdentities = identities.filter(({ vaultId, keyId }) => isIn(places, vaultId, keyId))
    const usingPlaces = new Map([...places, ...usingIdentities.map(({ id, vaultId }) => [id, vaultId] as const)])
    const names = (vaultId: string, { keyId, identityId }: Login) =>
      isIn(places, vaultId, keyId) || isIn(usingPlaces, vaultId, identityId)
    const usingGroups = groups.filter(({ vaultId, config }) => names(vaultId, config))

    const above = withDescendants(usingGroups, groups)
    const withOwn = new Set(credentials?.filter((own) => names(own.vaultId, own)).map((own) => own.targetHostId))
    function inherits(host: Host): boolean {
      // Resolving every host would take longer than everything else on the screen.
      if (!above.has(host.parentGroupId) && !withOwn.has(host.id)) return false
      const { keyId, identityId } = resolve(host)
      const vaultId = identityId.source.kind === 'personal' ? credentials?.[0]?.vaultId : host.vaultId
      return isIn(places, vaultId, keyId.value) || isIn(places, vaultId, identityId.value)
    }
    return {
      identities: usingIdentities,
      groups: usingGroups,
      hosts: hosts.filter((host) => names(host.vaultId, host.config) || inherits(host)),
    }
  }, [usedText, identities, groups, hosts, credentials, isLoading, resolve])

  const error = lists.find((list) => list.error)?.error
  return error ? { error } : { usage }
}

/** The ids of these groups and of all groups in them. */
function withDescendants(some: readonly Group[], groups: readonly Group[]): ReadonlySet<string | null> {
  const childrenOf = Map.groupBy(groups, ({ parentGroupId }) => parentGroupId)
  const found = new Set<string | null>(some.map(({ id }) => id))
  // The loop also visits the groups that it adds.
  for (const id of found) for (const child of childrenOf.get(id) ?? []) found.add(child.id)
  return found
}
