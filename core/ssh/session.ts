import { once } from 'node:events'
import pLimit, { type LimitFunction } from 'p-limit'
import { RpcError } from '#rpc/errors'
import { orAbort } from '../abort.ts'
import {
  abandon,
  type Channel,
  type Client,
  isClosed,
  openSession,
  type Program,
  serverVersionOf,
  start,
} from './ssh2.ts'

// When a program ends, Dropbear closes every channel that is open but has no program yet. A start request already in
// transit still runs its program, and the first output ends the connection. So starting cannot simply be retried: on
// Dropbear, programs start one at a time, and the next one waits until the program before it has ended or has turned
// out to run long.

/** Enough for a short command on a distant router, and the longest that a long command delays those behind it. */
const SHORT_RUN_MS = 1500

/**
 * An abandoned program is killed and ends at once, except under a forced command, where only its next output ends it.
 */
const GIVEN_UP_MS = 5000

const queues = new WeakMap<Client, LimitFunction>()

/**
 * Starts a program on a channel of its own. `expectedMs` is how long the next start may wait for its end; 0 if it runs
 * on.
 */
export function startSession(
  client: Client,
  program: Program,
  signal: AbortSignal,
  expectedMs = SHORT_RUN_MS,
): Promise<Channel> {
  if (!/dropbear/i.test(serverVersionOf(client))) return openAndStart(client, program, signal)
  const inTurn = queues.get(client) ?? pLimit(1)
  queues.set(client, inTurn)
  const starting = inTurn(() => {
    signal.throwIfAborted()
    return openAndStart(client, program, signal)
  })
  // Queued in the same turn, so that no other start comes between the two.
  void inTurn(async () => {
    // The caller reports a failure.
    const channel = await starting.catch(() => undefined)
    if (!channel) return
    const onGivenUp = () => void inTurn(() => endOf(channel, GIVEN_UP_MS))
    channel.once('abandon', onGivenUp)
    // The next start may run in the same turn as the abort, before the abort listeners have closed the channel.
    signal.addEventListener('abort', onGivenUp, { once: true })
    channel.once('close', () => signal.removeEventListener('abort', onGivenUp))
    await endOf(channel, expectedMs)
  })
  return orAbort<Channel>(starting, signal, abandon)
}

async function openAndStart(client: Client, program: Program, signal: AbortSignal): Promise<Channel> {
  const open = (): Promise<Channel> => orAbort(openSession(client), signal, abandon)
  // OpenSSH counts a session that has just ended until it has dealt with all that it has read, this request included.
  let channel = await open().catch(open)
  // No program was requested on the closed channel, so nothing runs twice.
  if (isClosed(channel)) channel = await open()
  if (isClosed(channel)) throw new RpcError('CHANNEL_OPEN_FAILED', 'The server closed the channel')
  try {
    await orAbort(start(client, channel, program), signal)
    return channel
  } catch (error) {
    abandon(channel)
    throw error
  }
}

/** Settles when the program has ended and nothing writes to its output any more, or at the limit. */
export async function endOf(channel: Channel, limitMs: number): Promise<void> {
  if (isClosed(channel) || limitMs === 0) return
  // After the limit, the next program starts anyway.
  await once(channel, 'close', { signal: AbortSignal.timeout(limitMs) }).catch(() => {})
}
