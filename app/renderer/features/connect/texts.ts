/*
 * Puts the progress of a connection into words: the headline, the list of stages, a hint when a
 * step is slow, the open question, and a failure with the steps that may help. Nothing is stored
 * here; each text is derived from the ConnectProgress that is passed in, and those that depend on
 * time also take `now`. Stages and waypoints belong together by their hop number. A stage has two
 * wordings, stepOf for what is happening and itemOf for the list, and a failure takes precedence
 * over both in the headline.
 */
import { faultReason } from '#core-model/connect/connect-fault'
import {
  type ConnectFault,
  type ConnectProgress,
  type ConnectProtocol,
  type ConnectStage,
  type ConnectWait,
  type ConnectWaypoint,
  type StageStatus,
} from '#core-model/connect/connect-progress'
import { currentStage } from '#core-model/connect/connect-stages'
import { type ConnectTextKey, REASONS } from '#core-model/connect/connect-text'
import { bracketAddress } from '#core-model/hosts/host-address'
import { readableAddress } from '#core-model/text/shown-name'
import {
  type ConnectMessage,
  connectElapsedMs,
  formatConnectText,
  namesBetween,
  translateConnect,
} from '../../format/connect.ts'
import { labelled } from '../../format/labelled.ts'
import { i18n } from '../../i18n/i18n.ts'

/** How long a step may take before the screen suggests what may be wrong. */
const SLOW_AFTER_MS = { resolve: 4000, reach: 5000, identity: 6000, auth: 8000, open: 8000 }

/** A faster connection shows no times, which would only distract. */
export const ELAPSED_AFTER_MS = 2000

/**
 * The second text is for the list while the stage is still to come. Once it is done, the protocols
 * share one text, which itemOf supplies.
 */
const OPENING: Record<ConnectProtocol, [underWay: ConnectTextKey, toDo: ConnectTextKey]> = {
  ssh: ['step.openShell', 'list.todo.openShell'],
  mosh: ['step.openMosh', 'list.todo.openMosh'],
  sftp: ['step.openSftp', 'list.todo.openSftp'],
  telnet: ['step.openTelnet', 'list.todo.openOther'],
  serial: ['step.openSerial', 'list.todo.openOther'],
  local: ['step.openLocal', 'list.todo.openOther'],
}
/**
 * Chosen by the `via` of a stage. A stage without one is dialled directly.
 */
const DIALLING = { direct: 'step.dial', proxy: 'step.dialProxy', tunnel: 'step.dialTunnel' } as const

/** How a running session is lost. */
const LOSSES: ReadonlySet<string> = new Set(['CONNECTION_LOST', 'SERIAL_DISCONNECTED', 'CORE_CRASHED', 'ACCESS_ENDED'])
/**
 * AUTH and KEY_ match as prefixes, but NEEDS_INPUT only as the whole kind, since the `$` belongs
 * to that alternative alone. The view of an ended session uses this pattern too.
 */
export const LOGIN_KINDS = /^(?:AUTH|KEY_|NEEDS_INPUT$)/
/** Errors that a retry cannot avoid. */
const HOPELESS_KINDS = /^(?:NOT_FOUND|ACCESS_ENDED|MOSH_CHAIN_UNSUPPORTED|MOSH_CLIENT_MISSING)$/
/** Errors that no setting of the host can fix. */
const BLAMELESS_KINDS = /^(?:HOSTKEY|(?:NOT_FOUND|ACCESS_ENDED|CORE_CRASHED|CANCELLED)$)/

/**
 * Assumed when a waypoint has no port, and left out of the text when it has this one.
 */
const SSH_PORT = 22

/** What a login may have lacked. The connection goes on with it. */
export type LoginSupply = 'key-file' | 'agent' | 'legacy'
/**
 * The terminal handles 'retry' and the login supplies itself, as they connect again, and passes
 * the others on to runFailureAction.
 */
export type FailureAction = 'retry' | LoginSupply | 'known-hosts' | 'edit-jump' | 'credentials' | 'edit-host'

/** What may help if a host refuses the login. */
export const OTHER_LOGINS: readonly FailureAction[] = ['key-file', 'agent']

/**
 * Must list each member of LoginSupply by hand. The compiler does not notice one that is missing,
 * which would then be treated as an ordinary action.
 */
export const isLoginSupply = (action: FailureAction): action is LoginSupply =>
  action === 'key-file' || action === 'agent' || action === 'legacy'

export interface ConnectFailureView {
  /**
   * Holds the reason itself if the host has no name, and `reason` is then undefined.
   */
  title: ConnectMessage
  reason?: ConnectMessage
  /** The other side's own words. */
  said?: string
  /** The step that failed. */
  at?: ConnectMessage
  /** The next steps to offer, most likely first. */
  actions: FailureAction[]
  /** The original error message. */
  raw: string
  /** The saved jump host that failed. */
  jumpHostId?: string
}

/** The three translated lines above the list. The first and last may be empty. */
interface Headline {
  /**
   * The step count, with the reconnect attempt before it if there is one. Empty for a failure.
   */
  lead: string
  title: string
  sub: string
}

/**
 * The progress of a session that is up, while the boat is still on its way there: what it passes is over, and nothing
 * is waited for.
 */
export const alreadyUp = (progress: ConnectProgress): ConnectProgress => ({
  ...progress,
  stages: progress.stages.map((stage) => (stage.status === 'active' ? { ...stage, status: 'done' } : stage)),
})

/**
 * Checks for a failure first, then for arrival, then for a session that is up behind the screen,
 * and only then describes the stage under way. With `isUp`, the progress should have gone through
 * alreadyUp, or else the active stage would not count as passed.
 */
export function connectHeadline(progress: ConnectProgress, now: number, isUp = false): Headline {
  const { phase } = progress
  const failure = connectFailureView(progress)
  if (failure) {
    const sub = phase === 'retrying' ? line(attemptOf(progress), countdownOf(progress, now)) : ''
    return { lead: '', title: line(failure.title), sub }
  }
  // In other phases the count is left out, and line() then gives an empty lead.
  const count = phase === 'connecting' || phase === 'ready' ? connectStageRows(progress).count : undefined
  if (phase === 'ready') return { lead: line(count), title: line(arrivalOf(progress)), sub: '' }
  if (isUp) {
    // The latest finished stage in its done form, such as "Logged in as ada".
    const passed = progress.stages.findLast(isDone)
    return { lead: line(count), title: line(passed ? itemOf(progress, passed) : arrivalOf(progress)), sub: '' }
  }
  const stage = stageInFocus(progress)
  return {
    lead: line(reconnectOf(progress), count),
    title: line(stage ? stepOf(progress, stage) : { key: 'step.starting' }),
    sub: line(awaitedBy(progress, stage), elapsedOf(progress, now)),
  }
}

/**
 * Gives no hint while a question is open, for a device or during a wake-up, because waiting is
 * expected then.
 */
export function connectSlowHint(progress: ConnectProgress, now: number): ConnectMessage | undefined {
  const stage = currentStage(progress.stages)
  if (!isUnderWay(progress) || isOnDevice(progress) || stage?.status !== 'active' || stage.waking) return undefined
  // The name lookup belongs to the 'reach' stage but has a limit of its own: after 4500 ms a
  // lookup has passed its 4000, while dialling would still be within 5000.
  const step = stage.resolving ? 'resolve' : stage.kind
  // A stage without a start time counts as just begun and gets no hint.
  if (now - (stage.startedAt ?? now) < SLOW_AFTER_MS[step]) return undefined
  return { key: `slow.${step}`, params: { host: hostName(progress, stage.hop) } }
}

/** One stage, or all stages of a machine collapsed into one row. */
interface StageRow {
  /**
   * The id of the stage, or machineRowId for a collapsed machine.
   */
  id: string
  status: StageStatus
  text: ConnectMessage
  /**
   * Only for what is done, and only if each stage in the row was timed.
   */
  ms?: number
}

interface StageRows {
  rows: StageRow[]
  /** "Step 2 of 4" */
  count?: ConnectMessage
  /** The most rows that the list will have while machines expand and collapse. */
  room: number
}

/** With jump hosts, only the current machine shows its stages. */
export function connectStageRows(progress: ConnectProgress): StageRows {
  const { stages, phase, handOff } = progress
  // A Map keeps the order of first insertion, so the machines stay in the order of the stages.
  const machines = [...Map.groupBy(stages, ({ hop }) => hop)]
  // Between two stages none is active, and the number of finished ones is then the index of the
  // next: after three of four it is index 3. This relies on the finished stages coming first. If
  // all are done, there is no current stage.
  const current =
    stages.find(({ status }) => status === 'active' || status === 'waiting' || status === 'failed') ??
    stages[stages.filter(isDone).length]
  // A negative index means that nothing is current any more, so the count shows the last step,
  // such as 4 of 4.
  const countOf = (key: 'list.count' | 'list.stop', index: number, count: number): ConnectMessage =>
    phase === 'ready' ? { key: 'list.moored' } : { key, params: { n: index < 0 ? count : index + 1, count } }

  if (machines.length < 2) {
    const index = current ? stages.indexOf(current) : -1
    // "Step 1 of 1" would say nothing, so a single stage gets no count.
    const count = stages.length < 2 ? undefined : countOf('list.count', index, stages.length)
    return { rows: stages.map((stage) => stageRow(progress, stage)), count, room: stages.length }
  }
  // A hand-off keeps the earlier machine expanded although the next one has begun. If everything
  // is done and there is no hand-off, the focus is -1 and each machine collapses.
  const focus = machines.findIndex(([hop]) => hop === (handOff ?? current?.hop))
  const rows = machines.flatMap(([hop, own], index): StageRow[] => {
    if (index === focus) return own.map((stage) => stageRow(progress, stage))
    const [id, params] = [machineRowId(hop), { host: hostName(progress, hop) }]
    const isLast = index === machines.length - 1
    // The last machine is the destination, so it is connected to and not passed through.
    if (own.every(isDone)) {
      const key = isLast ? 'list.machine.connected' : 'list.machine.through'
      return [{ id, status: 'done', text: { key, params }, ms: timeOf(own) }]
    }
    // In a hand-off the next machine is already being worked on, so its collapsed row must not
    // look idle.
    const status = handOff !== undefined && index === focus + 1 ? 'active' : 'pending'
    return [{ id, status, text: { key: isLast ? 'list.machine.then' : 'list.machine.thenThrough', params } }]
  })
  // One machine expanded, at worst the one with the most stages, and a row for each of the others.
  const room = machines.length - 1 + Math.max(...machines.map(([, own]) => own.length))
  return { rows, count: countOf('list.stop', focus, machines.length), room }
}

/**
 * Depends on the hop alone, so that the row keeps its id when it changes from pending to active or
 * done.
 */
export const machineRowId = (hop: number): string => `machine:${hop}`

/**
 * Separates the machine where the failure occurred from the one to blame for it. The reason
 * describes the former, while the title and the actions depend on the latter.
 */
export function connectFailureView(progress: ConnectProgress): ConnectFailureView | undefined {
  const { failure, label, waypoints, stages } = progress
  if (!failure) return undefined
  const { kind, hop } = failure
  // A failure without a hop is put down to the destination, the last waypoint.
  const failed = hop === undefined ? waypoints.at(-1) : waypointOfHop(progress, hop)
  const host = failed?.label || label
  const { address, port, username: user } = failed ?? {}
  // Without a detailed fault, the reason is worded from the kind and what is known of the
  // waypoint.
  const fault = failure.fault ?? { kind, host, address, port, user }
  // The hop could not be reached because of the one before it.
  const blamed = kind === 'FORWARDING_REFUSED' && hop ? waypointOfHop(progress, hop - 1) : failed
  // For FORWARDING_REFUSED at hop 1 behind gate, gate is blamed, so the title names it and
  // 'edit-jump' is offered.
  const isAtJump = blamed?.kind === 'jump'
  const stage = stages.find(({ id }) => id === failure.stageId)
  // No stage has failed when a running session drops.
  const isLost = !stage && LOSSES.has(kind)
  const notConnected = progress.reconnect ? 'fail.titleReconnect' : 'fail.title'
  // A loss comes first: a session that was running did not fail to get past a jump host.
  const title = isLost ? 'fail.titleLost' : isAtJump ? 'fail.titleJump' : notConnected
  // The title already says that the connection was lost. A fault of another kind adds a cause and
  // is shown.
  const reason = isLost && fault.kind === 'CONNECTION_LOST' ? undefined : faultReason(fault, translateConnect)
  // A host that was deleted before this connect has no name.
  const isNamed = host !== '' || !reason
  return {
    title: isNamed ? { key: title, params: { host: label || host, jump: blamed?.label ?? host } } : reason,
    reason: isNamed ? reason : undefined,
    said: wordsOf(fault, failure.message),
    at: isNamed && stage ? { key: `fail.at.${stage.kind}`, params: { host } } : undefined,
    actions: actionsOf(kind, isAtJump),
    raw: fault.raw ?? failure.message,
    jumpHostId: isAtJump ? blamed.hostId : undefined,
  }
}

/** An error without a text of its own is shown in its own words. */
export const wordsOf = ({ kind, said }: ConnectFault, message: string): string | undefined =>
  said ?? (REASONS.has(kind) ? undefined : message)

/** Undefined after a failure, whose reason has the server's words. */
export function connectSpeaker(progress: ConnectProgress): ConnectMessage | undefined {
  const { said, phase } = progress
  // The words themselves stay in the progress. This only supplies the line that says whose they
  // are.
  if (!said || phase === 'failed') return undefined
  return { key: 'asks.says', params: { host: hostName(progress, said.hop) } }
}

/** What the application itself needs. A host never gets to see the passphrase of a key, so it must not seem to ask. */
const ASKED_HERE: ReadonlySet<ConnectWait> = new Set(['username', 'passphrase', 'pin'])

/** The index of the waypoint whose question is open. */
export function connectAsker(progress: ConnectProgress): { stop: number; text: ConnectMessage } | undefined {
  const { wait, waypoints } = progress
  // A wait whose hop has no waypoint also gives -1, and there is then no place to show the
  // question at.
  const stop = wait ? waypoints.findIndex(({ hop }) => hop === wait.hop) : -1
  if (!wait || stop < 0) return undefined
  const key = ASKED_HERE.has(wait.kind) ? 'asks.app' : 'asks.host'
  return { stop, text: { key, params: { host: hostName(progress, wait.hop) } } }
}

/** A description of the picture for screen readers. */
export function passageText({ label: host, waypoints }: ConnectProgress): string {
  const parts = waypoints.map(
    (waypoint) => `${spokenName(waypoint)}, ${formatConnectText({ key: `passage.status.${waypoint.status}` })}`,
  )
  // Reads like "The way to web: This device, reached; gate, reached; web, in progress."
  return `${labelled(formatConnectText({ key: 'passage.label', params: { host } }), parts.join('; '))}.`
}

/** "ada@10.0.0.5:2222" */
export function waypointTarget({ username, address, port = SSH_PORT }: ConnectWaypoint): string {
  // Empty for a waypoint without an address, such as one that has none to show in a route.
  if (!address) return ''
  const shown = readableAddress(address)
  // A port other than 22 needs bracketAddress, because the colon before it could otherwise be read
  // as part of an IPv6 address.
  return (username ? `${username}@` : '') + (port === SSH_PORT ? shown : `${bracketAddress(shown)}:${port}`)
}

/** Between two steps, this is the next one. */
function stageInFocus({ stages }: ConnectProgress): ConnectStage | undefined {
  // Before the first stage is done, a pending one is not in focus unless it is queued, and the
  // headline says that the connection is starting.
  const hasBegun = stages.some(({ status }) => status === 'done')
  return currentStage(stages) ?? stages.find(({ status, queued }) => queued || (hasBegun && status === 'pending'))
}

function awaitedBy(progress: ConnectProgress, stage: ConnectStage | undefined): ConnectMessage {
  // The checks go from the most specific to the general: a device, the queue, the person, the name
  // lookup and the proxy are ruled out before the host is said to be awaited.
  if (!stage || isOnDevice(progress)) return { key: 'on.device' }
  if (stage.queued) return { key: 'on.queue', params: { host: hostName(progress, stage.hop) } }
  if (stage.wait) return { key: 'on.you' }
  if (stage.resolving) return { key: 'on.dns' }
  if (stage.via === 'proxy') return { key: 'on.proxy' }
  return { key: 'on.host', params: { host: hostName(progress, stage.hop) } }
}

function elapsedOf(progress: ConnectProgress, now: number): string | undefined {
  const ms = connectElapsedMs(progress, now)
  // Whole seconds are rounded down, so 9500 ms is shown as 9 s. When undefined, line() leaves out
  // the separator too.
  return isUnderWay(progress) && ms >= ELAPSED_AFTER_MS
    ? i18n.t('notify:duration.s', { s: Math.floor(ms / 1000) })
    : undefined
}

function arrivalOf(progress: ConnectProgress): ConnectMessage {
  const names = namesBetween(progress)
  // Removes the last name, so that `names` holds only those before the "and": a, b gives
  // "Connected through a and b".
  const last = names.pop()
  if (progress.reconnect) return { key: 'done.rearrived' }
  if (!last) return { key: 'done.arrived' }
  const via = names.length > 0 ? line({ key: 'done.and', params: { list: names.join(', '), last } }) : last
  return { key: 'done.arrivedThrough', params: { via } }
}

function reconnectOf({ reconnect, attempt, maxAttempts: max }: ConnectProgress): ConnectMessage | undefined {
  if (!reconnect) return undefined
  // The attempt is numbered only if the maximum is known as well.
  return attempt && max ? { key: 'lead.reconnectAttempt', params: { attempt, max } } : { key: 'lead.reconnect' }
}

function attemptOf({ attempt, maxAttempts: max }: ConnectProgress): ConnectMessage | undefined {
  if (!attempt) return undefined
  return max ? { key: 'retry.attempt', params: { attempt, max } } : { key: 'retry.attemptOnly', params: { attempt } }
}

function countdownOf({ retryAt }: ConnectProgress, now: number): ConnectMessage | undefined {
  if (retryAt === undefined) return undefined
  // Rounded up, so that a remaining fraction still shows 1 second. From the time of the retry on,
  // the text says that it is being tried.
  const seconds = Math.ceil((retryAt - now) / 1000)
  return seconds > 0 ? { key: 'retry.in', params: { seconds } } : { key: 'retry.now' }
}

/**
 * An open question stops the display of elapsed time and slow hints, as the delay is then the
 * person's.
 */
const isUnderWay = ({ phase, wait }: ConnectProgress): boolean => phase === 'connecting' && !wait
/**
 * These protocols involve no remote machine that could be waited for.
 */
const isOnDevice = ({ protocol }: ConnectProgress): boolean => protocol === 'local' || protocol === 'serial'

/**
 * Joins the parts that are there. Undefined parts vanish with their separator, but an empty string
 * would leave one behind.
 */
const line = (...parts: (ConnectMessage | string | undefined)[]): string =>
  parts.flatMap((part) => (typeof part === 'object' ? formatConnectText(part) : (part ?? []))).join(' · ')

function stageRow(progress: ConnectProgress, stage: ConnectStage): StageRow {
  const { id, status } = stage
  const text = status === 'active' || status === 'waiting' ? stepOf(progress, stage) : itemOf(progress, stage)
  return { id, status, text, ms: isDone(stage) ? timeOf([stage]) : undefined }
}

/** Undefined unless every stage was timed. */
function timeOf(stages: ConnectStage[]): number | undefined {
  let total = 0
  for (const { startedAt, endedAt } of stages) {
    if (startedAt === undefined || endedAt === undefined) return undefined
    // If the clock was set back during a stage, it counts as 0 and does not reduce the total.
    total += Math.max(0, endedAt - startedAt)
  }
  return total
}

const isDone = ({ status }: ConnectStage): boolean => status === 'done'

/** A stage's current activity or question: "Logging in as ada…" */
function stepOf(progress: ConnectProgress, stage: ConnectStage): ConnectMessage {
  const params = paramsOf(progress, stage)
  // An open question replaces the activity, whatever the kind of stage.
  if (stage.status === 'waiting' && stage.wait) return { key: `wait.${stage.wait}` }
  switch (stage.kind) {
    case 'reach': {
      // A lookup concerns the address, such as web.example, and not the label. The label serves
      // only if no address is known.
      const address = waypointOfHop(progress, stage.hop)?.address ?? params.host
      // Names the destination and not the machine of this hop.
      if (stage.waking) return { key: 'step.wake', params: { host: progress.label } }
      if (stage.resolving) return { key: 'step.resolve', params: { host: address } }
      return { key: DIALLING[stage.via ?? 'direct'], params }
    }
    case 'identity':
      return { key: stage.checking ? 'step.identity' : 'step.secure' }
    case 'auth':
      return { key: loginKey(stage, params.user), params }
    case 'open':
      return { key: OPENING[progress.protocol][0], params }
  }
}

/** A stage as an item of the list: "Log in as ada", and then "Logged in as ada". */
function itemOf(progress: ConnectProgress, stage: ConnectStage): ConnectMessage {
  const params = paramsOf(progress, stage)
  const form = stage.status === 'done' ? 'done' : 'todo'
  // With a jump host several machines have the same stages, so the texts must name the one that is
  // meant.
  const isOneOfMany = progress.waypoints.some(({ kind }) => kind === 'jump')
  switch (stage.kind) {
    case 'reach':
      return { key: `list.${form}.reach`, params }
    case 'identity':
      return { key: `list.${form}.${isOneOfMany ? 'identityHost' : 'identity'}`, params }
    case 'auth':
      // Without a user name, the text that mentions neither user nor host is used.
      return { key: `list.${form}.${params.user ? (isOneOfMany ? 'authHost' : 'authUser') : 'auth'}`, params }
    case 'open':
      return { key: form === 'done' ? 'list.done.open' : OPENING[progress.protocol][1] }
  }
}

/**
 * The label of a key is the most telling detail and wins over the agent and the method. The latter
 * two are mentioned only if the user is known.
 */
function loginKey({ keyLabel, agent, method }: ConnectStage, user: string): ConnectTextKey {
  if (keyLabel) return user ? 'step.authKey' : 'step.authKeyNoUser'
  if (!user) return 'step.auth'
  if (agent) return 'step.authAgent'
  return method === 'password' ? 'step.authPassword' : 'step.authUser'
}

/**
 * An unknown user or key becomes an empty string, which loginKey and itemOf treat as absent.
 */
const paramsOf = (progress: ConnectProgress, { hop, keyLabel = '' }: ConnectStage) => ({
  host: hostName(progress, hop),
  user: waypointOfHop(progress, hop)?.username ?? '',
  key: keyLabel,
})

/**
 * The order of the pushes is the order of the buttons. AUTH_FAILED at the destination gives retry,
 * key-file, agent and credentials, while NOT_FOUND gives none.
 */
function actionsOf(kind: string, isAtJump: boolean): FailureAction[] {
  const actions: FailureAction[] = HOPELESS_KINDS.test(kind) ? [] : ['retry']
  if (kind.startsWith('HOSTKEY')) actions.push('known-hosts')
  // Everything below concerns the destination's own settings, so a failing jump host gets only its
  // own edit action.
  if (isAtJump) return [...actions, 'edit-jump']
  if (kind.startsWith('AUTH_')) actions.push(...OTHER_LOGINS)
  if (kind === 'ALGORITHM_NEGOTIATION_FAILED') actions.push('legacy')
  // Either the credentials or the host is offered for editing, never both. Kinds that no host
  // setting can fix get neither.
  if (LOGIN_KINDS.test(kind) || kind.startsWith('MISSING_')) actions.push('credentials')
  else if (!BLAMELESS_KINDS.test(kind)) actions.push('edit-host')
  return actions
}

const waypointOfHop = ({ waypoints }: ConnectProgress, hop: number): ConnectWaypoint | undefined =>
  waypoints.find((waypoint) => waypoint.hop === hop)

/**
 * An empty label also falls back to the label of the whole connection.
 */
const hostName = (progress: ConnectProgress, hop: number): string =>
  waypointOfHop(progress, hop)?.label || progress.label

function spokenName({ kind, label }: ConnectWaypoint): string {
  // The device gets a translated name in place of its label, and a proxy is introduced as one.
  if (kind === 'device') return formatConnectText({ key: 'passage.device' })
  return kind === 'proxy' ? formatConnectText({ key: 'passage.proxy', params: { label } }) : label
}
