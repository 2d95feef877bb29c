import { newId } from '#core-model/ids'
import { decodeBase64, encodeBase64 } from '#rpc/base64'
import { RpcError } from '#rpc/errors'
import type { JsonRpcPeer } from '#rpc/peer'
import type { ExitInfo } from '#rpc/types'
import type { Area } from '../area.ts'

/**
 * How much output may be unacknowledged, or on its way from a host, before the source has to wait. The terminal widget
 * parses up to 750 KB in one go and acknowledges it afterwards, and new output then takes 20 ms to arrive. With a window
 * of 2 MB, the widget would have nothing to parse for a tenth of a flood. A larger one would delay Ctrl-C.
 */
const WINDOW_BYTES = 3 * 1024 * 1024
/**
 * Some output takes the widget a hundred times as long, such as a screen that is redrawn without pause. The window then
 * shrinks to what is shown in this time, or Ctrl-C would seem to do nothing for many seconds. Both values are well above
 * what a round trip takes on a busy machine, which would otherwise count as slow drawing and shrink it for nothing.
 */
const WINDOW_MS = 1000
const LEAST_WINDOW_BYTES = 512 * 1024
/** The reader's speed is measured over at least this time, since it acknowledges in bursts. */
const MEASURE_MS = 100
/** A message of this size costs little more than one of a tenth of it. */
const CHUNK_BYTES = 64 * 1024
/**
 * What a flood may have under way to the window while other terminals print; the rest waits here. All share one way, and
 * the echo of a key would queue behind megabytes for a tenth of a second. It costs the flood half its speed, which is 23 MB
 * a second then.
 */
const SHARED_BYTES = 192 * 1024
/** People who type rarely pause for longer. */
const COMPANY_MS = 5000
/** A closed terminal ends after this time, even if its program or host does not respond. */
const CLOSE_MS = 1000

/** What a terminal is connected to: an SSH channel, a local program or a serial line. */
export interface Source {
  write: (bytes: Buffer) => void
  resize?: (cols: number, rows: number) => void
  pause?: () => void
  resume?: () => void
  /** Instead of these two: raises how much the host may still send to this many bytes. */
  allow?: (bytes: number) => void
  /** The end is still reported through `TerminalStream.end`. */
  close: () => void
}

export class Streams {
  readonly #app: JsonRpcPeer
  readonly #open = new Map<string, TerminalStream>()
  #lastPrinted: TerminalStream | undefined
  #printedAt = -Infinity
  /** When a terminal other than the last one printed. */
  #othersPrintedAt = -Infinity

  constructor(app: JsonRpcPeer) {
    this.#app = app
    app.onNotification('stream.write', ({ sid, data }) => this.#open.get(sid)?.source.write(decodeBase64(data)))
    app.onNotification('stream.ack', ({ sid, bytes }) => this.#open.get(sid)?.acknowledge(bytes))
  }

  open(source: Source, sid = newId()): TerminalStream {
    const stream = new TerminalStream(this.#app, sid, source, {
      hasCompany: () => this.#hasCompany(stream),
      onEnd: () => this.#open.delete(sid),
    })
    this.#open.set(sid, stream)
    return stream
  }

  /** Called when a terminal prints. Returns whether another one has printed lately. */
  #hasCompany(stream: TerminalStream): boolean {
    if (stream !== this.#lastPrinted) this.#othersPrintedAt = this.#printedAt
    this.#lastPrinted = stream
    this.#printedAt = performance.now()
    return this.#printedAt - this.#othersPrintedAt < COMPANY_MS
  }

  readonly methods: Area['methods'] = {
    'stream.resize': ({ sid, cols, rows }) => this.#get(sid).source.resize?.(cols, rows),
    'stream.close': ({ sid }) => this.#get(sid).close(),
  }

  #get(sid: string): TerminalStream {
    const stream = this.#open.get(sid)
    if (!stream) throw new RpcError('NOT_FOUND', 'The terminal has ended')
    return stream
  }
}

interface StreamContext {
  hasCompany: () => boolean
  onEnd: () => void
}

export class TerminalStream {
  readonly sid: string
  readonly source: Source
  readonly #app: JsonRpcPeer
  readonly #context: StreamContext
  /** Output that waits: whole chunks, and the pieces of the next one. Thousands of pieces would cost more than their text. */
  #chunks: Buffer[] = []
  #pieces: Buffer[] = []
  #pieceBytes = 0
  #waitingBytes = 0
  #unacknowledged = 0
  #windowBytes = WINDOW_BYTES
  /** Since when the reader has had output to show, and how much of it it has acknowledged. */
  #measured = { since: 0, bytes: 0 }
  #seq = 0
  #hasCompany = false
  #isPaused = false
  #isClosing = false
  #hasEnded = false

  constructor(app: JsonRpcPeer, sid: string, source: Source, context: StreamContext) {
    this.#app = app
    this.sid = sid
    this.source = source
    this.#context = context
  }

  output(bytes: Buffer): void {
    if (this.#isClosing) return
    if (this.#waitingBytes === 0) setImmediate(() => this.#sendDue())
    this.#pieces.push(bytes)
    this.#pieceBytes += bytes.length
    this.#waitingBytes += bytes.length
    if (this.#pieceBytes < CHUNK_BYTES) return
    this.#chunks.push(this.#joinPieces())
    this.#sendDue()
  }

  acknowledge(bytes: number): void {
    this.#unacknowledged -= bytes
    this.#fitWindow(bytes)
    this.#sendDue()
  }

  /** Drops further output: a paused source would not end before somebody had read everything. */
  close(): void {
    this.#sendAll()
    this.#isClosing = true
    this.acknowledge(this.#unacknowledged)
    this.source.close()
    setTimeout(() => this.end({ reason: 'closed' }), CLOSE_MS)
  }

  /** Only the first end is reported. */
  end(info: ExitInfo): void {
    if (this.#hasEnded) return
    this.#sendAll()
    this.#hasEnded = true
    this.#context.onEnd()
    this.#app.notify('stream.exit', { sid: this.sid, info })
  }

  #fitWindow(acknowledged: number): void {
    this.#measured.bytes += acknowledged
    const now = performance.now()
    const elapsed = now - this.#measured.since
    if (elapsed < MEASURE_MS) {
      // It keeps up again. A distant host could not send fast with the smaller window.
      if (this.#unacknowledged === 0) this.#windowBytes = WINDOW_BYTES
      return
    }
    const shown = (this.#measured.bytes / elapsed) * WINDOW_MS
    this.#windowBytes = Math.min(WINDOW_BYTES, Math.max(LEAST_WINDOW_BYTES, shown))
    this.#measured = { since: now, bytes: 0 }
  }

  #sendDue(): void {
    while (this.#isDue()) this.#sendChunk()
    const room = this.#windowBytes - this.#unacknowledged - this.#waitingBytes
    this.source.allow?.(room)
    const isFull = room <= 0
    if (isFull === this.#isPaused) return
    this.#isPaused = isFull
    if (isFull) this.source.pause?.()
    else this.source.resume?.()
  }

  /**
   * An echo is sent at once. While the reader is behind, output waits until it fills a chunk: a local program's arrives in
   * reads of 4 KB, and small messages cost a window more than their text.
   */
  #isDue(): boolean {
    if (this.#waitingBytes === 0) return false
    if (this.#unacknowledged < CHUNK_BYTES) return true
    return this.#chunks.length > 0 && (this.#unacknowledged < SHARED_BYTES || !this.#hasCompany)
  }

  #sendAll(): void {
    while (this.#waitingBytes > 0 && !this.#hasEnded) this.#sendChunk()
  }

  #sendChunk(): void {
    const bytes = this.#chunks.shift() ?? this.#joinPieces()
    this.#waitingBytes -= bytes.length
    if (this.#unacknowledged === 0) this.#measured = { since: performance.now(), bytes: 0 }
    this.#unacknowledged += bytes.length
    this.#hasCompany = this.#context.hasCompany()
    this.#app.notify('stream.data', { sid: this.sid, seq: ++this.#seq, data: encodeBase64(bytes) })
  }

  #joinPieces(): Buffer {
    const bytes = this.#pieces.length === 1 ? this.#pieces[0]! : Buffer.concat(this.#pieces, this.#pieceBytes)
    this.#pieces = []
    this.#pieceBytes = 0
    return bytes
  }
}
