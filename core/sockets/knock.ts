import type { Duplex } from 'node:stream'
import { setTimeout as delay } from 'node:timers/promises'
import { KNOCK_DELAY_DEFAULT_MS } from '#core-model/hosts/knock'
import { RpcError } from '#rpc/errors'
import type { Endpoint, Knock } from '#rpc/types'
import { orAbort } from '../abort.ts'
import { sendDatagram } from './datagram.ts'

/**
 * Opens a connection by the same route as to the host itself. `onDial` is called once the name is resolved on this
 * computer.
 */
export type Reach = (endpoint: Endpoint, signal: AbortSignal, onDial?: () => void) => Promise<Duplex>

interface Way {
  reach: Reach
  isDirect: boolean
}

/** Port knocking: tries each port in turn. No port is expected to answer. */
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
      // The pause after the last knock gives the host time to open its port.
      await orAbort(delay(delayMs), signal)
    } finally {
      knocked.abort()
    }
  }
}

/** Resolves once the packet is sent: resolving the name may take longer than the pause between two knocks. */
function knockByTcp({ reach, isDirect }: Way, endpoint: Endpoint, signal: AbortSignal): Promise<void> {
  return new Promise((sent) => {
    // An error on the route shows when the real connection is opened.
    void reach(endpoint, signal, sent)
      .then(
        (socket) => socket.destroy(),
        () => {},
      )
      .finally(sent)
    if (!isDirect) sent()
  })
}
