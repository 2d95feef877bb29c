import { z } from 'zod'
import { Port } from '#core-model/base'

/** A device that was found on the local network. */
export const DiscoveredDeviceView = z.object({
  name: z.string(),
  /** Its mDNS name, by which one search knows it. */
  host: z.string(),
  /** What a person would connect to. */
  address: z.string(),
  addresses: z.array(z.string()),
  port: z.int(),
  ssh: z.boolean(),
  sftp: z.boolean(),
  /** It announced neither, so the port is a guess. */
  guessed: z.boolean(),
  model: z.string().nullable(),
})
export type DiscoveredDeviceView = z.infer<typeof DiscoveredDeviceView>

export const DiscoveryState = z.object({
  state: z.enum(['idle', 'scanning', 'done', 'failed']),
  devices: z.array(DiscoveredDeviceView),
  error: z.object({ kind: z.string(), message: z.string() }).nullable(),
})
export type DiscoveryState = z.infer<typeof DiscoveryState>

/** By host id, the teammates who are connected to it now. */
export const PresenceState = z.record(z.string(), z.array(z.object({ userId: z.string(), name: z.string() })))
export type PresenceState = z.infer<typeof PresenceState>

const LinkAddress = z.object({ username: z.string().nullable(), address: z.string(), port: Port.nullable() })
/** A link that the operating system handed over. */
export const ConnectLinkView = LinkAddress.extend({
  protocol: z.enum(['ssh', 'sftp', 'telnet']),
  jump: z.array(LinkAddress),
  /** What the link asks for and will not get. */
  unsupported: z.array(z.string()),
})
export type ConnectLinkView = z.infer<typeof ConnectLinkView>
