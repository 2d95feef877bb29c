import type { Duplex } from 'node:stream'
import { setTimeout as delay } from 'node:timers/promises'
import { KNOCK_DELAY_DEFAULT_MS } from '#core-model/hosts/knock'
import { RpcError } from '#rpc/errors'
import type { Endpoint, Knock } from '#rpc/types'
import { orAbort } from '../abort.ts'
import { sendDatagram } from './datagram.ts'

/** Opens a connection the way the host itself is reached. `onDial` is called once its name is resolved here. */
export type Reach = (endpoint: Endpoint, signal: AbortSignal, onDial?: () => void) => Promise<Duplex>

interface Way {
  reach: Reach
  isDirect: boolean
}

/** Knocks at each port in turn. Nobody answers: that is the point. */
export async function knockAt(
  host: string,
  { ports, delayMs = KNOCK_DELAY_DEFAULT_MS }: Knock,
  way: Way,
  signal: AbortSignal,
): Promise<void> {
  for (const { port, proto } of ports) {
    if (proto === 'udp' && !way.isDirect) {
      throw new RpcError('INVALID_PARAMS', 'UDP knocks reach a host on the direct way alone', { field: 'knock' })
    }
    const knocked = new AbortController()
    try {
      if (proto === 'udp') await sendDatagram({ host, port }, Buffer.of())
      else await knockByTcp(way, { host, port }, AbortSignal.any([signal, knocked.signal]))
      // The pause after the last knock lets the host open its port.
      await orAbort(delay(delayMs), signal)
    } finally {
      knocked.abort()
    }
  }
}

/** Ends when the knock is on its way: a look-up of the name may take longer than the pause between two knocks. */
function knockByTcp({ reach, isDirect }: Way, endpoint: Endpoint, signal: AbortSignal): Promise<void> {
  return new Promise((sent) => {
    // What is wrong with the way shows at the connection itself.
    void reach(endpoint, signal, sent)
      .then(
        (socket) => socket.destroy(),
        () => {},
      )
      .finally(sent)
    if (!isDirect) sent()
  })
}
