import type { ExitInfo } from '#rpc/types'
import type { Area } from '../area.ts'
import { plainText } from '../connect-errors.ts'
import type { Connection, Connections } from '../ssh/connections.ts'
import { startSession } from '../ssh/session.ts'
import { abandon, type Channel, exitOf, isClosedByServer, takeWindow } from '../ssh/ssh2.ts'
import type { Streams } from './streams.ts'

/**
 * Tells the host that the terminal sends UTF-8. Otherwise deleting a character in a line would remove only one of its
 * bytes.
 */
const UTF8_MODES = Buffer.of(42, 0, 0, 0, 1, 0)

/**
 * Sent as ssh does. On a host that sets no language, bash takes the bytes of "ü" for two commands, and the second one
 * brings up the oldest line of its history.
 */
const { LANG = '' } = process.env
const LANGUAGE: Record<string, string> = /utf-?8/i.test(LANG) ? { LANG } : {}

export function shells(connections: Connections, streams: Streams): Area {
  return {
    methods: {
      'shell.open': async ({ connId, termType, cols, rows, env = {}, charsetHint = 'UTF-8' }, { signal }) => {
        const connection = connections.get(connId)
        const isUtf8 = /^utf-?8$/i.test(charsetHint)
        const modes = isUtf8 ? UTF8_MODES : null
        const shell = { kind: 'shell', termType, cols, rows, modes, env: { ...(isUtf8 && LANGUAGE), ...env } } as const
        const channel = await startSession(connection.client, shell, signal, 0)
        return { sid: streamOf(connection, channel, streams) }
      },
    },
  }
}

function streamOf(connection: Connection, channel: Channel, streams: Streams): string {
  let isClosing = false
  const stream = streams.open({
    write(bytes) {
      connection.typedAt = performance.now()
      channel.write(bytes)
    },
    resize: (cols, rows) => channel.setWindow(rows, cols, 0, 0),
    allow: takeWindow(connection.client, channel),
    close() {
      isClosing = true
      abandon(channel)
    },
  })
  // The login may have been too quick for anybody to read it.
  const banner = plainText(connection.banner ?? '').trimEnd()
  connection.banner = undefined
  if (banner) stream.output(Buffer.from(`${banner}\n`.replaceAll('\n', '\r\n')))
  channel.on('data', (bytes: Buffer) => stream.output(bytes))
  channel.on('close', () => stream.end(exitInfo(channel, connection, isClosing)))
  return stream.sid
}

function exitInfo(channel: Channel, { lost }: Connection, isClosing: boolean): ExitInfo {
  const { code, signal } = exitOf(channel)
  if (code !== undefined) return { reason: 'exited', ...(code === null ? { signal } : { exitCode: code }) }
  // Many devices send no exit status, and some of them end the connection, too.
  if (isClosedByServer(channel) && !isClosing) return { reason: 'exited' }
  return lost ? { reason: 'connection-lost', error: lost } : { reason: 'closed' }
}
