import { messageOf } from '#core-model/errors'
import { createLogger } from '#core-model/logger'
import { TaskQueue } from '#core-model/task-queue'
import { encode } from '#core-model/terminal/charsets'
import {
  LOG_CHUNK_MAX_BYTES,
  LOG_MAX_BYTES,
  LOG_RECONNECT_MARKER,
  type SessionLog,
} from '#core-model/terminal/session-log'
import { encodeLogEvent, encodeLogSize, logEventSize } from './log-events.ts'
import type { SessionLogs } from './session-logs.ts'

/**
 * How much of a log a crash may lose. During a flood of output, most of it is dropped again within this time, and need
 * not be written.
 */
const WRITE_DELAY_MS = 5000

const logger = createLogger('session-services.log')

type Output = [time: number, bytes: Uint8Array]

interface Chunk {
  /** The stored size. */
  size: number
  /** Set until the chunk is written. */
  content?: Content | undefined
  /** Set once the chunk is written. */
  index?: number
}

/** Encodes output only when it is written, because most of a flood is dropped before that. */
class Content {
  #text = ''
  #outputs: Output[] = []

  add(output: Output): void {
    this.#outputs.push(output)
  }

  /** Rare, unlike output. */
  addLine(line: string): void {
    this.#encodeOutputs()
    this.#text += line
  }

  encode(): Buffer {
    this.#encodeOutputs()
    return Buffer.from(this.#text, 'latin1')
  }

  #encodeOutputs(): void {
    this.#text += this.#outputs.map(([time, bytes]) => encodeLogEvent(time, bytes)).join('')
    this.#outputs = []
  }
}

/**
 * Keeps the newest output of a session, and saves its log each time that the session ends. Without output, for example
 * after a mistyped password, there is nothing to save.
 */
export class LogRecorder {
  readonly id: string
  readonly #logs: SessionLogs
  readonly #writes = new TaskQueue()
  readonly #charset: SessionLog['charset']
  #screen: Pick<SessionLog, 'cols' | 'rows'>
  /** By `performance.now`, because the computer's clock may be set meanwhile. */
  readonly #begunAt = performance.now()
  /** Complete chunks, limited to the maximum size of a log. */
  readonly #chunks: Chunk[] = []
  #size = 0
  #nextIndex = 0
  /** The chunk that is being filled. */
  #content = new Content()
  #contentSize = 0
  #printedBytes = 0
  /** Whether chunks were dropped since the last save. */
  #isCut = false
  #isChanged = false
  #isOver = false
  #timer: NodeJS.Timeout | undefined

  constructor(logs: SessionLogs, log: SessionLog) {
    this.#logs = logs
    this.id = log.id
    this.#charset = log.charset
    this.#screen = log
    logs.begin(log)
  }

  /** `at` is a time of `performance.now`. */
  output(bytes: Uint8Array, at: number): void {
    if (this.#isOver) return
    const time = this.#timeOf(at)
    // In each chunk, because the oldest ones may be dropped.
    if (this.#printedBytes === 0) this.#addSize(time)
    this.#content.add([time, bytes])
    this.#contentSize += logEventSize(time, bytes)
    this.#printedBytes += bytes.length
    this.#isChanged = true
    if (this.#printedBytes >= LOG_CHUNK_MAX_BYTES) this.#closeChunk()
    this.#timer ??= setTimeout(() => this.#writeSoon(), WRITE_DELAY_MS).unref()
  }

  resize(cols: number, rows: number, at: number): void {
    this.#screen = { cols, rows }
    if (this.#printedBytes > 0) this.#addSize(this.#timeOf(at))
  }

  /** `reset` ends what the lost shell has left on. */
  reconnected(at: number, reset: string): void {
    // The Swedish locale formats dates as in ISO 8601, but in local time.
    const text = `${reset}${LOG_RECONNECT_MARKER}${new Date(at).toLocaleString('sv-SE')} —\r\n`
    this.output(encode(this.#charset, text), performance.now())
  }

  /** Called when the session has ended. If it reconnects, the log continues. */
  save(): Promise<void> {
    return this.#writes.run(async () => {
      if (!this.#isChanged) return
      this.#isChanged = false
      try {
        await this.#save()
      } catch (error) {
        this.#isChanged = true
        throw error
      }
    })
  }

  /** If saving fails, the log is completed from its stored chunks when the profile opens again. */
  async stop(): Promise<void> {
    this.#isOver = true
    clearTimeout(this.#timer)
    await this.save()
    await this.#logs.end(this.id)
  }

  /** For a log that was deleted. Also removes what was being written at that moment. */
  discard(): Promise<void> {
    clearTimeout(this.#timer)
    this.#drop()
    return this.#writes.run(() => this.#logs.chunks.deleteLog(this.id))
  }

  #timeOf(at: number): number {
    return Math.max(0, at - this.#begunAt) / 1000
  }

  #addSize(time: number): void {
    const line = encodeLogSize(time, this.#screen)
    this.#content.addLine(line)
    this.#contentSize += line.length
  }

  #closeChunk(): void {
    if (this.#printedBytes === 0) return
    this.#chunks.push({ size: this.#contentSize, content: this.#content })
    this.#size += this.#contentSize
    this.#content = new Content()
    this.#contentSize = this.#printedBytes = 0
    while (this.#size > LOG_MAX_BYTES && this.#chunks.length > 1) {
      this.#size -= this.#chunks.shift()!.size
      this.#isCut = true
    }
  }

  #writeSoon(): void {
    this.#timer = undefined
    this.#writes
      .run(() => this.#write())
      .catch((error: unknown) => {
        logger.warn('failed to seal log chunk; it is kept and written again later', { error: messageOf(error) })
      })
  }

  async #write(): Promise<void> {
    const { id } = this
    const { chunks } = this.#logs
    if (!this.#logs.isWanted(id)) return this.#drop()
    await this.#logs.noteUnfinished()
    if (this.#isCut) {
      // The first index is reserved for the truncation marker.
      this.#nextIndex ||= 1
      await chunks.deleteBefore(id, this.#chunks[0]?.index ?? this.#nextIndex)
    }
    for (let chunk = this.#firstUnwritten(); chunk; chunk = this.#firstUnwritten()) {
      await chunks.put(id, this.#nextIndex, chunk.content!.encode())
      chunk.index = this.#nextIndex++
      chunk.content = undefined
    }
    // The next chunk overwrites it.
    if (this.#printedBytes > 0) await chunks.put(id, this.#nextIndex, this.#content.encode())
  }

  #firstUnwritten(): Chunk | undefined {
    return this.#chunks.find(({ content }) => content)
  }

  async #save(): Promise<void> {
    this.#closeChunk()
    await this.#write()
    const kept = this.#chunks.filter(({ index }) => index !== undefined)
    const cutBefore = this.#isCut ? kept[0]?.index : undefined
    const sizes = kept.map(({ size }) => size)
    if (!(await this.#logs.save(this.id, { sizes, cutBefore, isOver: this.#isOver }))) return this.#drop()
    if (cutBefore === undefined) return
    this.#isCut = false
    kept.forEach((chunk, at) => (chunk.index = at + 1))
    this.#nextIndex = kept.length + 1
  }

  #drop(): void {
    this.#isOver = true
    this.#chunks.length = this.#printedBytes = 0
    this.#content = new Content()
  }
}
