import { newId } from '#core-model/ids'
import { decodeBase64, encodeBase64 } from '#rpc/base64'
import { RpcError } from '#rpc/errors'
import type { JsonRpcPeer } from '#rpc/peer'
import type { ExitInfo } from '#rpc/types'
import type { Area } from '../area.ts'

/**
 * Output that may be on its way before its source is held. The widget takes up to 750 KB in a turn and tells of it
 * afterwards: with less than two turns in hand it runs dry. More is more to wait for after Ctrl-C.
 */
const WINDOW_BYTES = 2 * 1024 * 1024
/** One message of this size costs little more than one of a tenth of it. */
const CHUNK_BYTES = 64 * 1024
/**
 * A local program's flood comes in reads of 4 KB, and a window spends more on such a message than on its text. While
 * the reader is a whole chunk behind, output waits this long for more; an echo is never that far behind.
 */
const GATHER_MS = 4
/** A terminal that is closed ends after this time, also when its program or its host does not answer. */
const CLOSE_MS = 1000

/** What a terminal runs on: a channel, a local program, a line. */
export interface Source {
  write: (bytes: Buffer) => void
  resize?: (cols: number, rows: number) => void
  pause: () => void
  resume: () => void
  /** Its end is reported by `TerminalStream.end`, as every other end. */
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

  open(source: Source): TerminalStream {
    const stream = new TerminalStream(this.#app, source, () => this.#open.delete(stream.sid))
    this.#open.set(stream.sid, stream)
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
  readonly sid = newId()
  readonly source: Source
  readonly #app: JsonRpcPeer
  readonly #onEnd: () => void
  #gathered: Buffer[] = []
  #gatheredBytes = 0
  #gatherTimer: NodeJS.Timeout | undefined
  #unacknowledged = 0
  #seq = 0
  #isPaused = false
  #isClosing = false
  #hasEnded = false

  constructor(app: JsonRpcPeer, source: Source, onEnd: () => void) {
    this.#app = app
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
    if (!this.#isPaused || this.#unacknowledged >= WINDOW_BYTES) return
    this.#isPaused = false
    this.source.resume()
  }

  /** Further output is dropped: a source that is held back would wait with its end until somebody had read it all. */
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
    this.#unacknowledged += bytes.length
    if (this.#isPaused || this.#unacknowledged < WINDOW_BYTES) return
    this.#isPaused = true
    this.source.pause()
  }
}
