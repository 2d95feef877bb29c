import { faultText } from '#core-model/connect/connect-fault'
import { quickConnectLabel } from '#core-model/connect/connect-input'
import { VelmarchError } from '#core-model/errors'
import type { Host } from '#core-model/hosts/hosts'
import { personalVault } from '#core-model/records/personal-vault'
import { type ConnectContext, hostResolver } from '#core-model/hosts/resolve-host'
import type { SessionTarget } from '#core-model/connect/session-request'
import type { Settings } from '#core-model/settings/settings'
import type { SessionDeps } from './ports.ts'

/** A saved host or a quick address. */
export type RemoteTarget = Extract<SessionTarget, { hostId: string } | { quick: unknown }>
type QuickTarget = Extract<SessionTarget, { quick: unknown }>['quick']

export interface ConnectTarget {
  label: string
  address: string
  /** Null for a quick address. */
  hostId: string | null
  /** The personal vault for a quick address. */
  vaultId: string | null
}

export interface ResolvedTarget extends ConnectTarget {
  host: Host | null
  ctx: ConnectContext
}

/** The vault id of the records that represent the hosts of a quick connection. No real vault has it. */
export const QUICK_VAULT_ID = quickHostId(0)

export async function resolveTarget(
  deps: Pick<SessionDeps, 'entities' | 'vaults' | 'settings' | 'clock' | 'connectContext'>,
  target: RemoteTarget,
): Promise<ResolvedTarget> {
  if ('quick' in target) {
    const { quick } = target
    const vaultId = personalVault(await deps.vaults())?.id ?? null
    const ctx = quickConnectContext(quick, deps.settings(), deps.clock())
    return { label: quickConnectLabel(quick), address: quick.address, hostId: null, vaultId, host: null, ctx }
  }
  const { hostId } = target
  const host = await deps.entities.get(hostId)
  if (host?.type !== 'host') {
    const fault = { kind: 'NOT_FOUND', host: '', raw: `Host ${hostId} not found` }
    throw new VelmarchError(fault.kind, faultText(fault), { id: hostId, fault })
  }
  const ctx = await expandConnectContext(hostId, await deps.connectContext(hostId), (id) => deps.connectContext(id))
  return { label: host.label, address: host.address, hostId, vaultId: host.vaultId, host, ctx }
}

/** Prepends the first jump host's own jump hosts, and so on. Later jump hosts are reached through those before them. */
export async function expandConnectContext(
  hostId: string,
  context: ConnectContext,
  load: (hostId: string) => Promise<ConnectContext>,
): Promise<ConnectContext> {
  const seen = new Set([hostId])
  const contexts = [context]
  const hops: ConnectContext['hops'] = []
  const walk = async (chain: ConnectContext['hops']): Promise<void> => {
    for (const hop of chain) {
      if (seen.has(hop.host.id)) continue
      seen.add(hop.host.id)
      if (hop === chain[0] && hop.resolved.hostChain.value?.length) {
        const nested = await load(hop.host.id)
        contexts.push(nested)
        await walk(nested.hops)
      }
      hops.push(hop)
    }
  }
  await walk(context.hops)
  const keys = eachOnce(contexts.flatMap((one) => one.keys))
  return { ...context, hops, keys, certificates: eachOnce(contexts.flatMap((one) => one.certificates)) }
}

export function quickConnectContext(quick: QuickTarget, settings: Settings, now: number): ConnectContext {
  const none = new Map<string, never>()
  const resolve = hostResolver({ groupsById: none, identitiesById: none, keysById: none, defaults: settings })
  const hostOf = ({ username, address, port }: QuickTarget, number: number, label: string): Host => ({
    type: 'host',
    id: quickHostId(number),
    vaultId: QUICK_VAULT_ID,
    createdAt: now,
    updatedAt: now,
    label,
    address,
    parentGroupId: null,
    tagIds: [],
    notes: '',
    config: { sshPort: port, username: username || null },
  })
  const hops = (quick.jump ?? [])
    .map((hop, index) => hostOf(hop, index + 1, quickConnectLabel(hop)))
    .map((host) => ({ host, resolved: resolve(host) }))
  const resolved = resolve(hostOf(quick, 0, quick.address))
  return { resolved, hops, keys: [], certificates: [], personalCredential: null }
}

function quickHostId(number: number): string {
  return `00000000-0000-7000-8000-${String(number).padStart(12, '0')}`
}

function eachOnce<Item extends { id: string }>(items: Item[]): Item[] {
  return [...new Map(items.map((item) => [item.id, item])).values()]
}
