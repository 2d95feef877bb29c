import { faultError } from '#core-model/connect/connect-fault'
import type { ConnectFault } from '#core-model/connect/connect-progress'
import { type BuiltSpec, routeOf } from './spec.ts'

// A host may be edited while something runs on it. What reconnects by itself must not go on at another machine, where
// nobody expects it.

/** The part of a connection that says where it leads. */
interface Reached {
  hostId: string | null
  built: Pick<BuiltSpec, 'spec'>
  result: { hops: { hostKeyFingerprint: string }[] }
}

/** Two that have a mark in common are the same account of the same machine. */
export type MachineMarks = readonly string[]

/**
 * The machine of a saved host can be recognised on a new route, since its key stays. Other hosts may have the same key,
 * if one was cloned from the other.
 */
export function machineOf({ built, result, hostId }: Reached): MachineMarks {
  const { username } = built.spec.hops.at(-1)!.auth
  const route = routeOf(built)
  return hostId ? [route, `${hostId} ${username} ${result.hops.at(-1)!.hostKeyFingerprint}`] : [route]
}

export const isSameMachine = (one: MachineMarks, other: MachineMarks): boolean =>
  one.some((mark) => other.includes(mark))

/** Throws if what ran at `before` would go on elsewhere. The variant is "file" for a file that was opened there. */
export function assertSameMachine(
  host: string,
  now: MachineMarks = [],
  before: MachineMarks = now,
  variant?: ConnectFault['variant'],
): void {
  if (now === before || isSameMachine(now, before)) return
  const fault: ConnectFault = { kind: 'OTHER_MACHINE', host, ...(variant && { variant }) }
  throw faultError(fault)
}
