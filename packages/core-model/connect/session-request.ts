import { z } from 'zod'
import { HostAddress, Id, Port } from '../base.ts'
import { MAX_BAUD, MIN_BAUD } from './baud.ts'
import { TMUX_SESSION_NAME_RE } from '../hosts/tmux.ts'
import { boundedText } from '../text/bounded-text.ts'
import { isSafeCwd } from '../records/workspace-limits.ts'

export const SerialParams = z.object({
  path: z.string().min(1),
  baud: z.int().min(MIN_BAUD).max(MAX_BAUD),
  dataBits: z.literal([5, 6, 7, 8]),
  stopBits: z.enum(['1', '1.5', '2']),
  parity: z.enum(['none', 'even', 'odd', 'mark', 'space']),
  flow: z.enum(['none', 'rtscts', 'xonxoff']),
})
export type SerialParams = z.infer<typeof SerialParams>

export const SessionProtocol = z.enum(['ssh', 'telnet', 'mosh', 'local', 'serial'])
export type SessionProtocol = z.infer<typeof SessionProtocol>

const MAX_KEY_FILES = 8

const QuickHop = z.object({
  username: boundedText(4096),
  address: HostAddress,
  port: Port,
  /** A saved host, with whose way and keys this account of its machine is reached. */
  hostId: Id.optional(),
  /** The name by which the person's ssh config knows it, if that is not the address. */
  configName: HostAddress.optional(),
  /** The way begins with a proxy or a command that only the saved host or the ssh config knows. */
  viaProxy: z.boolean().optional(),
})
export type QuickHop = z.infer<typeof QuickHop>

export const QuickTarget = QuickHop.extend({
  jump: z.array(QuickHop).max(8).optional(),
  /** Private keys on this device, as `ssh -i` names them. */
  keyFiles: z.array(boundedText(4096)).max(MAX_KEY_FILES).optional(),
  legacyAlgorithms: z.boolean().optional(),
})
export type QuickTarget = z.infer<typeof QuickTarget>

/** What a session connects to. If the user name is empty, the person is asked for it. */
export const SessionTarget = z.union([
  z.strictObject({ hostId: Id }),
  z.strictObject({ quick: QuickTarget }),
  z.strictObject({
    local: z.object({
      shell: z.string().optional(),
      cwd: z
        .string()
        .refine((folder) => isSafeCwd(folder, false), 'Not a usable folder')
        .optional(),
    }),
  }),
  z.strictObject({ serial: SerialParams }),
])
export type SessionTarget = z.infer<typeof SessionTarget>

export const SessionOpenRequest = z
  .object({
    target: SessionTarget,
    protocol: SessionProtocol,
    cols: z.int().min(1).max(10_000),
    rows: z.int().min(1).max(10_000),
    paneId: z.string().min(1),
    tmuxSession: z.string().regex(TMUX_SESSION_NAME_RE).optional(),
  })
  .refine(({ target, protocol }) => protocolsOf(target).includes(protocol), {
    message: 'Protocol does not match target',
    path: ['protocol'],
  })
export type SessionOpenRequest = z.infer<typeof SessionOpenRequest>

function protocolsOf(target: SessionTarget): SessionProtocol[] {
  if ('local' in target) return ['local']
  if ('serial' in target) return ['serial']
  return ['ssh', 'telnet', 'mosh']
}
