import { z } from 'zod'
import { Port } from '#core-model/base'

/** A device that was found on the local network. */
export const DiscoveredDeviceView = z.object({
  name: z.string(),
  /** The mDNS name, which identifies the device within a search. */
  host: z.string(),
  /** The address to connect to. */
  address: z.string(),
  addresses: z.array(z.string()),
  port: z.int(),
  ssh: z.boolean(),
  sftp: z.boolean(),
  /** The device announced neither SSH nor SFTP, so the port is a guess. */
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

/** By host id, the team members who are currently connected to it. */
export const PresenceState = z.record(z.string(), z.array(z.object({ userId: z.string(), name: z.string() })))
export type PresenceState = z.infer<typeof PresenceState>

const LinkAddress = z.object({ username: z.string().nullable(), address: z.string(), port: Port.nullable() })
/** What a person typed to connect, or a link that the operating system passed on. */
export const ConnectLinkView = LinkAddress.extend({
  protocol: z.enum(['ssh', 'sftp', 'telnet']),
  jump: z.array(LinkAddress),
  /** Private keys to log in with, as a command names them. */
  keyFiles: z.array(z.string()),
  /** Requested options that are not supported. */
  unsupported: z.array(z.string()),
})
export type ConnectLinkView = z.infer<typeof ConnectLinkView>
