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

// Whenever a program ends, Dropbear closes every channel that is open but not started. A request that is already on
// its way to such a channel still runs, and its first output ends the connection. So a start cannot just be repeated:
// on Dropbear, starts take turns, and a turn lasts until its program has ended or has turned out to be a long one.

/** Enough for a probe on a far router, and all that a long command costs those behind it. */
const SHORT_RUN_MS = 1500

/** A program that was given up is killed, and ends at once; under a forced command only its next output ends it. */
const GIVEN_UP_MS = 5000

const queues = new WeakMap<Client, LimitFunction>()

/** Starts a program on a channel of its own. `expectedMs` is how long its end is worth waiting for; 0 if it stays. */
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
  // Queued together, so that nothing comes between the two.
  void inTurn(async () => {
    // A failure is the caller's to report.
    const channel = await starting.catch(() => undefined)
    if (!channel) return
    const onGivenUp = () => void inTurn(() => endOf(channel, GIVEN_UP_MS))
    channel.once('abandon', onGivenUp)
    // The next start may come in the same turn as the abort, and before whoever hears that abandons the channel.
    signal.addEventListener('abort', onGivenUp, { once: true })
    channel.once('close', () => signal.removeEventListener('abort', onGivenUp))
    await endOf(channel, expectedMs)
  })
  return orAbort<Channel>(starting, signal, abandon)
}

async function openAndStart(client: Client, program: Program, signal: AbortSignal): Promise<Channel> {
  const open = (): Promise<Channel> => orAbort(openSession(client), signal, abandon)
  let channel = await open()
  // Nothing was asked on it, so nothing runs twice.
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

async function endOf(channel: Channel, limitMs: number): Promise<void> {
  if (isClosed(channel) || limitMs === 0) return
  // Past the limit the next one starts all the same.
  await once(channel, 'close', { signal: AbortSignal.timeout(limitMs) }).catch(() => {})
}
