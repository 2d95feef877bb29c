import { errorWithText } from '#core-model/error-text'
import type { VelmarchApp } from '#services/app'
import { expandConnectContext } from '#sessions/connect/target'
import { scopeOf } from '#sessions/connect/vaults'

/** The combined policy of the teams of all hosts on a session's route. A session without a saved host counts as personal. */
export async function sharePolicy({ entities, hosts, vaults, policy }: VelmarchApp, hostId: string | null) {
  if (hostId === null) return policy.effectiveFor({ teams: [], personal: true })
  return policy.effectiveFor(scopeOf(await vaults.list(), await vaultsOfRoute({ entities, hosts }, hostId)))
}

async function vaultsOfRoute({ entities, hosts }: Pick<VelmarchApp, 'entities' | 'hosts'>, id: string) {
  const host = await entities.get(id)
  if (host?.type !== 'host') throw errorWithText('POLICY_UNAVAILABLE', { id })
  const load = (hostId: string) => hosts.buildConnectContext(hostId)
  const { hops } = await expandConnectContext(id, await load(id), load)
  return [...hops.map((hop) => hop.host.vaultId), host.vaultId]
}
