/*
 * Reads a SOCKS handshake from a caller's stream, opens the requested destination and answers with
 * a code for the outcome. The first byte picks the dialect: `serveOld` for version 4, `serve` for
 * version 5. Both read the fields strictly in the order in which they arrive, because each `take`
 * continues where the last one stopped. Errors are thrown on after the reply, so closing the
 * stream is left to whoever called `serveSocks`.
 */
import type { Duplex } from 'node:stream'
import { toRpcError } from '#rpc/errors'
import type { Endpoint } from '#rpc/types'
import { take } from '../sockets/take.ts'

const [OLD_VERSION, VERSION] = [4, 5]
const [GRANTED, REJECTED] = [90, 91]
/** Of a user name or host name. */
const LONGEST_NAME = 255
const [NO_LOGIN, NO_METHOD] = [0, 255]
const CONNECT = 1
const [IPV4, NAME, IPV6] = [1, 3, 4]
const [SUCCEEDED, FAILED, NO_SUCH_COMMAND, NO_SUCH_ADDRESS_TYPE] = [0, 1, 7, 8]
const REPLIES: Record<string, number> = {
  FORWARDING_REFUSED: 2,
  TUNNEL_FAILED: 4,
}

type Open<Way> = (endpoint: Endpoint) => Promise<Way>

/** The server side of SOCKS 4, 4a and 5: opens the destination that the client requests, and reports the result to it. */
export async function serveSocks<Way>(caller: Duplex, open: Open<Way>): Promise<Way> {
  // The second byte is the command in version 4, but the number of offered login methods in
  // version 5.
  const [version, next] = await take(caller, 2)
  if (version === OLD_VERSION) return serveOld(caller, next!, open)
  if (version !== VERSION) throw new Error('The caller does not speak SOCKS')
  return serve(caller, next!, open)
}

async function serveOld<Way>(caller: Duplex, command: number, open: Open<Way>): Promise<Way> {
  const reply = (code: number): void => void caller.write(Buffer.of(0, code, 0, 0, 0, 0, 0, 0))
  try {
    const port = (await take(caller, 2)).readUInt16BE()
    const address = await take(caller, 4)
    // The user name is not used, but has to be read to get to a host name behind it.
    await readText(caller)
    // In version 4a, a name follows an address that cannot exist.
    const isNamed = address.readUInt32BE() > 0 && address.readUInt32BE() < 256
    const host = isNamed ? await readText(caller) : address.join('.')
    if (command !== CONNECT) throw new Error('The request is not supported')
    const way = await open({ host, port })
    reply(GRANTED)
    return way
  } catch (error) {
    reply(REJECTED)
    throw error
  }
}

/** Up to a zero. */
async function readText(caller: Duplex): Promise<string> {
  const bytes: number[] = []
  for (;;) {
    const [byte] = await take(caller, 1)
    if (byte === 0) return Buffer.from(bytes).toString()
    // `push` returns the new length, so 255 bytes pass and the 256th throws.
    if (bytes.push(byte!) > LONGEST_NAME) throw new Error('The name is too long')
  }
}

async function serve<Way>(caller: Duplex, count: number, open: Open<Way>): Promise<Way> {
  const isWelcome = (await take(caller, count)).includes(NO_LOGIN)
  caller.write(Buffer.of(VERSION, isWelcome ? NO_LOGIN : NO_METHOD))
  if (!isWelcome) throw new Error('The caller wants to log in')

  // The bound address is known only to the host, so zeros are sent.
  const reply = (code: number): void => void caller.write(Buffer.of(VERSION, code, 0, IPV4, 0, 0, 0, 0, 0, 0))
  const [, command, , addressType] = await take(caller, 4)
  const host = await readHost(caller, addressType!)
  // The length of an unknown address type is unknown too, so the port behind it cannot be found
  // and the reply comes first.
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
    // TUNNEL_FAILED is answered with 4, and a kind without an entry with 1.
    reply(REPLIES[toRpcError(error).kind] ?? FAILED)
    throw error
  }
}

async function readHost(caller: Duplex, addressType: number): Promise<string | undefined> {
  if (addressType === IPV4) return (await take(caller, 4)).join('.')
  // Puts a colon after each four hex digits but the last: the address ::1 becomes
  // 0000:0000:0000:0000:0000:0000:0000:0001.
  if (addressType === IPV6) return (await take(caller, 16)).toString('hex').replace(/.{4}(?!$)/g, '$&:')
  if (addressType === NAME) return (await take(caller, (await take(caller, 1))[0]!)).toString()
  return undefined
}
