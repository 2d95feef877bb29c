import { z } from 'zod'

const CONNECT_PROTOCOLS = ['ssh', 'mosh', 'sftp', 'telnet', 'serial', 'local'] as const
const STAGE_KINDS = ['reach', 'identity', 'auth', 'open'] as const
const STAGE_STATUSES = ['pending', 'active', 'waiting', 'done', 'failed'] as const
const CONNECT_VIAS = ['direct', 'proxy', 'tunnel'] as const
export const CONNECT_WAITS = [
  'hostkey',
  'hostkey-changed',
  'password',
  'passphrase',
  'code',
  'username',
  'pin',
] as const
const WAYPOINT_KINDS = ['device', 'proxy', 'jump', 'destination'] as const
const WAYPOINT_STATUSES = ['pending', 'active', 'waiting', 'reached', 'failed'] as const
const CONNECT_PHASES = ['connecting', 'retrying', 'failed', 'ready', 'ended'] as const

export type ConnectProtocol = (typeof CONNECT_PROTOCOLS)[number]
export type StageKind = (typeof STAGE_KINDS)[number]
export type StageStatus = (typeof STAGE_STATUSES)[number]
export type ConnectVia = (typeof CONNECT_VIAS)[number]
export type ConnectWait = (typeof CONNECT_WAITS)[number]
export type ConnectPhase = (typeof CONNECT_PHASES)[number]

/** The index of a hop; 0 is the first machine that is dialled. */
const leg = z.int().min(0)

export const ConnectStage = z.strictObject({
  /** The kind and the hop's index, such as "reach:0". "open" has no index, because there is only one such stage. */
  id: z.string(),
  kind: z.enum(STAGE_KINDS),
  hop: leg,
  status: z.enum(STAGE_STATUSES),
  startedAt: z.number().optional(),
  endedAt: z.number().optional(),
  resolving: z.boolean().optional(),
  waking: z.boolean().optional(),
  /** Other logins to this machine come first. */
  queued: z.boolean().optional(),
  via: z.enum(CONNECT_VIAS).optional(),
  checking: z.boolean().optional(),
  method: z.string().optional(),
  keyLabel: z.string().optional(),
  /** Whether the signing key belongs to the system agent. */
  agent: z.boolean().optional(),
  refused: z.array(z.string()).optional(),
  wait: z.enum(CONNECT_WAITS).optional(),
})
export type ConnectStage = z.infer<typeof ConnectStage>

export const ConnectWaypoint = z.strictObject({
  kind: z.enum(WAYPOINT_KINDS),
  label: z.string(),
  hop: leg.optional(),
  hostId: z.string().optional(),
  username: z.string().optional(),
  address: z.string().optional(),
  port: z.int().optional(),
  status: z.enum(WAYPOINT_STATUSES),
  /** The progress of the line that ends at this waypoint. */
  course: z.number().min(0).max(1),
})
export type ConnectWaypoint = z.infer<typeof ConnectWaypoint>

/** Who could not reach whom, and why. Part of every error about a connection, as `fault` in its details. */
export const ConnectFault = z.strictObject({
  /** The error's kind at the machine where it happened. */
  kind: z.string(),
  /** What is special about this case, if it has a text of its own. */
  variant: z
    .enum([
      'strict',
      'strictTeam',
      'key',
      'keysOnly',
      'command',
      'unanswered',
      'file',
      'inherited',
      'expired',
      'busy',
      'missing',
      'denied',
    ])
    .optional(),
  /** The machine that failed or could not be reached. */
  host: z.string(),
  /** That machine is the proxy. */
  isProxy: z.boolean().optional(),
  address: z.string().optional(),
  port: z.int().optional(),
  user: z.string().optional(),
  /** The group or identity that refers to what is missing, or the key whose certificate has expired. */
  credential: z.string().optional(),
  /** The jump host or proxy that tried to reach it. If missing, this device did. */
  from: z.string().optional(),
  isFromProxy: z.boolean().optional(),
  /** The other side's own words. */
  said: z.string().optional(),
  /** The original message, for the details. */
  raw: z.string().optional(),
})
export type ConnectFault = z.infer<typeof ConnectFault>

export const ConnectFailure = z.strictObject({
  stageId: z.string().optional(),
  hop: leg.optional(),
  kind: z.string(),
  message: z.string(),
  code: z.int().optional(),
  fault: ConnectFault.optional(),
})
export type ConnectFailure = z.infer<typeof ConnectFailure>

export const ConnectProgress = z.strictObject({
  id: z.string(),
  protocol: z.enum(CONNECT_PROTOCOLS),
  label: z.string(),
  phase: z.enum(CONNECT_PHASES),
  /** The session was connected before, so the terminal keeps its content. */
  reconnect: z.boolean(),
  attempt: z.int().min(1).optional(),
  maxAttempts: z.int().min(1).optional(),
  retryAt: z.number().optional(),
  startedAt: z.number(),
  endedAt: z.number().optional(),
  /** The time spent on questions to the person, which does not count as connecting. */
  waitedMs: z.number(),
  waypoints: z.array(ConnectWaypoint),
  stages: z.array(ConnectStage),
  wait: z.strictObject({ kind: z.enum(CONNECT_WAITS), hop: leg, since: z.number() }).optional(),
  failure: ConnectFailure.optional(),
  /** What a server has said during the login, without asking anything. */
  said: z.strictObject({ hop: leg, text: z.string() }).optional(),
  /** Set only by the connect screen: the jump host at which its animation pauses before it continues. */
  handOff: leg.optional(),
  seq: z.int().min(0),
})
export type ConnectProgress = z.infer<typeof ConnectProgress>

export interface ConnectPlan {
  /** One entry for each hop, in the order in which they are dialled. */
  hops: { label: string; address: string; port: number; username: string; hostId?: string | null }[]
  proxy?: { label: string; address: string; port: number }
}

export interface ConnectError {
  kind: string
  message: string
  code?: number
  hop?: number
  fault?: ConnectFault
}

/** Whether a dropped session comes back without the person having asked for it. Only those attempts are numbered. */
export const isAutomaticReconnect = ({ reconnect, attempt }: Pick<ConnectProgress, 'reconnect' | 'attempt'>): boolean =>
  reconnect && attempt !== undefined

/** Whether the attempt is over. Its open questions are then withdrawn, and the next attempt asks its own. */
export function hasAttemptEnded({ phase }: ConnectProgress): boolean {
  return phase === 'failed' || phase === 'ended' || phase === 'retrying'
}
