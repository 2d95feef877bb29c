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

/**
 * Finds what logs in with these keys or identities: the records that refer to them, directly or through an identity,
 * and the hosts that inherit them from a group or a personal credential. `usage` is undefined until every list is
 * loaded.
 */
export function useUsage(...usedIds: string[]): { usage?: Usage; error?: Error } {
  const lists = [useIdentities(), useGroups(), useHosts(), usePersonalCredentials()] as const
  const [{ data: identities }, { data: groups }, { data: hosts }, { data: credentials, isLoading }] = lists
  const { resolve } = useHostResolver()
  const idText = usedIds.join()

  const usage = useMemo(() => {
    if (!identities || !groups || !hosts || isLoading) return undefined
    const ids = new Set<unknown>(idText.split(','))
    const usingIdentities = identities.filter(({ keyId }) => ids.has(keyId))
    const usingIds = ids.union(new Set(usingIdentities.map(({ id }) => id)))
    const names = ({ keyId, identityId }: Login) => ids.has(keyId) || usingIds.has(identityId)
    const usingGroups = groups.filter(({ config }) => names(config))

    // Resolving every host is slow, and needed only where the login is inherited.
    const isHandedDown = usingGroups.length > 0 || credentials?.some(names)
    function inherits(host: Host): boolean {
      const { keyId, identityId } = resolve(host)
      return ids.has(keyId.value) || ids.has(identityId.value)
    }
    return {
      identities: usingIdentities,
      groups: usingGroups,
      hosts: hosts.filter((host) => names(host.config) || (isHandedDown && inherits(host))),
    }
  }, [idText, identities, groups, hosts, credentials, isLoading, resolve])

  const error = lists.find((list) => list.error)?.error
  return error ? { error } : { usage }
}
