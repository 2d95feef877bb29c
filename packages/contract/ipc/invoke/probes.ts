/*
 * Schemas for requests that look at hosts, network discovery, incoming links, SSH agents, the SSH
 * config link and tmux. Host requests take a host id, metrics take a session id instead, and tmux
 * requests take a place. Starting, stopping and reading discovery answer with the same state, so a
 * caller can handle all three answers alike. The table is checked with "satisfies", which keeps
 * the exact schemas of each channel for type inference.
 */
import { z } from 'zod'
import { SshAgentSource } from '#core-model/keys/agents'
import { Id } from '#core-model/base'
import { boundedText } from '#core-model/text/bounded-text'
import { AgentKeyInfo } from '#rpc/types'
import { type InvokeTable, Nothing, SessionId } from '../conventions.ts'
import { HostStatusCard, MetricsSample, Reachability } from '../views/host-status.ts'
import { ConnectLinkView, DiscoveryState, PresenceState } from '../views/network.ts'
import { SshConfigLinkState } from '../views/ssh-config.ts'
import { TmuxChange, TmuxListing, TmuxPlace } from '../views/tmux.ts'

/**
 * Waking and reachability use this as it stands, and status extends it, so a required field added
 * here must be sent with all three.
 */
const OneHost = z.object({ hostId: Id })
/**
 * Listing, changing and searching all start from this place. A search also needs a query, and an
 * empty one is rejected.
 */
const AtTmux = z.object({ place: TmuxPlace })

/** Information about hosts and the local network that does not need a terminal. */
export const probeInvokes = {
  'hosts.wake': { in: OneHost, out: Nothing },
  /** `connect` opens a connection if there is none. */
  'hosts.status': { in: OneHost.extend({ connect: z.boolean().optional() }), out: HostStatusCard },
  'hosts.reachability': { in: OneHost, out: Reachability },
  'metrics.sample': { in: z.object({ sessionId: SessionId }), out: MetricsSample },
  'discovery.start': { in: Nothing, out: DiscoveryState },
  'discovery.stop': { in: Nothing, out: DiscoveryState },
  'discovery.get': { in: Nothing, out: DiscoveryState },
  'presence.get': { in: Nothing, out: PresenceState },

  /** Links from the system. Each is returned to only one window. */
  'links.take': { in: Nothing, out: z.array(ConnectLinkView) },
  'links.status': { in: Nothing, out: z.object({ enabled: z.boolean(), registered: z.boolean() }) },
  'sshAgent.detect': {
    in: Nothing,
    out: z.array(
      z.object({
        source: SshAgentSource,
        path: z.string().nullable(),
        state: z.enum(['found', 'missing', 'notSocket', 'unreachable', 'unset']),
      }),
    ),
  },
  'sshAgent.test': {
    in: z.object({ source: SshAgentSource }),
    out: z.object({ path: z.string().nullable(), keys: z.array(AgentKeyInfo) }),
  },
  'sshConfig.state': { in: Nothing, out: SshConfigLinkState },

  'tmux.list': { in: AtTmux, out: TmuxListing },
  'tmux.change': { in: AtTmux.extend({ change: TmuxChange }), out: Nothing },
  'tmux.search': {
    in: AtTmux.extend({ query: boundedText(200).min(1) }),
    out: z.array(z.object({ paneId: z.string(), line: z.string() })),
  },
} satisfies InvokeTable
