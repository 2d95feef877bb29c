import type { SessionProtocol } from '#core-model/connect/session-request'
import type { SessionDeps } from './ports.ts'
import { applyLinked, type BuildOptions, type BuiltSpec, buildConnectSpec, isSameRoute, telnetSpec } from './spec.ts'
import { type RemoteTarget, resolveTarget } from './target.ts'

/** None of these decides where a connection leads. */
const ROUTE_ONLY: BuildOptions = { passphrases: new Map(), sharedVault: false, policyFor: () => ({}) }

/**
 * A saved host can be edited at any time, so its id alone does not say which machine it is. Returns whether it still
 * leads to the machine and account that `before` led to; with `hop`, whether the jump host of that index does. Undefined
 * if it leads nowhere: it is gone, or its route is incomplete.
 */
export async function stillLeads(
  deps: Pick<SessionDeps, 'entities' | 'vaults' | 'settings' | 'clock' | 'connectContext' | 'linkedConnect'>,
  hostId: string | null,
  before: BuiltSpec,
  { hop, protocol }: { hop?: number; protocol?: SessionProtocol } = {},
): Promise<boolean | undefined> {
  const resolved = hostId === null ? undefined : await resolveTarget(deps, { hostId }).catch(() => undefined)
  if (!resolved) return undefined
  if (protocol === 'telnet') return isSameRoute({ spec: telnetSpec(resolved) }, before)
  const now = buildConnectSpec(resolved.ctx, deps.settings(), resolved, ROUTE_ONLY, deps.clock())
  await addLinked(deps, now)
  return isSameRoute(now, before, hop)
}

/** Whether a host leads to the machine and account of a quick connection. */
export async function leadsLike(
  deps: Parameters<typeof stillLeads>[0],
  hostId: string,
  target: RemoteTarget,
): Promise<boolean> {
  const quick = await resolveTarget(deps, target)
  const before = buildConnectSpec(quick.ctx, deps.settings(), quick, ROUTE_ONLY, deps.clock())
  return (await stillLeads(deps, hostId, before)) === true
}

/** Adds the settings that the person's ssh config has for the hops. */
export async function addLinked(deps: Pick<SessionDeps, 'linkedConnect'>, { spec, hops }: BuiltSpec): Promise<void> {
  for (const [index, { hostId }] of hops.entries()) {
    const linked = hostId && (await deps.linkedConnect(hostId))
    if (linked) applyLinked(spec, index, linked)
  }
}
