import { createSocket } from 'node:dgram'
import { lookup } from 'node:dns/promises'
import type { Duplex } from 'node:stream'
import { setTimeout as delay } from 'node:timers/promises'
import { KNOCK_DELAY_DEFAULT_MS } from '#core-model/knock'
import { RpcError } from '#rpc/errors'
import type { Endpoint, Knock } from '#rpc/types'

/** Opens a connection the way the host itself is reached. `onDial` is called once its name is resolved here. */
export type Reach = (endpoint: Endpoint, signal: AbortSignal, onDial?: () => void) => Promise<Duplex>

/** Knocks at each port in turn. Nobody answers: that is the point. */
export async function knockAt(
  host: string,
  { ports, delayMs = KNOCK_DELAY_DEFAULT_MS }: Knock,
  { reach, isDirect }: { reach: Reach; isDirect: boolean },
  signal: AbortSignal,
): Promise<void> {
  for (const { port, proto } of ports) {
    if (proto === 'udp' && !isDirect) {
      throw new RpcError('INVALID_PARAMS', 'UDP knocks reach a host on the direct way alone', { field: 'knock' })
    }
    // The pause after the last knock lets the host open its port.
    const pause = delay(delayMs, undefined, { signal })
    if (proto === 'udp') await sendDatagram(host, port)
    else {
      const end = AbortSignal.any([signal, AbortSignal.timeout(delayMs)])
      reach({ host, port }, end).then(
        (socket) => socket.destroy(),
        () => {},
      )
    }
    await pause
  }
}

async function sendDatagram(host: string, port: number): Promise<void> {
  const { address, family } = await lookup(host)
  const socket = createSocket(family === 6 ? 'udp6' : 'udp4')
  await new Promise((resolve) => socket.send('', port, address, resolve))
  socket.close()
}
