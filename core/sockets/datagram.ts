import { createSocket } from 'node:dgram'
import { lookup } from 'node:dns/promises'
import { once } from 'node:events'
import type { Endpoint } from '#rpc/types'
import { networkError } from '../connect-errors.ts'

/** Sends one UDP packet. The address may be a broadcast address. */
export async function sendDatagram({ host, port }: Endpoint, bytes: Uint8Array): Promise<void> {
  try {
    const { address, family } = await lookup(host)
    await using socket = createSocket(family === 6 ? 'udp6' : 'udp4')
    await once(socket.bind(), 'listening')
    if (family === 4) socket.setBroadcast(true)
    await new Promise<void>((resolve, reject) =>
      socket.send(bytes, port, address, (error) => (error ? reject(error) : resolve())),
    )
  } catch (error) {
    throw networkError(error, `${host}:${port}`)
  }
}
