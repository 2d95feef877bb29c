import type { Vault } from '#core-model/records/entities'
import { normalizeHostAddress } from '#core-model/hosts/host-address'
import { isSharedVault } from '#core-model/records/approvals'
import type { SessionDeps, TypedConnect } from './ports.ts'
import type { BuiltSpec } from './spec.ts'
import type { ResolvedTarget } from './target.ts'
import { findVault } from './vaults.ts'

type Ports = Pick<SessionDeps, 'typedConnect' | 'agentPath'>

/**
 * A saved host with neither a key nor a password is logged in to as `ssh` would: with the agent and the usual keys. A
 * host that others can change gets neither unasked.
 */
export async function addUsualLogin(
  ports: Ports,
  { spec, hops }: BuiltSpec,
  { host }: ResolvedTarget,
  vaults: readonly Vault[],
): Promise<void> {
  for (const [index, { label, hostId, vaultId }] of hops.entries()) {
    const { auth, endpoint } = spec.hops[index]!
    // An address that was typed has them already.
    const isSaved = hostId !== null || (host !== null && index === hops.length - 1)
    const hasLogin = auth.password !== undefined || auth.keys?.some(({ isUsual }) => !isUsual)
    if (!isSaved || hasLogin || isSharedVault(findVault(vaults, vaultId))) continue
    const { keys, identitiesOnly } = await configOf(ports, label, endpoint.host)
    auth.keys ??= keys
    if (!identitiesOnly) Object.assign(auth, { useSystemAgent: true, agentPath: ports.agentPath?.() })
  }
}

/** An imported host has kept the name that the person's ssh config knows it by. */
async function configOf(ports: Ports, label: string, address: string): Promise<TypedConnect> {
  const named = await ports.typedConnect({ address: label })
  return normalizeHostAddress(named.address) === address ? named : ports.typedConnect({ address })
}
