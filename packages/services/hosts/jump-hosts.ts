import { isDeepStrictEqual } from 'node:util'
import { newRecord } from '#core-model/ids'
import { type QuickAddress, quickConnectLabel } from '#core-model/connect/connect-input'
import { normalizeHostAddress } from '#core-model/hosts/host-address'
import { routeOf } from '#core-model/hosts/route'
import type { EntityService } from '../context.ts'
import { loadResolveSnapshot } from './hosts.ts'

/**
 * The ids of the jump hosts of a connection that becomes a host, in the order of dialling. Saves those that the vault
 * does not have yet, with the way to them: the same address may be another machine there.
 */
export function saveJumpHosts(
  entities: EntityService,
  vaultId: string,
  jump: readonly QuickAddress[],
): Promise<string[]> {
  return entities.transaction(async (inner) => {
    const snapshot = await loadResolveSnapshot(inner)
    const saved = [...snapshot.hosts.values()].filter((host) => host.vaultId === vaultId)
    const chain: string[] = []
    for (const { username, address, port } of jump) {
      const known =
        saved.find((host) => {
          if (normalizeHostAddress(host.address).toLowerCase() !== address.toLowerCase()) return false
          const resolved = snapshot.resolve(host)
          const route = routeOf(host, resolved, snapshot.hosts)
          const isSameLogin = !username || username === resolved.effectiveUsername.value
          const hops = route.hops.map((hop) => hop?.id)
          return isSameLogin && route.port === (port ?? 22) && !route.proxy && isDeepStrictEqual(hops, chain)
        }) ??
        (await inner.save({
          ...newRecord(vaultId, inner.context.clock()),
          type: 'host',
          label: quickConnectLabel({ username, address, port }),
          address,
          parentGroupId: null,
          tagIds: [],
          notes: '',
          config: {
            ...(port && port !== 22 && { sshPort: port }),
            ...(username && { username }),
            ...(chain.length > 0 && { hostChain: [...chain] }),
          },
        }))
      chain.push(known.id)
    }
    return chain
  })
}
