import { z } from 'zod'
import { Base, HostAddress, Id, Port, Ts } from '../base.ts'
import { boundedText } from '../text/bounded-text.ts'

export const ConnectionProtocol = z.enum(['ssh', 'telnet', 'mosh', 'sftp', 'serial', 'local'])
export type ConnectionProtocol = z.infer<typeof ConnectionProtocol>

export const ConnectionHistory = Base.extend({
  type: z.literal('connection_history'),
  /** Null for a quick connection, whose address is in `quick`. */
  hostId: Id.nullable(),
  quick: z.object({ username: z.string(), address: HostAddress, port: Port }).optional(),
  protocol: ConnectionProtocol,
  label: z.string(),
  connectedAt: Ts,
})
export type ConnectionHistory = z.infer<typeof ConnectionHistory>

export const CommandHistory = Base.extend({
  type: z.literal('command_history'),
  hostId: Id.nullable(),
  command: boundedText(8192),
  executedAt: Ts,
  cwd: z.string().optional(),
})
export type CommandHistory = z.infer<typeof CommandHistory>
