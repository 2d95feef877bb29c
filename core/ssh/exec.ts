import { decodeBase64, encodeBase64 } from '#rpc/base64'
import type { Params, Result } from '#rpc/methods'
import type { Area } from '../area.ts'
import type { Connections } from './connections.ts'
import { type Channel, type Client, openSession, request } from './ssh2.ts'

/** An answer must stay below the longest line, also after base64. */
const LARGEST_OUTPUT = 4 * 1024 * 1024

export function commands(connections: Connections): Area {
  return {
    methods: {
      'exec.run': ({ connId, ...command }, { signal }) => runCommand(connections.get(connId).client, command, signal),
    },
  }
}

/** Runs a command on a channel of its own. Past its time it is ended, and has no exit code. */
export async function runCommand(
  client: Client,
  { command, stdin = '', timeoutMs, maxOutputBytes = LARGEST_OUTPUT }: Omit<Params<'exec.run'>, 'connId'>,
  signal: AbortSignal,
): Promise<Result<'exec.run'>> {
  const channel = await openSession(client)
  const stop = (): void => kill(client, channel)
  signal.addEventListener('abort', stop, { once: true })
  const timer = timeoutMs === undefined ? undefined : setTimeout(stop, timeoutMs)
  try {
    const ended = new Promise((resolve) => channel.once('close', resolve))
    let room = Math.min(maxOutputBytes, LARGEST_OUTPUT)
    let truncated = false
    const collect = (source: NodeJS.ReadableStream): Buffer[] => {
      const chunks: Buffer[] = []
      source.on('data', (chunk: Buffer) => {
        truncated ||= chunk.length > room
        chunks.push(chunk.subarray(0, room))
        room -= Math.min(room, chunk.length)
      })
      return chunks
    }
    const [stdout, stderr] = [collect(channel), collect(channel.stderr)]
    let exitCode: number | null = null
    let exitSignal: string | undefined
    channel.on('exit', (code: number | null, name?: string) => {
      exitCode = code
      exitSignal = name
    })
    await request(channel, () => client._protocol.exec(channel.outgoing.id, command, true))
    channel.end(decodeBase64(stdin))
    await ended
    return {
      stdout: encodeBase64(Buffer.concat(stdout)),
      stderr: encodeBase64(Buffer.concat(stderr)),
      exitCode,
      ...(exitSignal !== undefined && { signal: exitSignal }),
      truncated,
    }
  } finally {
    channel.close()
    clearTimeout(timer)
    signal.removeEventListener('abort', stop)
  }
}

/** The channel's own `signal` does nothing once its input has ended. */
function kill(client: Client, channel: Channel): void {
  client._protocol.signal(channel.outgoing.id, 'KILL')
  channel.close()
}
