import { isIP, type Socket } from 'node:net'
import type { Duplex } from 'node:stream'
import { addressBytes } from '#core-model/hosts/host-address'
import { hasUnsafeChars } from '#core-model/text/unsafe-text'
import { RpcError } from '#rpc/errors'
import type { ProxySpec } from '#core-model/hosts/proxy'
import type { Endpoint } from '#rpc/types'
import { proxyError, proxyUnreachable, socksError } from '../connect-errors.ts'
import { dial } from './dial.ts'
import { take } from './take.ts'

const LONGEST_HEADER = 64 * 1024

/** Opens a connection through the proxy, which resolves the host name. */
export async function dialThrough(proxy: ProxySpec, endpoint: Endpoint, signal: AbortSignal): Promise<Socket> {
  // A line break or a zero byte would end the name early in the proxy's protocol.
  if (hasUnsafeChars(endpoint.host) || Buffer.byteLength(endpoint.host) > 255) {
    throw new RpcError('INVALID_PARAMS', 'This host name cannot be given to a proxy', { field: 'host' })
  }
  const socket = await dial(proxy, signal).catch((error: unknown) => {
    signal.throwIfAborted()
    throw proxyUnreachable(error)
  })
  const abort = (): void => void socket.destroy()
  signal.addEventListener('abort', abort, { once: true })
  try {
    await GREETINGS[proxy.type](socket, proxy, endpoint)
    return socket
  } catch (error) {
    socket.destroy()
    signal.throwIfAborted()
    if (error instanceof RpcError) throw error
    throw proxyError(`The proxy broke off: ${(error as Error).message}`)
  } finally {
    signal.removeEventListener('abort', abort)
  }
}

/** Performs a proxy's handshake. Must not read past the proxy's reply: what follows comes from the server. */
type Greeting = (proxy: Duplex, spec: ProxySpec, endpoint: Endpoint) => Promise<void>

export const GREETINGS: Record<ProxySpec['type'], Greeting> = {
  socks5: greetSocks5,
  socks4: greetSocks4,
  http: greetHttp,
}

async function greetSocks5(proxy: Duplex, spec: ProxySpec, { host, port }: Endpoint): Promise<void> {
  const { username = '', password = '' } = spec
  const withPassword = username !== '' || password !== ''
  send(proxy, withPassword ? [5, 2, 0, 2] : [5, 1, 0])
  const [version, method] = await take(proxy, 2)
  if (version !== 5) throw proxyError('The proxy does not speak SOCKS5')
  if (method === 2) {
    send(proxy, [1, ...withLengthByte(username), ...withLengthByte(password)])
    const [, refused] = await take(proxy, 2)
    if (refused !== 0) throw new RpcError('PROXY_AUTH_FAILED', 'The proxy refused the user name or password')
  } else if (method !== 0) throw new RpcError('PROXY_AUTH_FAILED', 'The proxy wants a login')

  send(proxy, [5, 1, 0, ...addressOf(host), port >> 8, port & 255])
  const [, reply = 0, , addressType] = await take(proxy, 4)
  if (reply !== 0) throw socksError(reply)
  const addressLength = addressType === 1 ? 4 : addressType === 4 ? 16 : (await take(proxy, 1))[0]!
  await take(proxy, addressLength + 2)
}

function addressOf(host: string): number[] {
  // The binary form of an address cannot hold a zone.
  if (isIP(host) === 0 || host.includes('%')) return [3, ...withLengthByte(host)]
  return [isIP(host) === 4 ? 1 : 4, ...addressBytes(host)]
}

function withLengthByte(text: string): number[] {
  const bytes = Buffer.from(text)
  if (bytes.length > 255) throw new RpcError('INVALID_PARAMS', 'The text is too long for a SOCKS proxy')
  return [bytes.length, ...bytes]
}

async function greetSocks4(proxy: Duplex, { username = '' }: ProxySpec, { host, port }: Endpoint): Promise<void> {
  if (username.includes('\0')) throw new RpcError('INVALID_PARAMS', 'The user id holds a zero', { field: 'username' })
  const isAddress = isIP(host) === 4
  // SOCKS4a: an invalid address announces a host name after the user id.
  const address = isAddress ? addressBytes(host) : [0, 0, 0, 1]
  const name = isAddress ? [] : [...Buffer.from(host), 0]
  send(proxy, [4, 1, port >> 8, port & 255, ...address, ...Buffer.from(username), 0, ...name])
  const [, reply] = await take(proxy, 8)
  if (reply === 92 || reply === 93) throw new RpcError('PROXY_AUTH_FAILED', 'The proxy refused the user id')
  if (reply !== 90) throw proxyError('The proxy could not connect')
}

async function greetHttp(proxy: Duplex, spec: ProxySpec, { host, port }: Endpoint): Promise<void> {
  const { username, password = '' } = spec
  const target = isIP(host) === 6 ? `[${host}]:${port}` : `${host}:${port}`
  const login =
    username && `Proxy-Authorization: Basic ${Buffer.from(`${username}:${password}`).toString('base64')}\r\n`
  proxy.write(`CONNECT ${target} HTTP/1.1\r\nHost: ${target}\r\n${login ?? ''}\r\n`)
  const [statusLine = ''] = (await takeHeader(proxy)).split('\r\n')
  const [, answer, status] = /^HTTP\/1\.\d ((\d{3}).*)/.exec(statusLine) ?? []
  // Some proxies send 401, which is meant for web servers.
  if (status === '407' || status === '401')
    throw new RpcError('PROXY_AUTH_FAILED', 'The proxy refused the user name or password')
  if (!status?.startsWith('2')) throw proxyError('The proxy did not connect', answer ?? statusLine)
}

async function takeHeader(proxy: Duplex): Promise<string> {
  let text = ''
  while (!text.endsWith('\r\n\r\n')) {
    text += (await take(proxy, 1)).toString('latin1')
    if (text.length > LONGEST_HEADER) throw new Error('its answer does not end')
  }
  return text
}

function send(proxy: Duplex, bytes: readonly number[]): void {
  proxy.write(Uint8Array.from(bytes))
}
