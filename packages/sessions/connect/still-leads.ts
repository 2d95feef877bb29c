import { faultError } from '#core-model/connect/connect-fault'
import type { QuickTarget, SessionProtocol } from '#core-model/connect/session-request'
import type { SessionDeps } from './ports.ts'
import {
  allowLegacy,
  applyLinked,
  type BuildOptions,
  type BuiltSpec,
  buildConnectSpec,
  isSameRoute,
  telnetSpec,
} from './spec.ts'
import { type RemoteTarget, type ResolvedTarget, resolveTarget } from './target.ts'

/** None of these decides where a connection leads. */
const ROUTE_ONLY: BuildOptions = { passphrases: new Map(), sharedVault: false, policyFor: () => ({}) }

export type RoutePorts = Pick<
  SessionDeps,
  | 'entities'
  | 'vaults'
  | 'settings'
  | 'clock'
  | 'connectContext'
  | 'hostName'
  | 'linkedConnect'
  | 'typedConnect'
  | 'readKeyFiles'
>

/** For comparing routes: without what only logging in needs. */
export async function builtRoute(deps: RoutePorts, resolved: ResolvedTarget): Promise<BuiltSpec> {
  const built = buildConnectSpec(resolved.ctx, deps.settings(), resolved, ROUTE_ONLY, deps.clock())
  await addLinked(deps, built, resolved.quick)
  return built
}

/**
 * A saved host can be edited at any time, so its id alone does not say which machine it is. Returns whether it still
 * leads to the machine and account that `before` led to; with `hop`, whether the jump host of that index does. Undefined
 * if it leads nowhere: it is gone, or its route is incomplete.
 */
export async function stillLeads(
  deps: RoutePorts,
  hostId: string | null,
  before: BuiltSpec,
  { hop, protocol }: { hop?: number; protocol?: SessionProtocol } = {},
): Promise<boolean | undefined> {
  const resolved = hostId === null ? undefined : await resolveTarget(deps, { hostId }).catch(() => undefined)
  if (!resolved) return undefined
  if (protocol === 'telnet') return isSameRoute({ spec: telnetSpec(resolved) }, before)
  return isSameRoute(await builtRoute(deps, resolved), before, hop)
}

/** Whether a host leads to the machine and account of a quick connection. */
export async function leadsLike(deps: RoutePorts, hostId: string, target: RemoteTarget): Promise<boolean> {
  return (await stillLeads(deps, hostId, await builtRoute(deps, await resolveTarget(deps, target)))) === true
}

/**
 * Adds what the person's ssh config has for the hops. A machine that is not saved is logged in to with all that `ssh`
 * would use.
 */
export async function addLinked(
  deps: Pick<SessionDeps, 'linkedConnect' | 'typedConnect' | 'readKeyFiles' | 'agentPath'>,
  built: BuiltSpec,
  quick?: QuickTarget,
): Promise<void> {
  const { spec, hops } = built
  const typed = quick ? [...(quick.jump ?? []).filter((hop) => !hop.hostId), quick] : []
  for (const [index, { hostId }] of hops.entries()) {
    const hop = hostId === null ? typed.shift() : undefined
    if (hop) Object.assign(spec.hops[index]!.auth, { useSystemAgent: true, agentPath: deps.agentPath?.() })
    const savedId = hostId ?? hop?.hostId
    const linked = savedId ? await deps.linkedConnect(savedId) : hop && (await deps.typedConnect(hop))
    if (linked) {
      applyLinked(spec, index, linked, deps.agentPath?.())
      allowLegacy(built, index, linked)
    }
    hops[index]!.isConfigured = !!linked
    if (hop?.viaProxy && index === 0 && !spec.proxy && !spec.proxyCommand) {
      const fault = { kind: 'CHAIN_MISSING', host: hops.at(-1)!.label }
      throw faultError(fault)
    }
  }
  const { auth } = spec.hops.at(-1)!
  if (quick?.keyFiles) auth.keys = [...(await deps.readKeyFiles(quick.keyFiles)), ...(auth.keys ?? [])]
}
