import type { Vault } from '#core-model/records/entities'
import { createLogger } from '#core-model/logger'
import { isSharedVault } from '#core-model/records/approvals'
import type { LinkedConnect, SessionDeps } from './ports.ts'
import { allowLegacy, type BuiltSpec, setAgent } from './spec.ts'
import type { ResolvedTarget } from './target.ts'
import { findVault } from './vaults.ts'

const logger = createLogger('session-services:connections')

type Ports = Pick<SessionDeps, 'typedConnect' | 'agentPath'>

/**
 * A saved host is logged in to as `ssh` would, after its own key: with those that the person's ssh config names, with the
 * agent and the usual ones. A host's password comes before them, but some servers want both. A host that others can
 * change gets none of them unasked.
 */
export async function addUsualLogin(
  ports: Ports,
  built: BuiltSpec,
  { host, saved }: ResolvedTarget,
  vaults: readonly Vault[],
): Promise<void> {
  const { spec, hops } = built
  for (const [index, { label, hostId, vaultId, isConfigured }] of hops.entries()) {
    const { auth, endpoint } = spec.hops[index]!
    // An address that was typed has them already.
    const isSaved = hostId !== null || (host !== null && index === hops.length - 1)
    if (!isSaved || isConfigured || isSharedVault(findVault(vaults, vaultId))) continue
    // An imported host has kept the name that the person's ssh config knows it by.
    const configName = saved.find((one) => one.host.id === hostId)?.host.label ?? label
    const place = { address: endpoint.host, port: endpoint.port, username: auth.username, configName }
    // A saved host can be logged in to without that file.
    const { keys = [], ...login } = await ports.typedConnect(place).catch((error: unknown): LinkedConnect => {
      logger.warn('the ssh config could not be read', { error })
      return {}
    })
    const own = auth.keys ?? []
    // A key that was chosen for the host is to be the only one, but the agent may spare its passphrase.
    const isEnough = own.length > 0 && keys.every(({ isUsual }) => isUsual)
    const identitiesOnly = login.identitiesOnly || (isEnough && !auth.useSystemAgent)
    if (own.length === 0) auth.keys = keys
    else if (!isEnough) auth.keys = [...own, ...keys.map((key) => ({ ...key, isUsual: true }))]
    setAgent(auth, { ...login, identitiesOnly }, ports.agentPath?.())
    allowLegacy(built, index, login)
  }
}
