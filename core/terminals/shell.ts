import type { ExitInfo } from '#rpc/types'
import { orAbort } from '../abort.ts'
import type { Area } from '../area.ts'
import type { Connection, Connections } from '../ssh/connections.ts'
import { abandon, type Channel, mergeStderr, openSession, request } from '../ssh/ssh2.ts'
import type { Streams } from './streams.ts'

/** The terminal edits UTF-8 text: without it the host's line editor cuts letters in two. */
const UTF8_MODES = Buffer.of(42, 0, 0, 0, 1, 0)

export function shells(connections: Connections, streams: Streams): Area {
  return {
    methods: {
      'shell.open': async ({ connId, termType, cols, rows, env = {}, charsetHint = 'UTF-8' }, { signal }) => {
        const connection = connections.get(connId)
        const { _protocol: protocol } = connection.client
        const channel = await orAbort(openSession(connection.client), signal, abandon)
        const { id } = channel.outgoing
        mergeStderr(channel)
        try {
          const modes = /^utf-?8$/i.test(charsetHint) ? UTF8_MODES : null
          await request(channel, () => protocol.pty(id, rows, cols, 0, 0, termType, modes, true))
          // Servers take few variables; one that is refused is no reason to do without a shell.
          for (const [name, value] of Object.entries(env)) protocol.env(id, name, value, false)
          await request(channel, () => protocol.shell(id, true))
          // Nobody would ever close it.
          signal.throwIfAborted()
        } catch (error) {
          abandon(channel)
          throw error
        }
        channel.subtype = 'shell'
        return { sid: streamOf(connection, channel, streams) }
      },
    },
  }
}

function streamOf(connection: Connection, channel: Channel, streams: Streams): string {
  const stream = streams.open({
    write: (bytes) => channel.write(bytes),
    resize: (cols, rows) => channel.setWindow(rows, cols, 0, 0),
    pause: () => channel.pause(),
    resume: () => channel.resume(),
    close: () => abandon(channel),
  })
  channel.on('data', (bytes: Buffer) => stream.output(bytes))
  channel.on('close', () => stream.end(exitOf(channel, connection)))
  return stream.sid
}

function exitOf({ _exit: { code, signal } }: Channel, { lost }: Connection): ExitInfo {
  if (code !== undefined) return { reason: 'exited', ...(code === null ? { signal } : { exitCode: code }) }
  return lost ? { reason: 'connection-lost', error: lost } : { reason: 'closed' }
}
