import { once } from 'node:events'
import { createServer, type Socket } from 'node:net'
import type { ClientChannel, TcpConnectionDetails } from 'ssh2'
import { RpcError } from '#rpc/errors'
import type { Endpoint } from '#rpc/types'
import { log } from '../log.ts'
import { dial } from '../sockets/dial.ts'
import { abandon, type Client, isConnected } from '../ssh/ssh2.ts'

/** What a listener needs from its forward. */
export interface ListenerContext {
  /** Aborts when the forward ends. */
  signal: AbortSignal
  /** Adds the socket to those that the forward counts, and closes when it ends. */
  keep: (socket: Socket) => void
  /** Only the person can tell that a fixed destination is down: whoever calls just sees the connection close. */
  onUnreached: (error: unknown) => void
}

/** Listens on this computer. `reach` opens the channel for each incoming connection. */
export async function listenLocally(
  { host, port }: Endpoint,
  reach: (caller: Socket) => Promise<ClientChannel>,
  { signal, keep }: ListenerContext,
): Promise<void> {
  const server = createServer({ allowHalfOpen: true, noDelay: true }, (caller) => {
    keep(caller)
    // If no channel can be opened, the incoming connection is closed. The forward goes on.
    reach(caller).then(
      (channel) => splice(caller, channel),
      () => caller.resume().destroySoon(),
    )
  })
  try {
    await once(server.listen({ host: host === '*' ? undefined : host, port, signal }), 'listening', { signal })
  } catch (error) {
    signal.throwIfAborted()
    const { code: variant, message } = error as NodeJS.ErrnoException
    if (variant === 'EADDRINUSE') throw new RpcError('FWD_BIND_IN_USE', `Port ${port} is already in use`, { port })
    const text = `Listening on ${host}:${port} is not possible: ${message}`
    throw new RpcError('FWD_BIND_DENIED', text, { variant, host, port })
  }
  // Accepting a single connection failed. The server still listens.
  server.on('error', ({ message }) => log('warn', message))
}

/** Makes the host listen, and connects its incoming connections to a destination that this computer can reach. */
export function listenOnHost(
  client: Client,
  { host, port }: Endpoint,
  destination: Endpoint,
  { signal, keep, onUnreached }: ListenerContext,
): Promise<void> {
  const onCaller = (
    { destIP, destPort }: TcpConnectionDetails,
    accept: () => ClientChannel,
    refuse: () => void,
  ): void => {
    if (destIP !== host || destPort !== port) return
    dial(destination, signal).then(
      (socket) => {
        socket.allowHalfOpen = true
        keep(socket)
        splice(socket, accept())
      },
      (error: unknown) => {
        refuse()
        onUnreached(error)
      },
    )
  }
  // Connections that arrive before the host has stopped listening are refused.
  const stop = (): void => {
    if (isConnected(client)) client.unforwardIn(host, port, () => client.off('tcp connection', onCaller))
  }
  return new Promise((resolve, reject) => {
    client.forwardIn(host, port, (error) => {
      if (error)
        return reject(
          new RpcError('FWD_REMOTE_REFUSED', `The server refused to listen on ${host}:${port}`, { host, port }),
        )
      client.on('tcp connection', onCaller)
      if (signal.aborted) stop()
      else signal.addEventListener('abort', stop)
      resolve()
    })
  })
}

/** Either side may close its own direction and still read. Data sent before a close is delivered. */
function splice(socket: Socket, channel: ClientChannel): void {
  // "close" reports the end.
  channel.on('error', () => {})
  if (socket.destroyed) return abandon(channel)
  socket.pipe(channel).pipe(socket)
  channel.on('close', () => socket.unpipe().resume().destroySoon())
  socket.on('close', () => (socket.readableEnded && socket.writableFinished ? channel.close() : abandon(channel)))
}
