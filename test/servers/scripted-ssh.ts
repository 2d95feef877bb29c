import { once } from 'node:events'
import { createRequire } from 'node:module'
import { type AddressInfo, createServer, type Socket } from 'node:net'
import type { Connection, Server, ServerConfig } from 'ssh2'
import { onTestFinished } from 'vitest'
import type { Login } from './sshd.ts'

const library = createRequire(import.meta.url)('ssh2') as { Server: new (config: ServerConfig) => Server }

/**
 * A server that accepts every login and then behaves in ways that OpenSSH never does. Uses the host keys of `like`.
 * Stopped after the test.
 */
export async function startScriptedServer(
  like: Login,
  onClient: (client: Connection, socket: Socket) => void,
  config?: Partial<ServerConfig>,
): Promise<Login> {
  const listener = createServer({ noDelay: true }, (socket) => {
    const server = new library.Server({ hostKeys: [like.privateKey], ...config }).on('connection', (client) => {
      client.on('error', () => {})
      onClient(client, socket)
      if (client.listenerCount('authentication') === 0) client.on('authentication', (attempt) => attempt.accept())
    })
    server.injectSocket(socket)
  })
  onTestFinished(() => void listener.close())
  await once(listener.listen(0, '127.0.0.1'), 'listening')
  return { ...like, port: (listener.address() as AddressInfo).port }
}
