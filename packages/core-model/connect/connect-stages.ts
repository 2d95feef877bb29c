/*
 * Plans the stages and waypoints of a connection, and moves both forward. The order of the stages
 * is the order of the connection, and `settleBefore` relies on it to complete everything ahead of
 * a stage. Status changes go through `setStage`, which writes into the array it is given, so
 * callers have to pass copies. Waypoints hold no progress of their own: `chartWaypoints` works it
 * out from the stages.
 */
import type {
  ConnectError,
  ConnectFailure,
  ConnectPhase,
  ConnectPlan,
  ConnectProtocol,
  ConnectStage,
  ConnectWaypoint,
  StageKind,
  StageStatus,
} from './connect-progress.ts'

/**
 * Two hops give seven stages: `reach`, `identity` and `auth` for hop 0, the same for hop 1, and
 * one `open` with hop 1.
 */
export function planStages(protocol: ConnectProtocol, hops: number): ConnectStage[] {
  if (protocol === 'telnet' || protocol === 'serial' || protocol === 'local') return [pendingStage('open', 0)]
  const stages = Array.from({ length: hops }, (_, hop) => [
    pendingStage('reach', hop),
    pendingStage('identity', hop),
    pendingStage('auth', hop),
  ])
  return [...stages.flat(), pendingStage('open', Math.max(0, hops - 1))]
}

export function planWaypoints(protocol: ConnectProtocol, label: string, plan?: ConnectPlan): ConnectWaypoint[] {
  const ahead = { status: 'pending', course: 0 } as const
  const waypoints: ConnectWaypoint[] = [{ kind: 'device', label: '', status: 'reached', course: 1 }]
  // Until a plan is known, the route is just this device and the destination.
  if (!plan || plan.hops.length === 0) return [...waypoints, { kind: 'destination', label, hop: 0, ...ahead }]
  if (plan.proxy && protocol !== 'local' && protocol !== 'serial')
    waypoints.push({ kind: 'proxy', ...plan.proxy, ...ahead })
  plan.hops.forEach(({ hostId, username, address, port, ...hop }, index) => {
    const isLast = index === plan.hops.length - 1
    // The session's own label wins at the destination, while jump hosts keep theirs. Empty values
    // and a port of 0 are left out, so that the optional fields are absent instead of blank.
    waypoints.push({
      kind: isLast ? 'destination' : 'jump',
      label: (isLast && label) || hop.label,
      hop: index,
      ...(hostId && { hostId }),
      ...(username && { username }),
      ...(address && { address }),
      ...(port > 0 && { port }),
      ...ahead,
    })
  })
  return waypoints
}

/** The waypoints, with the status and progress that follow from the stages. */
export function chartWaypoints(
  waypoints: ConnectWaypoint[],
  stages: ConnectStage[],
  phase?: ConnectPhase,
): ConnectWaypoint[] {
  const lastHop = Math.max(0, ...stages.map((stage) => stage.hop))
  return waypoints.map((waypoint): ConnectWaypoint => {
    if (waypoint.kind === 'device') return waypoint
    if (waypoint.kind === 'proxy') {
      // The first machine is dialled through the proxy, so only a completed `reach:0` shows that
      // the proxy was passed. Until then the line to it stays at half.
      const status = stages.find((stage) => stage.id === 'reach:0')?.status
      if (status === 'done') return { ...waypoint, status: 'reached', course: 1 }
      if (status === 'active' || status === 'failed') return { ...waypoint, status, course: 0.5 }
      return { ...waypoint, status: 'pending', course: 0 }
    }
    const hop = waypoint.hop ?? 0
    // The single `open` stage counts towards the last hop, which therefore has four stages where a
    // jump host has three.
    const own = stages.filter((stage) => (stage.kind === 'open' ? hop === lastHop : stage.hop === hop))
    // A hop without stages, such as the second one of a telnet plan, has nothing to measure and is
    // reached only when the session is ready.
    if (own.length === 0)
      return phase === 'ready' ? { ...waypoint, status: 'reached', course: 1 } : { ...waypoint, course: 0 }
    return { ...waypoint, ...chartStages(own) }
  })
}

/**
 * Completed stages count fully, and a current or failed one adds a single half. One done and one
 * waiting out of three give 1.5 / 3 = 0.5.
 */
function chartStages(stages: ConnectStage[]): Pick<ConnectWaypoint, 'status' | 'course'> {
  const count = (status: StageStatus) => stages.filter((stage) => stage.status === status).length
  const done = count('done')
  if (done === stages.length) return { status: 'reached', course: 1 }
  const isHalfway = count('active') + count('waiting') + count('failed') > 0
  const course = (done + (isHalfway ? 0.5 : 0)) / stages.length
  if (count('failed') > 0) return { status: 'failed', course }
  if (count('waiting') > 0) return { status: 'waiting', course }
  // Between two stages none is active, but the course is above 0, so the waypoint still shows as
  // active.
  return { status: course > 0 ? 'active' : 'pending', course }
}

export function stageOfError(kind: string): StageKind {
  if (/^HOSTKEY|^(?:ALGORITHM_NEGOTIATION_FAILED|NOT_SSH|SSH_TOO_OLD|DATA_ALTERED)$/.test(kind)) return 'identity'
  if (/^AUTH|^KEY_|^NEEDS_INPUT$/.test(kind)) return 'auth'
  if (/^MOSH|^SFTP|^SERIAL|^(?:CHANNEL_OPEN_FAILED|TELNET_FAILED|TERMINAL_REFUSED|SHELL_MISSING)$/.test(kind))
    return 'open'
  // Unknown kinds end up here too, so an error that matches no pattern is blamed on reaching the
  // machine.
  return 'reach'
}

/** Marks the failed stage in `stages`: the current one, or otherwise the one where such an error belongs. */
export function failureOf(stages: ConnectStage[], error: ConnectError, at: number): ConnectFailure {
  const { kind, message, code, hop, fault } = error
  const open = stages.filter((stage) => !SETTLED.has(stage.status))
  const likely = open.filter((stage) => stage.kind === stageOfError(kind))
  // The order of preference is the current stage, a stage that fits both kind and hop, the first
  // that fits the kind, and finally the first unfinished one.
  const blamed =
    currentStage(stages) ?? likely.find((stage) => hop === undefined || stage.hop === hop) ?? likely[0] ?? open[0]
  const failure = { kind, message, ...(code !== undefined && { code }), ...(fault && { fault }) }
  if (!blamed) return hop === undefined ? failure : { ...failure, hop }
  setStage(stages, blamed.id, at, 'failed')
  // The hop comes from the blamed stage and may differ from the one in the error, so that
  // `stageId` and `hop` agree.
  return { ...failure, stageId: blamed.id, hop: blamed.hop }
}

/** The stage that is displayed as the current one. */
export function currentStage(stages: ConnectStage[]): ConnectStage | undefined {
  // A question about a later hop can be open while an earlier stage is still active; the waiting
  // one then wins.
  return stages.find((stage) => stage.status === 'waiting') ?? stages.find((stage) => stage.status === 'active')
}

/** A completed stage can only change to failed. */
export function setStage(
  stages: ConnectStage[],
  id: string,
  at: number,
  status: StageStatus,
  patch: Partial<ConnectStage> = {},
): void {
  const stage = stages.find((candidate) => candidate.id === id)
  // An unknown id is ignored, which happens when a step names a hop that has not been planned.
  if (!stage || (SETTLED.has(stage.status) && status !== 'failed')) return
  Object.assign(stage, patch, { status })
  // The first start and the first end are kept, so repeated steps do not shorten the measured
  // time.
  if (status !== 'pending') stage.startedAt ??= at
  if (SETTLED.has(status)) stage.endedAt ??= at
  if (status !== 'waiting') delete stage.wait
  if (status !== 'pending') delete stage.queued
}

/** Completes all stages before this one, including those of earlier hops. */
export function settleBefore(stages: ConnectStage[], id: string, at: number): void {
  // An unknown id gives -1, which `Math.max` turns into an empty range. `slice(0, -1)` would
  // instead complete all stages but the last.
  const index = stages.findIndex((stage) => stage.id === id)
  for (const stage of stages.slice(0, Math.max(0, index))) setStage(stages, stage.id, at, 'done')
}

export function stageId(kind: StageKind, hop: number): string {
  return kind === 'open' ? 'open' : `${kind}:${hop}`
}

export function pendingStage(kind: StageKind, hop: number): ConnectStage {
  return { id: stageId(kind, hop), kind, hop, status: 'pending' }
}

const SETTLED: ReadonlySet<StageStatus> = new Set<StageStatus>(['done', 'failed'])
