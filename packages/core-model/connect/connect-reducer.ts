/*
 * Computes the next state of a connection from the current state and one event. `reduceConnect`
 * copies the stages, lets helpers write into the copies, and passes them to `finish`, which
 * derives the waypoints from them and raises `seq`. `begin` is handled apart, since it can work
 * without a state and starts a new attempt. Steps, newly opened questions, `connected` and
 * `opening` count only in the phase `connecting`, so latecomers cannot revive an attempt that is
 * over.
 */
import type {
  ConnectError,
  ConnectPlan,
  ConnectProgress,
  ConnectProtocol,
  ConnectStage,
  ConnectVia,
  ConnectWait,
  ConnectWaypoint,
} from './connect-progress.ts'
import {
  chartWaypoints,
  currentStage,
  failureOf,
  pendingStage,
  planStages,
  planWaypoints,
  setStage,
  settleBefore,
  stageId,
} from './connect-stages.ts'

interface ConnectStep {
  type: 'step'
  hop: number
  step: keyof typeof STEP_STAGES
  via?: ConnectVia
  method?: string
  keyLabel?: string
  agent?: boolean
}

/**
 * All times in the state come from `at`. The reducer reads no clock, so the same events give the
 * same state.
 */
export type ConnectEvent = { at: number } & (
  | {
      type: 'begin'
      id: string
      protocol: ConnectProtocol
      label: string
      reconnect?: boolean
      attempt?: number
      maxAttempts?: number
    }
  | { type: 'plan'; plan: ConnectPlan; label?: string }
  | ConnectStep
  | { type: 'said'; hop: number; text: string }
  | { type: 'wait'; kind: ConnectWait; hop: number; open: boolean }
  | { type: 'connected' | 'opening' | 'ready' | 'ended' }
  | { type: 'failed'; error: ConnectError }
  | { type: 'retry'; attempt: number; maxAttempts?: number; retryAt?: number; error?: ConnectError }
)

/**
 * Returns the state after an event. Never changes `previous`, and returns it if the event has no effect, so that
 * callers can compare the two by identity.
 */
export function reduceConnect(previous: ConnectProgress | undefined, event: ConnectEvent): ConnectProgress | undefined {
  if (event.type === 'begin') return begin(previous, event)
  if (!previous) return undefined
  const isConnecting = previous.phase === 'connecting'
  // `setStage` and `takeStep` write into these objects, so without the copies `previous` would
  // change. The copy is shallow: a nested list such as `refused` has to be replaced, not pushed
  // to.
  const stages = previous.stages.map((stage) => ({ ...stage }))
  const { at } = event

  switch (event.type) {
    case 'plan': {
      const label = event.label || previous.label
      // Stages that have started survive a new plan. Pending ones are taken from the plan, because
      // `open` carries the index of the last hop, which may have moved.
      const planned = planStages(previous.protocol, event.plan.hops.length).map(
        (stage) => stages.find(({ id, status }) => id === stage.id && status !== 'pending') ?? stage,
      )
      return finish({ ...previous, label, waypoints: planWaypoints(previous.protocol, label, event.plan) }, planned)
    }
    case 'step':
      if (!isConnecting) return previous
      takeStep(stages, event, at)
      return finish(previous, stages)
    case 'said': {
      // Texts from the same hop are joined by line breaks, and a text from another hop starts
      // afresh.
      const { said } = previous
      const text = said?.hop === event.hop ? `${said.text}\n${event.text}` : event.text
      // The latest words say what to do now.
      return finish({ ...previous, said: { hop: event.hop, text: text.slice(-MOST_SAID) } }, stages)
    }
    case 'wait': {
      const id = waitStage(stages, event.kind, event.hop)
      if (event.open) {
        if (!isConnecting) return previous
        setStage(stages, id, at, 'waiting', { wait: event.kind })
        return finish({ ...previous, wait: { kind: event.kind, hop: event.hop, since: at } }, stages)
      }
      // Closing a question twice has no effect the second time, so its duration is not added
      // again.
      if (!previous.wait) return previous
      // A stage that has moved on in the meantime keeps its status. A user name is asked for
      // before the login, so that stage goes back to pending, whereas other answers let it
      // continue.
      if (stages.find((stage) => stage.id === id)?.status === 'waiting')
        setStage(stages, id, at, event.kind === 'username' ? 'pending' : 'active')
      return finish({ ...previous, wait: undefined, waitedMs: waitedUntil(previous, at) }, stages)
    }
    case 'connected':
    case 'opening':
      if (!isConnecting) return previous
      // `connected` completes the stages before `open` but leaves `open` itself alone; `opening`
      // also starts it.
      settleBefore(stages, 'open', at)
      if (event.type === 'opening') setStage(stages, 'open', at, 'active')
      return finish(previous, stages)
    case 'ready':
      for (const { id } of stages) setStage(stages, id, at, 'done')
      return finish(
        { ...previous, wait: undefined, failure: undefined, retryAt: undefined, phase: 'ready', endedAt: at },
        stages,
      )
    case 'failed': {
      const { kind, message, code, fault } = event.error
      // While connecting, a stage is marked as failed. Otherwise the earlier failure keeps its
      // stage and hop, and its code too unless the new error brings one: code 7 from a retry
      // survives a cancellation without a code.
      const failure = isConnecting
        ? failureOf(stages, event.error, at)
        : { ...previous.failure, kind, message, fault, ...(code !== undefined && { code }) }
      // A question that is still open counts as waiting time up to the failure.
      const waitedMs = waitedUntil(previous, at)
      return finish(
        { ...previous, wait: undefined, retryAt: undefined, phase: 'failed', endedAt: at, waitedMs, failure },
        previous.phase === 'ready' ? resetStages(stages) : stages,
      )
    }
    case 'retry': {
      const { attempt, maxAttempts, retryAt, error } = event
      // A retry without an error keeps the failure already recorded. With one, a stage is marked
      // only while connecting, since after `ready` there is no current stage to blame.
      const failure = error
        ? isConnecting
          ? failureOf(stages, error, at)
          : { kind: error.kind, message: error.message, fault: error.fault }
        : previous.failure
      // `reconnect` and `attempt` are set together, which is the combination
      // `isAutomaticReconnect` looks for.
      return finish(
        { ...previous, wait: undefined, phase: 'retrying', reconnect: true, attempt, maxAttempts, retryAt, failure },
        previous.phase === 'ready' ? resetStages(stages) : stages,
      )
    }
    case 'ended':
      return finish(
        { ...previous, wait: undefined, retryAt: undefined, failure: undefined, phase: 'ended', endedAt: at },
        stages,
      )
  }
}

/** A login can last for minutes, with a server that talks all the time. */
const MOST_SAID = 4000

/**
 * The stage that becomes current with each step. `hostkey-ok` already belongs to `auth`, so
 * accepting the key completes `identity` by way of `settleBefore`.
 */
const STEP_STAGES = {
  queue: 'reach',
  start: 'reach',
  wake: 'reach',
  resolve: 'reach',
  dial: 'reach',
  transport: 'identity',
  hostkey: 'identity',
  'hostkey-ok': 'auth',
  auth: 'auth',
  'auth-failed': 'auth',
  authenticated: 'auth',
} as const

function begin(
  previous: ConnectProgress | undefined,
  { at, id, protocol, label, reconnect, attempt, maxAttempts }: Extract<ConnectEvent, { type: 'begin' }>,
): ConnectProgress {
  // Stages and route are taken over only from an attempt with the same protocol, since another
  // protocol may have different stages.
  const known = previous?.protocol === protocol ? previous : undefined
  // Each hop has exactly one `reach` stage, so this counts the hops. Without a known route, one
  // hop is assumed until a plan arrives.
  const legs = known?.stages.filter((stage) => stage.kind === 'reach').length ?? 0
  const stages = planStages(protocol, Math.max(1, legs))
  // Protocols with `open` as their only stage have no earlier step that could start it.
  if (stages.length === 1) setStage(stages, 'open', at, 'active')
  // The route of the previous attempt remains visible until the new one is known.
  const waypoints =
    known?.waypoints.map((waypoint): ConnectWaypoint =>
      waypoint.kind === 'device' ? waypoint : { ...waypoint, status: 'pending', course: 0 },
    ) ?? planWaypoints(protocol, label)
  // Only the label, the route and `seq` carry over. Failure, waiting time, end time and texts of
  // the previous attempt are dropped by not being listed, and `seq` keeps rising across attempts.
  return {
    id,
    protocol,
    label: label || (previous?.label ?? ''),
    phase: 'connecting',
    reconnect: reconnect === true,
    attempt,
    maxAttempts,
    startedAt: at,
    waitedMs: 0,
    waypoints: chartWaypoints(waypoints, stages, 'connecting'),
    stages,
    seq: (previous?.seq ?? 0) + 1,
  }
}

function takeStep(stages: ConnectStage[], event: ConnectStep, at: number): void {
  const { step, via, method, keyLabel, agent } = event
  const id = stageId(STEP_STAGES[step], event.hop)
  const stage = stages.find((candidate) => candidate.id === id)
  if (!stage) return
  // Handled before `settleBefore`, because a refused method changes neither the status of this
  // stage nor that of earlier ones.
  if (step === 'auth-failed') {
    const refused = stage.refused ?? []
    if (method && !refused.includes(method)) stage.refused = [...refused, method]
    return
  }
  // Not begun: its time is how long the machine takes.
  if (step === 'queue') return setStage(stages, id, at, 'pending', { queued: true })
  // A step proves that everything before it has succeeded: `dial` on hop 1 completes `reach:0`,
  // `identity:0` and `auth:0`.
  settleBefore(stages, id, at)
  const patch: Partial<ConnectStage> = {}
  if (step === 'wake') patch.waking = true
  if (step === 'hostkey') patch.checking = true
  // The undefined `waking` matters: `Object.assign` in `setStage` copies it and thereby erases the
  // old flag.
  if (step === 'resolve' || step === 'dial') {
    patch.resolving = step === 'resolve'
    patch.waking = undefined
    if (via) patch.via = via
  }
  if (step === 'auth') {
    // The displayed key belongs to the previous method.
    if (method && method !== stage.method && !keyLabel && !agent) patch.keyLabel = patch.agent = undefined
    if (method) patch.method = method
    if (keyLabel) patch.keyLabel = keyLabel
    if (agent) patch.agent = true
  }
  // A login step that arrives during a question must not make the stage active, as `setStage`
  // would then delete its `wait`.
  const isAsked = step === 'auth' && stage.status === 'waiting'
  setStage(stages, id, at, step === 'authenticated' ? 'done' : isAsked ? 'waiting' : 'active', patch)
}

function finish(record: ConnectProgress, stages: ConnectStage[]): ConnectProgress {
  return {
    ...record,
    stages,
    waypoints: chartWaypoints(record.waypoints, stages, record.phase),
    seq: record.seq + 1,
  }
}

/**
 * Adds the open question, if there is one. With 100 ms so far, a question since 2000 and `at`
 * 2500, the result is 600. A clock that was set back adds nothing instead of a negative time.
 */
function waitedUntil({ wait, waitedMs }: ConnectProgress, at: number): number {
  return wait ? waitedMs + Math.max(0, at - wait.since) : waitedMs
}

function waitStage(stages: ConnectStage[], kind: ConnectWait, hop: number): string {
  // After the login, sudo asks.
  if (currentStage(stages)?.kind === 'open') return 'open'
  return stageId(kind === 'hostkey' || kind === 'hostkey-changed' ? 'identity' : 'auth', hop)
}

/**
 * Builds fresh stages instead of changing the status, because `setStage` would refuse to reopen
 * completed ones. Times, methods and refusals disappear with the old objects.
 */
function resetStages(stages: ConnectStage[]): ConnectStage[] {
  return stages.map((stage) => pendingStage(stage.kind, stage.hop))
}
