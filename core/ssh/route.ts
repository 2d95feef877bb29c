import type { ClientChannel } from 'ssh2'
import type { Params } from '#rpc/methods'
import type { ConnectSpec, Endpoint, HopSpec } from '#rpc/types'
import { orAbort } from '../abort.ts'
import { dial } from '../sockets/dial.ts'
import type { Reach } from '../sockets/knock.ts'
import { dialThrough } from '../sockets/proxy.ts'
import { expandProxyCommand, runProxyCommand } from '../sockets/proxy-command.ts'
import { abandon, type Client, forwardOut } from './ssh2.ts'

export interface Route {
  via: NonNullable<Params<'conn.progress'>['via']>
  reach: Reach
  /** The way is open before anybody knows whether the host was reached: a ProxyCommand has only been started. */
  isUncertain?: boolean
}

/** How a hop is reached: through the hop before it, through a proxy, or directly. */
export function routeTo({ proxy, proxyCommand }: ConnectSpec, { auth }: HopSpec, previous?: Client): Route {
  if (previous) return { via: 'tunnel', reach: (endpoint, signal) => openTunnel(previous, endpoint, signal) }
  if (proxy) return { via: 'proxy', reach: (endpoint, signal) => dialThrough(proxy, endpoint, signal) }
  if (!proxyCommand) return { via: 'direct', reach: dial }
  const run: Reach = async (endpoint, signal) =>
    runProxyCommand(expandProxyCommand(proxyCommand, endpoint, auth.username), signal)
  return { via: 'proxy', reach: run, isUncertain: true }
}

/** A TCP connection that the host opens for us. */
export function openTunnel(client: Client, endpoint: Endpoint, signal: AbortSignal): Promise<ClientChannel> {
  return orAbort(forwardOut(client, endpoint), signal, abandon)
}
