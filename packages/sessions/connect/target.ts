import { faultError } from '#core-model/connect/connect-fault'
import { isDeepStrictEqual } from 'node:util'
import { quickConnectLabel } from '#core-model/connect/connect-input'
import { VelmarchError } from '#core-model/errors'
import { normalizeHostAddress } from '#core-model/hosts/host-address'
import type { Host } from '#core-model/hosts/hosts'
import { personalVault } from '#core-model/records/personal-vault'
import { type ConnectContext, hostResolver, type ResolvedHostConfig } from '#core-model/hosts/resolve-host'
import type { QuickHop, QuickTarget, SessionTarget } from '#core-model/connect/session-request'
import type { Settings } from '#core-model/settings/settings'
import type { SessionDeps } from './ports.ts'

/** A saved host or a quick address. */
export type RemoteTarget = Extract<SessionTarget, { hostId: string } | { quick: unknown }>

export interface ConnectTarget {
  label: string
  address: string
  /** Null for a quick address. */
  hostId: string | null
  /** The personal vault for a quick address, unless a saved host is its machine. */
  vaultId: string | null
}

export interface ResolvedTarget extends ConnectTarget {
  host: Host | null
  ctx: ConnectContext
  /** The saved hosts on the way as they are saved, whichever account or port of them is meant. */
  saved: Pick<ConnectContext['hops'][number], 'host' | 'resolved'>[]
  /** The request, if it names no saved host as its destination. */
  quick?: QuickTarget
}

/** Whether the way to the target uses a host of this vault. */
export const leadsThrough = ({ saved }: ResolvedTarget, vaultId: string): boolean =>
  saved.some(({ host }) => host.vaultId === vaultId)

/** The vault id of the records that represent the hosts of a quick connection. No real vault has it. */
export const QUICK_VAULT_ID = quickHostId(0)

export async function resolveTarget(
  deps: Pick<SessionDeps, 'entities' | 'vaults' | 'settings' | 'clock' | 'connectContext' | 'hostName'>,
  target: RemoteTarget,
): Promise<ResolvedTarget> {
  if ('quick' in target) {
    const { quick } = target
    const vaultId = personalVault(await deps.vaults())?.id ?? null
    const label = quickConnectLabel(quick)
    const own = quickConnectContext(quick, deps.settings(), deps.clock())
    const resolve = async (hop: QuickHop) => (hop.hostId ? savedHop(deps, hop, hop.hostId) : undefined)
    const saved = await resolve(quick)
    if (saved && !isReachedThrough(saved, quick.jump ?? [])) throw otherMachine(saved)
    if (saved)
      return { ...saved, label, hostId: null, quick, ctx: { ...saved.ctx, resolved: loggedInAs(quick, saved) } }
    const jumps = await Promise.all((quick.jump ?? []).map(resolve))
    return {
      label,
      address: quick.address,
      hostId: null,
      vaultId,
      host: null,
      quick,
      ctx: throughSaved(own, quick.jump ?? [], jumps),
      saved: jumps.flatMap((jump) => jump?.saved ?? []),
    }
  }
  const { hostId } = target
  const host = await deps.entities.get(hostId)
  if (host?.type !== 'host') {
    const fault = { kind: 'NOT_FOUND', host: '', raw: `Host ${hostId} not found` }
    throw faultError(fault, { id: hostId })
  }
  const ctx = await expandConnectContext(hostId, await deps.connectContext(hostId), (id) => deps.connectContext(id))
  const saved = [...ctx.hops, { host, resolved: ctx.resolved }]
  const label = await deps.hostName(host)
  return { label, address: host.address, hostId, vaultId: host.vaultId, host, ctx, saved }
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

/** The host may have been edited since somebody typed its name. */
async function savedHop(
  deps: Parameters<typeof resolveTarget>[0],
  { address }: QuickHop,
  hostId: string,
): Promise<ResolvedTarget> {
  const saved = await resolveTarget(deps, { hostId })
  if (normalizeHostAddress(saved.address) === address) return saved
  throw otherMachine(saved)
}

/** Behind another jump host, the same private address is another machine. */
function isReachedThrough({ ctx }: ResolvedTarget, jump: readonly QuickHop[]): boolean {
  const now = ctx.hops.map(({ host, resolved }) => [normalizeHostAddress(host.address), resolved.sshPort.value ?? 22])
  return isDeepStrictEqual(
    now,
    jump.map(({ address, port }) => [address, port]),
  )
}

function otherMachine({ label }: ResolvedTarget): VelmarchError {
  const fault = { kind: 'OTHER_MACHINE', host: label }
  return faultError(fault)
}

/** Jump hosts that are saved bring their logins, and the first one its own way. */
function throughSaved(
  context: ConnectContext,
  jump: readonly QuickHop[],
  saved: readonly (ResolvedTarget | undefined)[],
): ConnectContext {
  const contexts = saved.flatMap((hop) => hop?.ctx ?? [])
  const hops = context.hops.flatMap((hop, index) => {
    const target = saved[index]
    if (!target?.host) return [hop]
    const { missingLogin, hops: before } = target.ctx
    return [
      ...(index === 0 ? before : []),
      { host: target.host, resolved: loggedInAs(jump[index]!, target), missingLogin },
    ]
  })
  return {
    ...context,
    hops,
    keys: eachOnce(contexts.flatMap(({ keys }) => keys)),
    certificates: eachOnce(contexts.flatMap(({ certificates }) => certificates)),
  }
}

/** The password of a host, and what is run there after the login, belong to one account at one port. */
function loggedInAs({ username, port }: QuickHop, { ctx: { resolved } }: ResolvedTarget): ResolvedHostConfig {
  const { effectiveUsername, effectivePassword, sshPort, startupCommand, startupSnippetId } = resolved
  const isSame = username === (effectiveUsername.value ?? '') && port === (sshPort.value ?? 22)
  if (isSame) return resolved
  return {
    ...resolved,
    effectiveUsername: { ...effectiveUsername, value: username || null },
    effectivePassword: { ...effectivePassword, value: null },
    sshPort: { ...sshPort, value: port },
    startupCommand: { ...startupCommand, value: null },
    startupSnippetId: { ...startupSnippetId, value: null },
  }
}

export function quickConnectContext(quick: QuickTarget, settings: Settings, now: number): ConnectContext {
  const none = new Map<string, never>()
  const resolve = hostResolver({ groupsById: none, identitiesById: none, keysById: none, defaults: settings })
  const hostOf = ({ username, address, port }: QuickHop, number: number, label: string): Host => ({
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
    config: { sshPort: port, username: username || null, ...(quick.legacyAlgorithms && { legacyAlgorithms: true }) },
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
