import type { Duplex } from 'node:stream'
import { RpcError, toRpcError } from '#rpc/errors'
import type { JsonRpcPeer } from '#rpc/peer'
import type { ConnectSpec, HopSpec } from '#rpc/types'
import { orAbort } from '../abort.ts'
import { dial } from '../sockets/dial.ts'
import { TimeLimit } from '../time-limit.ts'
import { agentIdentities, forwardedAgent } from './agent.ts'
import { Conversation } from './conversation.ts'
import { type Hop, openHop } from './hop.ts'
import { type AskPassphrase, identitiesOf } from './identities.ts'
import type { Identity } from './ssh2.ts'

const DEFAULT_TIMEOUT_MS = 30_000

/** Opens every hop, each through the one before it. What it opened is closed again when one fails. */
export async function connect(
  app: JsonRpcPeer,
  connId: string,
  spec: ConnectSpec,
  signal: AbortSignal,
): Promise<Hop[]> {
  const { keepalive, clientVersion, verbose: isVerbose } = spec
  const limit = new TimeLimit(spec.connectTimeoutMs ?? DEFAULT_TIMEOUT_MS, 'CONNECT_TIMEOUT')
  const stop = AbortSignal.any([signal, limit.signal])
  const hops: Hop[] = []
  app.notify('conn.state', { connId, state: 'connecting' })
  try {
    for (const [index, hop] of spec.hops.entries()) {
      app.notify('conn.state', { connId, state: 'hop', hop: index, label: hop.label })
      const via = index > 0 ? 'tunnel' : spec.proxy || spec.proxyCommand ? 'proxy' : 'direct'
      const talk = new Conversation(app, { connId, hop: index, spec: hop, via, isVerbose }, limit, stop)
      const sock = await reach(hop, hops.at(-1), talk, stop)
      talk.progress('transport')
      const identities = identitySources(hop, talk.askPassphrase)
      const isLast = index === spec.hops.length - 1
      const forwardAgent = isLast ? agentForwarding(spec, talk.askPassphrase) : undefined
      hops.push(
        await openHop({ spec: hop, sock, identities, keepalive, clientVersion, forwardAgent, talk, signal: stop }),
      )
    }
    return hops
  } catch (error) {
    for (const { client } of hops.toReversed()) client._sock.destroy()
    signal.throwIfAborted()
    throw atHop(toRpcError(error), hops.length, spec.hops[hops.length]!.label)
  } finally {
    limit.end()
  }
}

function atHop(error: RpcError, hop: number, label: string): RpcError {
  if (hop === 0) return new RpcError(error.kind, error.message, { ...error.details, hop }, error.rpcCode)
  return new RpcError('HOP_FAILED', `${label}: ${error.message}`, { hop, cause: error.toData() })
}

async function reach(
  { endpoint }: HopSpec,
  previous: Hop | undefined,
  talk: Conversation,
  signal: AbortSignal,
): Promise<Duplex> {
  if (previous) {
    talk.progress('dial')
    return openTunnel(previous, endpoint, signal)
  }
  talk.progress('resolve')
  return dial(endpoint, signal, () => talk.progress('dial'))
}

/** How servers put it when they cannot reach the next hop. */
const TUNNEL_FAILURES = [
  [/refused/i, 'CONNECTION_REFUSED'],
  [/resolve|not known|no address|temporary failure/i, 'DNS_FAILED'],
  [/timed out/i, 'CONNECT_TIMEOUT'],
  [/unreachable|no route/i, 'NETWORK_UNREACHABLE'],
] as const

function openTunnel({ client }: Hop, { host, port }: HopSpec['endpoint'], signal: AbortSignal): Promise<Duplex> {
  const opening = new Promise<Duplex>((resolve, reject) => {
    client.forwardOut('127.0.0.1', 0, host, port, (error, channel) => {
      if (!error) return resolve(channel)
      const [, kind = 'CHANNEL_OPEN_FAILED'] = TUNNEL_FAILURES.find(([text]) => text.test(error.message)) ?? []
      reject(new RpcError(kind, `${host}:${port}: ${error.message}`))
    })
  })
  return orAbort(opening, signal, (channel) => channel.destroy())
}

function identitySources({ auth }: HopSpec, ask: AskPassphrase): (() => Promise<Identity[]>)[] {
  const sources = (auth.keys ?? []).map((material) => () => identitiesOf(material, ask))
  const agentPath = auth.useSystemAgent ? (auth.agentPath ?? process.env['SSH_AUTH_SOCK']) : undefined
  return agentPath ? [...sources, () => agentIdentities(agentPath, 'system-agent')] : sources
}

/** The agent that the destination may ask: it knows the key of the login, and what the request adds. */
function agentForwarding(
  { agentForward, hops }: ConnectSpec,
  ask: AskPassphrase,
): ((loginKey: Identity | undefined) => Duplex) | undefined {
  if (!agentForward || agentForward.mode === 'off') return undefined
  const extraKeys = agentForward.mode === 'all-keys' ? (agentForward.extraKeys ?? []) : []
  const kept = new Set(hops.at(-1)!.auth.keys?.flatMap(({ keyRef, noForward }) => (noForward ? [keyRef] : [])))
  const loadExtra = async (): Promise<Identity[]> => {
    const allowed = extraKeys.filter(({ noForward }) => !noForward)
    const loaded = await Promise.allSettled(allowed.map((material) => identitiesOf(material, ask)))
    return loaded.flatMap((result) => (result.status === 'fulfilled' ? result.value : []))
  }
  let extra: Promise<Identity[]> | undefined
  return (loginKey) =>
    forwardedAgent(async () => {
      const own = loginKey && !kept.has(loginKey.keyRef) ? [loginKey] : []
      return [...own, ...(await (extra ??= loadExtra()))]
    })
}
