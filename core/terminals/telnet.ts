/*
 * Answers `telnet.open` by connecting, directly or through a proxy, and joining the socket to a
 * terminal stream. What arrives goes through the protocol, which hands back text for the stream
 * and answers for the host, and the text passes the local echo on its way. Typed bytes go out
 * encoded. The socket is read only while neither the stream nor a backlog of answers holds it, and
 * its close ends the stream.
 */
import { toRpcError, RpcError } from '#rpc/errors'
import type { Params } from '#rpc/methods'
import type { JsonRpcPeer } from '#rpc/peer'
import type { Area } from '../area.ts'
import { dial } from '../sockets/dial.ts'
import { dialThrough } from '../sockets/proxy.ts'
import { TimeLimit } from '../time-limit.ts'
import type { Source, Streams } from './streams.ts'
import { LocalEcho } from './telnet-echo.ts'
import { TelnetProtocol } from './telnet-protocol.ts'

const DEFAULT_TIMEOUT_MS = 30_000
/** Within the five minutes after which many firewalls forget a silent connection. */
const KEEP_ALIVE_MS = 60_000
/** A normal host needs a few dozen bytes. */
const MOST_UNSENT_ANSWER_BYTES = 16 * 1024

export function telnet(app: JsonRpcPeer, streams: Streams): Area {
  return {
    capabilities: ['telnet'],
    methods: { 'telnet.open': (request, { signal }) => open(app, streams, request, signal) },
  }
}

async function open(
  app: JsonRpcPeer,
  streams: Streams,
  request: Params<'telnet.open'>,
  signal: AbortSignal,
): Promise<{ sid: string }> {
  const { endpoint, proxy, termType, cols, rows, connectTimeoutMs = DEFAULT_TIMEOUT_MS } = request
  const limit = new TimeLimit(connectTimeoutMs, 'CONNECT_TIMEOUT')
  const stop = AbortSignal.any([signal, limit.signal])
  // The limit covers connecting alone. It is ended on success and on failure, so that its timer
  // cannot fire during the session.
  const socket = await (proxy ? dialThrough(proxy, endpoint, stop) : dial(endpoint, stop))
    .catch((failure: unknown) => {
      const cause = toRpcError(failure)
      throw new RpcError('TELNET_FAILED', cause.message, { cause: cause.toData() })
    })
    .finally(() => limit.end())

  // Telnet has no message that asks for an answer, and a device that loses power says nothing.
  socket.setKeepAlive(true, KEEP_ALIVE_MS)

  let isHeld = false
  // Typed text does not count: a host that echoes a long paste must be read meanwhile, or both sides would block
  // forever.
  let unsentAnswerBytes = 0
  // Both reasons to pause are weighed here, so that the end of one does not resume reading while
  // the other lasts. At 16384 unsent bytes reading goes on, at 16385 it pauses.
  const steer = (): void => {
    if (isHeld || unsentAnswerBytes > MOST_UNSENT_ANSWER_BYTES) socket.pause()
    else socket.resume()
  }
  const hold = (wanted: boolean): void => {
    isHeld = wanted
    steer()
  }
  const localEcho = new LocalEcho()
  const show = (bytes: Buffer): void => {
    if (bytes.length > 0) stream.output(bytes)
  }
  const protocol = new TelnetProtocol(termType, cols, rows, {
    data: (bytes) => show(localEcho.output(bytes)),
    send(bytes) {
      unsentAnswerBytes += bytes.length
      socket.write(bytes, () => {
        unsentAnswerBytes -= bytes.length
        steer()
      })
      steer()
    },
    echo: (remoteEcho) => app.notify('telnet.echo', { sid: stream.sid, remoteEcho }),
  })
  // Set before the socket is destroyed, as `close` comes later and must tell this from an end by
  // the host.
  let isClosing = false
  const source: Source = {
    write(bytes) {
      socket.write(protocol.encode(bytes))
      if (!protocol.isEchoing) show(localEcho.typed(bytes))
    },
    resize: (columns, lines) => protocol.resize(columns, lines),
    pause: () => hold(true),
    resume: () => hold(false),
    close() {
      isClosing = true
      socket.destroy()
    },
  }
  // The callbacks above use `stream`, so it has to exist before the `data` listener is attached.
  const stream = streams.open(source, request.sid)
  let lost: RpcError | undefined
  socket.on('data', (bytes: Buffer) => protocol.receive(bytes))
  // Only remembered: Node emits `close` after `error`, and the stream is ended there, once.
  socket.on('error', ({ message }) => (lost = new RpcError('CONNECTION_LOST', message)))
  socket.on('close', () => {
    if (isClosing) stream.end({ reason: 'closed' })
    else if (lost) stream.end({ reason: 'connection-lost', error: lost.toData() })
    else stream.end({ reason: 'exited' })
  })
  return { sid: stream.sid }
}
