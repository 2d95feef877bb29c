import type { EventPayload } from '#contract/ipc/messages'
import type { SessionHooks } from '#sessions/session/hooks'
import type { Session } from '#sessions/session/session'

/** How long a window may acknowledge nothing before its output counts as acknowledged. */
export const ACK_TIMEOUT_MS = 15_000

type ShownSession = Pick<Session, 'id'> & { hooks: Pick<SessionHooks, 'data' | 'nextShell' | 'closed'> }
/** Sends output to the owner, or to every window if there is none; returns how many it reached. */
export type OutputEmitter = (output: EventPayload<'session.data'>, owner: number | undefined) => number

interface InFlight {
  /** The total of delivered bytes after this chunk. */
  threshold: number
  release: () => void
}
interface Stream {
  emitted: number
  acked: number
  inFlight: InFlight[]
  timer: NodeJS.Timeout | undefined
  lastActivity: number
  unsubscribe: () => void
}

/**
 * Sends each session's output to the window that shows it. Once the window has acknowledged a chunk it is released, and
 * the core may send more. That goes on while the application is locked: a program whose output nobody takes stops.
 */
export class StreamBridge {
  readonly #emit: OutputEmitter
  readonly #silenceMs: number
  readonly #owners = new Map<string, number>()
  readonly #streams = new Map<string, Stream>()

  constructor(emit: OutputEmitter, silenceMs = ACK_TIMEOUT_MS) {
    this.#emit = emit
    this.#silenceMs = silenceMs
  }

  attach({ id: sessionId, hooks }: ShownSession): void {
    if (this.#streams.has(sessionId)) return
    const stream: Stream = {
      emitted: 0,
      acked: 0,
      inFlight: [],
      timer: undefined,
      lastActivity: 0,
      unsubscribe: () => {},
    }
    this.#streams.set(sessionId, stream)
    let nextShell: Pick<EventPayload<'session.data'>, 'isNextShell' | 'wasCutOff'> = {}
    const stopNextShell = hooks.nextShell.on((_reset, wasCutOff) => (nextShell = { isNextShell: true, wasCutOff }))
    const stopData = hooks.data.on(
      (data) =>
        new Promise<void>((release) => {
          const output = { sessionId, data, ...nextShell }
          nextShell = {}
          this.#deliver(stream, output, release)
        }),
    )
    // The core no longer waits for acknowledgements.
    const stopClosed = hooks.closed.on(() => this.#settleAll(stream))
    stream.unsubscribe = () => {
      stopNextShell()
      stopData()
      stopClosed()
    }
  }

  setOwner(sessionId: string, pageId: number): void {
    this.#owners.set(sessionId, pageId)
  }

  ownerOf(sessionId: string): number | undefined {
    return this.#owners.get(sessionId)
  }

  sessionsOwnedBy(pageId: number): string[] {
    return [...this.#owners].filter(([, owner]) => owner === pageId).map(([sessionId]) => sessionId)
  }

  ack(sessionId: string, bytes: number, pageId: number): void {
    const stream = this.#streams.get(sessionId)
    const owner = this.#owners.get(sessionId)
    if (!stream || (owner !== undefined && owner !== pageId)) return
    stream.acked = Math.min(stream.emitted, stream.acked + bytes)
    stream.lastActivity = performance.now()
    this.#settle(stream)
  }

  detach(sessionId: string): void {
    this.#owners.delete(sessionId)
    const stream = this.#streams.get(sessionId)
    if (!stream) return
    this.#streams.delete(sessionId)
    stream.unsubscribe()
    this.#settleAll(stream)
  }

  detachAll(): void {
    for (const sessionId of this.#streams.keys()) this.detach(sessionId)
  }

  #deliver(stream: Stream, output: EventPayload<'session.data'>, release: () => void): void {
    if (this.#emit(output, this.#owners.get(output.sessionId)) === 0) return release()
    stream.emitted += output.data.length
    stream.inFlight.push({ threshold: stream.emitted, release })
    stream.lastActivity = performance.now()
    stream.timer ??= this.#watchSilence(stream, this.#silenceMs)
  }

  /** One timer for each stream: activity only updates a time stamp, and the timer runs on for the remaining time. */
  #watchSilence(stream: Stream, delay: number): NodeJS.Timeout {
    return setTimeout(() => {
      stream.timer = undefined
      if (stream.inFlight.length === 0) return
      const silence = performance.now() - stream.lastActivity
      if (silence < this.#silenceMs) stream.timer = this.#watchSilence(stream, this.#silenceMs - silence)
      else this.#settleAll(stream)
    }, delay)
  }

  #settle(stream: Stream): void {
    while (stream.inFlight[0] && stream.inFlight[0].threshold <= stream.acked) stream.inFlight.shift()!.release()
    if (stream.inFlight.length === 0) {
      clearTimeout(stream.timer)
      stream.timer = undefined
    }
  }

  #settleAll(stream: Stream): void {
    stream.acked = stream.emitted
    this.#settle(stream)
  }
}
