import type { Vault } from '#core-model/records/entities'
import { isSharedVault } from '#core-model/records/approvals'
import type { SessionDeps } from './ports.ts'
import type { BuiltSpec } from './spec.ts'
import type { ResolvedTarget } from './target.ts'
import { findVault } from './vaults.ts'

type Ports = Pick<SessionDeps, 'typedConnect' | 'agentPath'>

/**
 * A saved host without a key is logged in to as `ssh` would: with the agent and the usual keys. Its password comes before
 * them, but some servers want both. A host that others can change gets neither unasked.
 */
export async function addUsualLogin(
  ports: Ports,
  { spec, hops }: BuiltSpec,
  { host, saved }: ResolvedTarget,
  vaults: readonly Vault[],
): Promise<void> {
  for (const [index, { label, hostId, vaultId }] of hops.entries()) {
    const { auth, endpoint } = spec.hops[index]!
    // An address that was typed has them already.
    const isSaved = hostId !== null || (host !== null && index === hops.length - 1)
    const hasKey = auth.keys?.some(({ isUsual }) => !isUsual)
    if (!isSaved || hasKey || isSharedVault(findVault(vaults, vaultId))) continue
    // An imported host has kept the name that the person's ssh config knows it by.
    const configName = saved.find((one) => one.host.id === hostId)?.host.label ?? label
    const { keys, identitiesOnly } = await ports.typedConnect({ address: endpoint.host, configName })
    auth.keys ??= keys
    if (!identitiesOnly) Object.assign(auth, { useSystemAgent: true, agentPath: ports.agentPath?.() })
  }
}
