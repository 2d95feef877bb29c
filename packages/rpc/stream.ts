import { decodeBase64, encodeBase64 } from './base64.ts'
import type { JsonRpcPeer } from './peer.ts'
import type { ExitInfo } from './types.ts'

/** Well below the protocol's limit for one line, which a paste may exceed. */
const WRITE_BYTES = 1024 * 1024

/** Gives a promise when it has not finished with the bytes at its return: they are acknowledged after it. */
export type StreamConsumer = (bytes: Uint8Array) => void | Promise<unknown>

/** One terminal's stream: output in, input out, held back until its consumers have kept up. */
export class StreamState {
  readonly sid: string
  readonly exited: Promise<ExitInfo>
  readonly #peer: JsonRpcPeer
  readonly #settleExit: (info: ExitInfo) => void
  /** Replaced, never changed: a delivery under way keeps its list. */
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

  /** For the client that owns the stream. */
  receive(data: string): void {
    const bytes = decodeBase64(data)
    if (this.#consumers.length > 0) this.#deliver(bytes)
    else this.#backlog.push(bytes)
  }

  /** For the client that owns the stream. Only the first end counts: true. */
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
    // A consumer that fails has finished: it must not hold the output back.
  }
}

function allOf(waits: Promise<unknown>[]): Promise<unknown> | undefined {
  return waits.length > 0 ? Promise.allSettled(waits) : undefined
}
