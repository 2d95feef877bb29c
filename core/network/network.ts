/*
 * Answers whether an endpoint can be dialled, and sends Wake-on-LAN packets. A failed dial is a
 * result here, not an error: its kind picks the outcome. The socket is destroyed as soon as it
 * opens, since only the connection counts.
 */
import { MAC_RE, WAKE_DEFAULT_ADDRESS, WAKE_DEFAULT_PORT } from '#core-model/hosts/wake'
import { RpcError, toRpcError } from '#rpc/errors'
import type { Params, Result } from '#rpc/methods'
import type { Area } from '../area.ts'
import { sendDatagram } from '../sockets/datagram.ts'
import { dial } from '../sockets/dial.ts'
import { TimeLimit } from '../time-limit.ts'

const PROBE_MS = 3000

type Probe = Result<'net.probe'>

const OUTCOMES: Record<string, Probe['outcome']> = {
  CONNECTION_REFUSED: 'refused',
  CONNECT_TIMEOUT: 'timeout',
  DNS_FAILED: 'dns',
}

export function network(): Area {
  return { methods: { 'net.probe': (request, { signal }) => probe(request, signal), 'wol.send': wake } }
}

async function probe({ timeoutMs = PROBE_MS, ...endpoint }: Params<'net.probe'>, signal: AbortSignal): Promise<Probe> {
  const limit = new TimeLimit(timeoutMs, 'CONNECT_TIMEOUT')
  // Set in dial's callback, so whatever dial does before it stays out of `ms`.
  let dialledAt = 0
  try {
    const socket = await dial(endpoint, AbortSignal.any([signal, limit.signal]), () => (dialledAt = performance.now()))
    socket.destroy()
    return { outcome: 'open', ms: Math.round(performance.now() - dialledAt) }
  } catch (error) {
    return { outcome: OUTCOMES[toRpcError(error).kind] ?? 'unreachable' }
  } finally {
    limit.end()
  }
}

function wake({ mac, address = WAKE_DEFAULT_ADDRESS, port = WAKE_DEFAULT_PORT }: Params<'wol.send'>): Promise<void> {
  if (!MAC_RE.test(mac.trim())) throw new RpcError('INVALID_PARAMS', 'This is no MAC address', { field: 'mac' })
  // For aa:bb:cc:dd:ee:ff, the 12 digits sixteen times after six ff bytes make 6 + 16 × 6 = 102
  // bytes.
  const digits = mac.replace(/[^0-9a-f]/gi, '')
  return sendDatagram({ host: address, port }, Buffer.from('ff'.repeat(6) + digits.repeat(16), 'hex'))
}
