import { decodeBase64, encodeBase64 } from '#rpc/base64'
import type { Params, Result } from '#rpc/methods'
import { orAbort } from '../abort.ts'
import type { Area } from '../area.ts'
import type { Connections } from './connections.ts'
import { endOf, startSession } from './session.ts'
import { abandon, type Channel, type Client, exitOf, isClosed, sendSignal } from './ssh2.ts'

/** A result must fit into one message, also as base64. */
const LARGEST_OUTPUT = 4 * 1024 * 1024
/** How long startup files may take before they get an empty line, in case they wait for an answer. */
const ANSWER_MS = 2000
/** How long a command may tidy up after the first signal, and then how long the second one may take to arrive. */
const STOPS = [
  ['TERM', 5000],
  ['KILL', 2000],
] as const

export type Command = Omit<Params<'exec.run'>, 'connId' | 'stdin' | 'execId'> & {
  stdin?: Buffer
  expectedMs?: number
  /** Settles when the program takes its input. What it prints before that is not part of the output. */
  untilReady?: ((channel: Channel) => Promise<void>) | undefined
}
type Output = Omit<Result<'exec.run'>, 'stdout' | 'stderr'> & { stdout: Buffer; stderr: Buffer }

export function commands(connections: Connections): Area {
  /** By the id that the caller has chosen. */
  const running = new Map<string, { client: Client; channel: Promise<Channel | undefined> }>()
  return {
    methods: {
      async 'exec.run'({ connId, stdin = '', execId = '', ...command }, { signal }) {
        const { client } = connections.get(connId)
        const { promise: channel, resolve: onStart } = Promise.withResolvers<Channel | undefined>()
        if (execId) running.set(execId, { client, channel })
        try {
          const input = { ...command, stdin: decodeBase64(stdin) }
          const { stdout, stderr, ...end } = await runCommand(client, input, signal, onStart)
          return { stdout: encodeBase64(stdout), stderr: encodeBase64(stderr), ...end }
        } finally {
          running.delete(execId)
          // If it never started, nobody has to wait for its channel.
          onStart(undefined)
        }
      },
      async 'exec.stop'({ execId }) {
        const { client, channel: starting } = running.get(execId) ?? {}
        const channel = await starting
        return { stopped: !client || !channel || (await stopProgram(client, channel)) }
      },
    },
  }
}

/** Runs a command on its own channel. After its timeout it is killed and has no exit code. */
export async function runCommand(
  client: Client,
  {
    command,
    stdin,
    readyMark = '',
    timeoutMs,
    expectedMs,
    maxOutputBytes = LARGEST_OUTPUT,
    keepEnd = false,
    untilReady,
  }: Command,
  signal?: AbortSignal,
  onStart?: (channel: Channel) => void,
): Promise<Output> {
  const late = new AbortController()
  const timer = timeoutMs === undefined ? undefined : setTimeout(() => late.abort(), timeoutMs)
  const stop = signal ? AbortSignal.any([signal, late.signal]) : late.signal
  const output = new KeptOutput(Math.min(maxOutputBytes, LARGEST_OUTPUT), keepEnd)
  const mark = new ReadyMark(readyMark)
  let channel: Channel | undefined
  try {
    const opened = (channel = await startSession(client, { kind: 'command', command }, stop, expectedMs))
    const ended = new Promise((resolve) => opened.once('close', resolve))
    if (untilReady) await orAbort(untilReady(opened), stop)
    opened.on('data', (bytes: Buffer) => output.add('stdout', mark.take(bytes)))
    opened.stderr.on('data', (bytes: Buffer) => output.add('stderr', bytes))
    onStart?.(opened)
    if (!mark.isFound) {
      const answering = setInterval(() => opened.write('\n'), ANSWER_MS)
      await orAbort(Promise.race([mark.found, ended]), stop).finally(() => clearInterval(answering))
    }
    opened.end(stdin)
    // Does not wait for a host that is gone, or for a program that ignores its signal.
    await orAbort(ended, stop)
  } catch (error) {
    if (channel) {
      sendSignal(client, channel, 'KILL')
      abandon(channel)
    }
    if (!late.signal.aborted) throw error
  } finally {
    clearTimeout(timer)
  }
  output.add('stdout', mark.held)
  const { code = null, signal: exitSignal } = channel ? exitOf(channel) : {}
  return {
    stdout: output.of('stdout'),
    stderr: output.of('stderr'),
    exitCode: code,
    signal: exitSignal,
    truncated: output.isTruncated,
    isReady: mark.isFound,
  }
}

/**
 * Returns whether the command has ended. The server reports that only once nothing can write to its output any more, so
 * a part that runs as another user, which no signal reaches, counts as running.
 */
async function stopProgram(client: Client, channel: Channel): Promise<boolean> {
  for (const [name, waitMs] of STOPS) {
    sendSignal(client, channel, name)
    await endOf(channel, waitMs)
    if (isClosed(channel)) return true
  }
  return false
}

/** Finds a mark in output that arrives in pieces. */
class ReadyMark {
  isFound: boolean
  /** The end of the output so far, which may be the beginning of the mark. */
  held = Buffer.alloc(0)
  readonly found: Promise<void>
  readonly #mark: string
  readonly #onFound: () => void

  constructor(mark: string) {
    const { promise, resolve } = Promise.withResolvers<void>()
    this.found = promise
    this.#onFound = resolve
    this.#mark = mark
    this.isFound = mark === ''
  }

  /** Returns the output without the mark. */
  take(bytes: Buffer): Buffer {
    if (this.isFound) return bytes
    const output = Buffer.concat([this.held, bytes])
    const at = output.indexOf(this.#mark)
    this.isFound = at >= 0
    this.held = this.isFound ? Buffer.alloc(0) : output.subarray(-this.#mark.length)
    if (!this.isFound) return output.subarray(0, -this.#mark.length)
    this.#onFound()
    return Buffer.concat([output.subarray(0, at), output.subarray(at + this.#mark.length)])
  }
}

/** The beginning or the end of what a command prints to its two streams together. */
class KeptOutput {
  isTruncated = false
  readonly #limit: number
  readonly #keepsEnd: boolean
  readonly #chunks: { from: 'stdout' | 'stderr'; bytes: Buffer }[] = []
  #size = 0

  constructor(limit: number, keepsEnd: boolean) {
    this.#limit = limit
    this.#keepsEnd = keepsEnd
  }

  add(from: 'stdout' | 'stderr', bytes: Buffer): void {
    const room = this.#limit - this.#size
    if (bytes.length > room) this.isTruncated = true
    if (!this.#keepsEnd) bytes = bytes.subarray(0, room)
    if (bytes.length === 0) return
    this.#chunks.push({ from, bytes })
    this.#size += bytes.length
    while (this.#size > this.#limit) this.#dropFirst(this.#size - this.#limit)
  }

  of(stream: 'stdout' | 'stderr'): Buffer {
    return Buffer.concat(this.#chunks.flatMap(({ from, bytes }) => (from === stream ? [bytes] : [])))
  }

  #dropFirst(count: number): void {
    const first = this.#chunks[0]!
    const dropped = Math.min(count, first.bytes.length)
    this.#size -= dropped
    if (dropped === first.bytes.length) this.#chunks.shift()
    else first.bytes = first.bytes.subarray(dropped)
  }
}
