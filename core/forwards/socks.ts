import type { Duplex } from 'node:stream'
import { toRpcError } from '#rpc/errors'
import type { Endpoint } from '#rpc/types'
import { take } from '../sockets/take.ts'

const VERSION = 5
const [NO_LOGIN, NO_METHOD] = [0, 255]
const CONNECT = 1
const [IPV4, NAME, IPV6] = [1, 3, 4]
const [SUCCEEDED, FAILED, NO_SUCH_COMMAND, NO_SUCH_ADDRESS_TYPE] = [0, 1, 7, 8]
const REPLIES: Record<string, number> = {
  FORWARDING_REFUSED: 2,
  TUNNEL_FAILED: 4,
}

/** The server side of SOCKS5: opens the destination that the client requests, and reports the result to it. */
export async function serveSocks<Way>(caller: Duplex, open: (endpoint: Endpoint) => Promise<Way>): Promise<Way> {
  const [version, count] = await take(caller, 2)
  if (version !== VERSION) throw new Error('The caller does not speak SOCKS5')
  const isWelcome = (await take(caller, count!)).includes(NO_LOGIN)
  caller.write(Buffer.of(VERSION, isWelcome ? NO_LOGIN : NO_METHOD))
  if (!isWelcome) throw new Error('The caller wants to log in')

  // The bound address is known only to the host, so zeros are sent.
  const reply = (code: number): void => void caller.write(Buffer.of(VERSION, code, 0, IPV4, 0, 0, 0, 0, 0, 0))
  const [, command, , addressType] = await take(caller, 4)
  const host = await readHost(caller, addressType!)
  if (host === undefined || command !== CONNECT) {
    reply(host === undefined ? NO_SUCH_ADDRESS_TYPE : NO_SUCH_COMMAND)
    throw new Error('The request is not supported')
  }
  const port = (await take(caller, 2)).readUInt16BE()
  try {
    // OpenSSH would close the whole connection.
    if (host.includes('\0')) throw new Error('The name holds a zero')
    const way = await open({ host, port })
    reply(SUCCEEDED)
    return way
  } catch (error) {
    reply(REPLIES[toRpcError(error).kind] ?? FAILED)
    throw error
  }
}

async function readHost(caller: Duplex, addressType: number): Promise<string | undefined> {
  if (addressType === IPV4) return (await take(caller, 4)).join('.')
  if (addressType === IPV6) return (await take(caller, 16)).toString('hex').replace(/.{4}(?!$)/g, '$&:')
  if (addressType === NAME) return (await take(caller, (await take(caller, 1))[0]!)).toString()
  return undefined
}
