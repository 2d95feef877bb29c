/*
 * Tests the relay's URL and its socket against a real WebSocket server on the loopback address.
 * serve() starts a server that closes with the test and returns its URL; the callback decides what
 * the server does with a connection, or the handshake is refused.
 */
import { once } from 'node:events'
import type { AddressInfo } from 'node:net'
import { expect, onTestFinished, test, vi } from 'vitest'
import { type WebSocket, WebSocketServer } from 'ws'
import { openRelaySocket, relayUrl } from './relay.ts'

async function serve(onSocket: (socket: WebSocket) => void, isRefusing = false): Promise<string> {
  const server = new WebSocketServer({ host: '127.0.0.1', port: 0, verifyClient: () => !isRefusing })
  onTestFinished(() => server.close())
  server.on('connection', onSocket)
  // The port is chosen by the system and known only once the server listens.
  await once(server, 'listening')
  return `ws://127.0.0.1:${(server.address() as AddressInfo).port}`
}

test('the URL contains the share and, for a host, its terms', () => {
  const terms = { expiresAt: 1700, readOnly: true }
  // The path of the server's URL is dropped, and the slash in the id is escaped so that it stays
  // one segment.
  expect(relayUrl('https://a.example:8443/sync/', 'x/y', { ticket: 't' }, terms)).toBe(
    'wss://a.example:8443/api/v1/relay/x%2Fy?ticket=t&role=host&expires=1700&readOnly=1',
  )
  expect(relayUrl('http://localhost:1', 'x', { token: 't' })).toBe('ws://localhost:1/api/v1/relay/x?token=t&role=guest')
})

test('early messages and an early close are kept for the listener', async () => {
  const url = await serve((socket) => {
    socket.send('one')
    socket.send('two')
    socket.close(4010)
  })
  const socket = await openRelaySocket(url)
  // A failing send shows that the close has arrived before anybody listens.
  await vi.waitFor(() => expect(() => socket.send('late')).toThrow('The share relay is closed'), 20_000)
  const heard: unknown[] = []
  // The previous connection may still be closing.
  await new Promise<void>((resolve) =>
    socket.listen({
      onMessage: (text) => heard.push(text),
      onClose(code) {
        heard.push(code)
        resolve()
      },
    }),
  )
  expect(heard).toEqual(['one', 'two', 4010])
})

test('a refused connection is reported', async () => {
  const refusal = { code: 'SHARE_CONNECT_FAILED', message: 'Could not reach the share relay' }
  // The error event comes before the close event, so its message is the one reported.
  await expect(openRelaySocket(await serve(() => {}, true))).rejects.toMatchObject(refusal)
})
