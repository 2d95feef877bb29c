import { z } from 'zod'
import { Base, type EntityType, HostAddress, Id, Port, Ts } from '../base.ts'
import { QuickTarget } from '../connect/session-request.ts'
import { DAY_MS } from '../expiry.ts'
import { boundedText } from '../text/bounded-text.ts'

export const ConnectionProtocol = z.enum(['ssh', 'telnet', 'mosh', 'sftp', 'serial', 'local'])
export type ConnectionProtocol = z.infer<typeof ConnectionProtocol>

export const ConnectionHistory = Base.extend({
  type: z.literal('connection_history'),
  /** Null for a quick connection, whose address is in `quick`. */
  hostId: Id.nullable(),
  quick: z.object({ username: boundedText(4096), address: HostAddress, port: Port }).optional(),
  /** In place of `quick`, with jump hosts. Earlier versions, which take `quick` for the whole way, connect nowhere. */
  routed: QuickTarget.optional(),
  protocol: ConnectionProtocol,
  label: boundedText(4096),
  connectedAt: Ts,
})
export type ConnectionHistory = z.infer<typeof ConnectionHistory>

export const CommandHistory = Base.extend({
  type: z.literal('command_history'),
  hostId: Id.nullable(),
  command: boundedText(8192),
  /** The last time. */
  executedAt: Ts,
  cwd: boundedText(65_536).optional(),
  /** How often it was run, as `usesAt` counted at the last time. Missing in the records of older versions: once. */
  uses: z.number().min(0).optional(),
})
export type CommandHistory = z.infer<typeof CommandHistory>

export const HISTORY_TYPES = ['connection_history', 'command_history'] as const satisfies EntityType[]
export type HistoryType = (typeof HISTORY_TYPES)[number]

/** The application writes these records by itself, all day. They are never urgent, and nobody needs them restored. */
export const isHistoryType = (type: string): type is HistoryType => HISTORY_TYPES.some((each) => each === type)

const HALF_LIFE_MS = 7 * DAY_MS
/** One run a second for ever. A teammate could claim more. */
const USES_MAX = 1_000_000

/** How often a command was run, where a run counts half after a week. */
export function usesAt({ uses = 1, executedAt }: Pick<CommandHistory, 'uses' | 'executedAt'>, now: number): number {
  return Math.min(uses, USES_MAX) * 0.5 ** (Math.max(0, now - executedAt) / HALF_LIFE_MS)
}
