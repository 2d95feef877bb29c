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
 * A local program's output arrives in reads of 4 KB, and small messages cost a window more than their text. While the
 * reader is at least one chunk behind, output waits this long for more. A typed echo is never delayed, since the reader
 * is not behind then.
 */
const GATHER_MS = 4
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

  constructor(app: JsonRpcPeer) {
    this.#app = app
    app.onNotification('stream.write', ({ sid, data }) => this.#open.get(sid)?.source.write(decodeBase64(data)))
    app.onNotification('stream.ack', ({ sid, bytes }) => this.#open.get(sid)?.acknowledge(bytes))
  }

  open(source: Source, sid = newId()): TerminalStream {
    const stream = new TerminalStream(this.#app, sid, source, () => this.#open.delete(sid))
    this.#open.set(sid, stream)
    return stream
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

export class TerminalStream {
  readonly sid: string
  readonly source: Source
  readonly #app: JsonRpcPeer
  readonly #onEnd: () => void
  #gathered: Buffer[] = []
  #gatheredBytes = 0
  #gatherTimer: NodeJS.Timeout | undefined
  #unacknowledged = 0
  #windowBytes = WINDOW_BYTES
  /** Since when the reader has had output to show, and how much of it it has acknowledged. */
  #measured = { since: 0, bytes: 0 }
  #seq = 0
  #isPaused = false
  #isClosing = false
  #hasEnded = false

  constructor(app: JsonRpcPeer, sid: string, source: Source, onEnd: () => void) {
    this.#app = app
    this.sid = sid
    this.source = source
    this.#onEnd = onEnd
  }

  output(bytes: Buffer): void {
    if (this.#isClosing) return
    if (this.#gatheredBytes === 0) this.#flushSoon()
    this.#gathered.push(bytes)
    this.#gatheredBytes += bytes.length
    if (this.#gatheredBytes >= CHUNK_BYTES) this.#flush()
  }

  acknowledge(bytes: number): void {
    this.#unacknowledged -= bytes
    this.#fitWindow(bytes)
    this.#allow()
    if (!this.#isPaused || this.#unacknowledged >= this.#windowBytes) return
    this.#isPaused = false
    this.source.resume?.()
  }

  /** Drops further output: a paused source would not end before somebody had read everything. */
  close(): void {
    this.#flush()
    this.#isClosing = true
    this.acknowledge(this.#unacknowledged)
    this.source.close()
    setTimeout(() => this.end({ reason: 'closed' }), CLOSE_MS)
  }

  /** Only the first end is reported. */
  end(info: ExitInfo): void {
    if (this.#hasEnded) return
    this.#flush()
    this.#hasEnded = true
    this.#onEnd()
    this.#app.notify('stream.exit', { sid: this.sid, info })
  }

  #allow(): void {
    this.source.allow?.(this.#windowBytes - this.#unacknowledged - this.#gatheredBytes)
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

  #flushSoon(): void {
    if (this.#unacknowledged < CHUNK_BYTES) setImmediate(() => this.#flush())
    else this.#gatherTimer = setTimeout(() => this.#flush(), GATHER_MS)
  }

  #flush(): void {
    clearTimeout(this.#gatherTimer)
    if (this.#gatheredBytes === 0 || this.#hasEnded) return
    const bytes = this.#gathered.length === 1 ? this.#gathered[0]! : Buffer.concat(this.#gathered)
    this.#gathered = []
    this.#gatheredBytes = 0
    this.#app.notify('stream.data', { sid: this.sid, seq: ++this.#seq, data: encodeBase64(bytes) })
    if (this.#unacknowledged === 0) this.#measured = { since: performance.now(), bytes: 0 }
    this.#unacknowledged += bytes.length
    this.#allow()
    if (this.#isPaused || this.#unacknowledged < this.#windowBytes) return
    this.#isPaused = true
    this.source.pause?.()
  }
}
