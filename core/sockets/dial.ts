import { lookup } from 'node:dns/promises'
import { connect, isIP, type Socket } from 'node:net'
import type { Endpoint } from '#rpc/types'
import { orAbort } from '../abort.ts'
import { networkError } from '../connect-errors.ts'

/**
 * How long to wait for one of several addresses before the next is tried. Node.js then cancels the attempt, so its
 * default of 250 ms would cut off distant hosts.
 */
const ADDRESS_MS = 2500

/** Opens a TCP connection. `onDial` is called once the name is resolved. */
export async function dial({ host, port }: Endpoint, signal: AbortSignal, onDial?: () => void): Promise<Socket> {
  try {
    const addresses = isIP(host)
      ? [{ address: host, family: isIP(host) }]
      : await orAbort(lookup(host, { all: true }), signal)
    signal.throwIfAborted()
    onDial?.()
    return await open(addresses, port, signal)
  } catch (error) {
    signal.throwIfAborted()
    throw networkError(error, `${host}:${port}`)
  }
}

function open(addresses: { address: string; family: number }[], port: number, signal: AbortSignal): Promise<Socket> {
  return new Promise((resolve, reject) => {
    const socket = connect({
      host: 'resolved',
      port,
      autoSelectFamilyAttemptTimeout: ADDRESS_MS,
      lookup: (_host, _options, done) => done(null, addresses),
    })
    const abort = (): void => void socket.destroy(signal.reason)
    signal.addEventListener('abort', abort, { once: true })
    socket.once('close', () => signal.removeEventListener('abort', abort))
    socket.once('error', reject)
    socket.once('connect', () => {
      signal.removeEventListener('abort', abort)
      // With Nagle's algorithm a key press waits 40 ms during a transfer.
      socket.setNoDelay(true)
      resolve(socket)
    })
  })
}
