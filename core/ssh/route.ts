import type { ClientChannel } from 'ssh2'
import { RpcError } from '#rpc/errors'
import type { Params } from '#rpc/methods'
import type { ConnectSpec, Endpoint, HopSpec } from '#rpc/types'
import { orAbort } from '../abort.ts'
import { dial } from '../sockets/dial.ts'
import type { Reach } from '../sockets/knock.ts'
import { dialThrough } from '../sockets/proxy.ts'
import { expandProxyCommand, runProxyCommand } from '../sockets/proxy-command.ts'
import { abandon, type Client } from './ssh2.ts'

export interface Route {
  via: NonNullable<Params<'conn.progress'>['via']>
  reach: Reach
}

/** How a hop is reached: through the hop before it, through a proxy, or directly. */
export function routeTo({ proxy, proxyCommand }: ConnectSpec, { auth }: HopSpec, previous?: Client): Route {
  if (previous) return { via: 'tunnel', reach: (endpoint, signal) => openTunnel(previous, endpoint, signal) }
  if (proxy) return { via: 'proxy', reach: (endpoint, signal) => dialThrough(proxy, endpoint, signal) }
  if (!proxyCommand) return { via: 'direct', reach: dial }
  const run: Reach = async (endpoint, signal) =>
    runProxyCommand(expandProxyCommand(proxyCommand, endpoint, auth.username), signal)
  return { via: 'proxy', reach: run }
}

/** The messages of servers that cannot reach the next hop. */
const TUNNEL_FAILURES = [
  [/refused/i, 'CONNECTION_REFUSED'],
  [/resolve|not known|no address|temporary failure/i, 'DNS_FAILED'],
  [/timed out/i, 'CONNECT_TIMEOUT'],
  [/unreachable|no route/i, 'NETWORK_UNREACHABLE'],
] as const

/** A TCP connection that the host opens for us. */
export function openTunnel(client: Client, { host, port }: Endpoint, signal: AbortSignal): Promise<ClientChannel> {
  const opening = new Promise<ClientChannel>((resolve, reject) => {
    client.forwardOut('127.0.0.1', 0, host, port, (error, channel) => {
      if (!error) return resolve(channel)
      const [, kind = 'CHANNEL_OPEN_FAILED'] = TUNNEL_FAILURES.find(([text]) => text.test(error.message)) ?? []
      reject(new RpcError(kind, `${host}:${port}: ${error.message}`))
    })
  })
  return orAbort(opening, signal, abandon)
}
