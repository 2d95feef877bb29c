import { faultText } from '#core-model/connect/connect-fault'
import type { ConnectFault } from '#core-model/connect/connect-progress'
import { VelmarchError } from '#core-model/errors'
import { same } from '#core-model/policy/policy'
import type { PoolConnection } from './pool.ts'
import type { SessionDeps } from './ports.ts'
import { type HopMeta, routeOf } from './spec.ts'

// A host may be edited while something runs on it. What reconnects by itself must not go on at another machine, where
// nobody expects it.

/** Two that have a mark in common are the same account of the same machine. */
export type MachineMarks = readonly string[]

/**
 * The machine of a saved host can be recognised on a new route, since its key stays. Other hosts may have the same key,
 * if one was cloned from the other.
 */
export function machineOf({ built, result, hostId }: PoolConnection): MachineMarks {
  const { username } = built.spec.hops.at(-1)!.auth
  const route = routeOf(built)
  return hostId ? [route, `${hostId} ${username} ${result.hops.at(-1)!.hostKeyFingerprint}`] : [route]
}

export const isSameMachine = (one: MachineMarks, other: MachineMarks): boolean =>
  one.some((mark) => other.includes(mark))

/** What leads to a host's machine besides its address. */
const ROUTE = ['sshPort', 'telnetPort', 'hostChain', 'proxy'] as const

/** Whether a saved host still leads to where it led before. Otherwise, its passwords are those of another machine. */
export async function stillLeadsTo(
  { entities, connectContext }: Pick<SessionDeps, 'entities' | 'connectContext'>,
  { hostId, address, resolved }: Pick<HopMeta, 'hostId' | 'address' | 'resolved'>,
): Promise<boolean> {
  const host = hostId === null ? undefined : await entities.get(hostId)
  if (host?.type !== 'host' || host.address !== address) return false
  // Fails if a jump host is missing.
  const now = await connectContext(host.id).catch(() => undefined)
  return now !== undefined && ROUTE.every((field) => same(now.resolved[field].value, resolved[field].value))
}

/** Throws if what ran at `before` would go on elsewhere. The variant is "file" for a file that was opened there. */
export function assertSameMachine(
  host: string,
  now: MachineMarks = [],
  before: MachineMarks = now,
  variant?: ConnectFault['variant'],
): void {
  if (now === before || isSameMachine(now, before)) return
  const fault: ConnectFault = { kind: 'OTHER_MACHINE', host, ...(variant && { variant }) }
  throw new VelmarchError(fault.kind, faultText(fault), { fault })
}
