import { decodeBase64, encodeBase64 } from './base64.ts'
import type { JsonRpcPeer } from './peer.ts'
import type { ExitInfo } from './types.ts'

/** Far below the protocol's limit for a message, which a paste can exceed. */
const WRITE_BYTES = 1024 * 1024

/** Returns a promise if it needs more time for the bytes. They are acknowledged once it settles. */
export type StreamConsumer = (bytes: Uint8Array) => void | Promise<unknown>

/**
 * The stream of a terminal. Output is acknowledged only when all consumers have processed it, which slows down the
 * source if needed.
 */
export class StreamState {
  readonly sid: string
  readonly exited: Promise<ExitInfo>
  readonly #peer: JsonRpcPeer
  readonly #settleExit: (info: ExitInfo) => void
  /** Replaced instead of changed, so that a delivery in progress is not affected. */
  #consumers: readonly StreamConsumer[] = []
  #backlog: Uint8Array[] = []
  #hasExited = false

  constructor(sid: string, peer: JsonRpcPeer) {
    this.sid = sid
    this.#peer = peer
    const { promise, resolve } = Promise.withResolvers<ExitInfo>()
    this.exited = promise
    this.#settleExit = resolve
  }

  onData(consumer: StreamConsumer): () => void {
    if (!this.#consumers.includes(consumer)) this.#consumers = [...this.#consumers, consumer]
    const backlog = this.#backlog
    this.#backlog = []
    for (const bytes of backlog) this.#deliver(bytes)
    return () => {
      this.#consumers = this.#consumers.filter((other) => other !== consumer)
    }
  }

  write(data: Uint8Array | string): void {
    const bytes = typeof data === 'string' ? Buffer.from(data) : data
    for (let at = 0; at < bytes.length; at += WRITE_BYTES)
      this.#peer.notify('stream.write', { sid: this.sid, data: encodeBase64(bytes.subarray(at, at + WRITE_BYTES)) })
  }

  async resize(cols: number, rows: number): Promise<void> {
    await this.#peer.request('stream.resize', { sid: this.sid, cols, rows })
  }

  async close(): Promise<void> {
    if (!this.#hasExited) await this.#peer.request('stream.close', { sid: this.sid })
  }

  /** Called only by the client that owns the stream. */
  receive(data: string): void {
    const bytes = decodeBase64(data)
    if (this.#consumers.length > 0) this.#deliver(bytes)
    else this.#backlog.push(bytes)
  }

  /** Called only by the client that owns the stream. Returns true for the first call; later ones are ignored. */
  end(info: ExitInfo): boolean {
    if (this.#hasExited) return false
    this.#hasExited = true
    this.#settleExit(info)
    return true
  }

  #deliver(bytes: Uint8Array): void {
    const consumers = this.#consumers
    const waits =
      consumers.length === 1
        ? consume(consumers[0]!, bytes)
        : allOf(consumers.map((consumer) => consume(consumer, bytes)).filter((wait) => wait !== undefined))
    if (bytes.length === 0) return
    const acknowledge = (): void => this.#acknowledge(bytes.length)
    if (waits) waits.then(acknowledge, acknowledge)
    else acknowledge()
  }

  #acknowledge(bytes: number): void {
    try {
      this.#peer.notify('stream.ack', { sid: this.sid, bytes })
    } catch {
      // The core is gone, and the stream with it.
    }
  }
}

function consume(consumer: StreamConsumer, bytes: Uint8Array): Promise<unknown> | void {
  try {
    return consumer(bytes)
  } catch {
    // A consumer that fails has finished with the bytes: it must not block the output.
  }
}

function allOf(waits: Promise<unknown>[]): Promise<unknown> | undefined {
  return waits.length > 0 ? Promise.allSettled(waits) : undefined
}
