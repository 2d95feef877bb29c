import { once } from 'node:events'
import { type AddressInfo, connect, createServer, type Socket } from 'node:net'
import { buffer } from 'node:stream/consumers'
import { dialThrough } from '#core/sockets/proxy'
import type { ForwardKind, PortForwardRule } from '#core-model/records/forwards'
import type { Host } from '#core-model/hosts/hosts'
import { ruleFor } from '../profile/records.ts'
import { freePort } from './servers.ts'

const HOST = '127.0.0.1'

/** A destination for forwards that sends back everything it receives. */
export async function startEcho() {
  const server = createServer({ allowHalfOpen: true }, (socket) => socket.on('error', () => {}).pipe(socket))
  await once(server.listen(0, HOST), 'listening')
  const { port } = server.address() as AddressInfo

  /** Creates a rule that forwards a free port to this server. */
  const ruleVia = async (host: Host, kind: ForwardKind, fields: Partial<PortForwardRule> = {}) =>
    ruleFor(host, { kind, bindPort: await freePort(), destHost: HOST, destPort: port, ...fields })

  const call = async ({ kind, bindPort }: PortForwardRule): Promise<Socket> => {
    if (kind !== 'dynamic') return connect(bindPort, HOST)
    const proxy = { type: 'socks5', host: HOST, port: bindPort } as const
    return dialThrough(proxy, { host: HOST, port }, new AbortController().signal)
  }

  /** Sends bytes through the forward, and returns the echo. */
  const through = async (rule: PortForwardRule, bytes: Buffer) => buffer((await call(rule)).end(bytes))
  return { ruleVia, call, through, stop: () => server.close() }
}
export type Echo = Awaited<ReturnType<typeof startEcho>>
