import { decodeBase64, encodeBase64 } from '#rpc/base64'
import type { Params, Result } from '#rpc/methods'
import { orAbort } from '../abort.ts'
import type { Area } from '../area.ts'
import type { Connections } from './connections.ts'
import { startSession } from './session.ts'
import { type Channel, type Client, exitOf, kill } from './ssh2.ts'

/** A result must fit into one message, also as base64. */
const LARGEST_OUTPUT = 4 * 1024 * 1024

export type Command = Omit<Params<'exec.run'>, 'connId' | 'stdin'> & { stdin?: Buffer; expectedMs?: number }
type Output = Omit<Result<'exec.run'>, 'stdout' | 'stderr'> & { stdout: Buffer; stderr: Buffer }

export function commands(connections: Connections): Area {
  return {
    methods: {
      async 'exec.run'({ connId, stdin = '', ...command }, { signal }) {
        const { client } = connections.get(connId)
        const { stdout, stderr, ...end } = await runCommand(client, { ...command, stdin: decodeBase64(stdin) }, signal)
        return { stdout: encodeBase64(stdout), stderr: encodeBase64(stderr), ...end }
      },
    },
  }
}

/** Runs a command on its own channel. After its timeout it is killed and has no exit code. */
export async function runCommand(
  client: Client,
  { command, stdin, timeoutMs, expectedMs, maxOutputBytes = LARGEST_OUTPUT }: Command,
  signal?: AbortSignal,
): Promise<Output> {
  const late = new AbortController()
  const timer = timeoutMs === undefined ? undefined : setTimeout(() => late.abort(), timeoutMs)
  const stop = signal ? AbortSignal.any([signal, late.signal]) : late.signal
  const [stdout, stderr]: [Buffer[], Buffer[]] = [[], []]
  let room = Math.min(maxOutputBytes, LARGEST_OUTPUT)
  const collect = (chunks: Buffer[]) => (chunk: Buffer) => {
    if (room > 0) chunks.push(chunk.subarray(0, room))
    room -= chunk.length
  }
  let channel: Channel | undefined
  try {
    const opened = (channel = await startSession(client, { kind: 'command', command }, stop, expectedMs))
    const ended = new Promise((resolve) => opened.once('close', resolve))
    opened.on('data', collect(stdout)).stderr.on('data', collect(stderr))
    opened.end(stdin)
    // Does not wait for a host that is gone, or for a program that ignores its signal.
    await orAbort(ended, stop)
  } catch (error) {
    if (channel) kill(client, channel)
    if (!late.signal.aborted) throw error
  } finally {
    clearTimeout(timer)
  }
  const { code = null, signal: exitSignal } = channel ? exitOf(channel) : {}
  return {
    stdout: Buffer.concat(stdout),
    stderr: Buffer.concat(stderr),
    exitCode: code,
    signal: exitSignal,
    truncated: room < 0,
  }
}
