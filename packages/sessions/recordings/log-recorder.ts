import { messageOf } from '#core-model/errors'
import { createLogger } from '#core-model/logger'
import { TaskQueue } from '#core-model/task-queue'
import { encode } from '#core-model/terminal/charsets'
import { LOG_CHUNK_MAX_BYTES, LOG_MAX_BYTES, type SessionLog } from '#core-model/terminal/session-log'
import { encodeLogEvent, logEventSize } from './log-events.ts'
import type { SessionLogs } from './session-logs.ts'

/**
 * What a crash may cost. A flood drops most of its log again within this time, and what is dropped first costs no
 * writing.
 */
const WRITE_DELAY_MS = 5000

const logger = createLogger('session-services.log')

type Output = [time: number, bytes: Uint8Array]

interface Chunk {
  /** As stored. */
  size: number
  /** Until it is written. */
  content?: Content | undefined
  /** From then on. */
  index?: number
}

/** What is printed is encoded when it is written: in a flood, most is dropped before. */
class Content {
  #text = ''
  #outputs: Output[] = []

  add(output: Output): void {
    this.#outputs.push(output)
  }

  encode(): Buffer {
    this.#text += this.#outputs.map(([time, bytes]) => encodeLogEvent(time, bytes)).join('')
    this.#outputs = []
    return Buffer.from(this.#text, 'latin1')
  }
}

/** Keeps the newest output of one session, and its log's record each time that the session comes to an end. */
export class LogRecorder {
  readonly #logs: SessionLogs
  readonly #writes = new TaskQueue()
  readonly #log: Pick<SessionLog, 'id' | 'startedAt' | 'charset'>
  /** Closed, and within the log's size. */
  readonly #chunks: Chunk[] = []
  #size = 0
  #nextIndex = 0
  /** The chunk that is being filled. */
  #content = new Content()
  #contentSize = 0
  #printedBytes = 0
  /** Chunks have been dropped since the last save. */
  #isCut = false
  #isChanged = true
  #isOver = false
  #timer: NodeJS.Timeout | undefined

  constructor(logs: SessionLogs, log: SessionLog) {
    this.#logs = logs
    this.#log = log
    logs.begin(log)
  }

  output(bytes: Uint8Array, at: number): void {
    if (this.#isOver) return
    const time = Math.max(0, at - this.#log.startedAt) / 1000
    this.#content.add([time, bytes])
    this.#contentSize += logEventSize(time, bytes)
    this.#printedBytes += bytes.length
    this.#isChanged = true
    if (this.#printedBytes >= LOG_CHUNK_MAX_BYTES) this.#closeChunk()
    this.#timer ??= setTimeout(() => this.#writeSoon(), WRITE_DELAY_MS).unref()
  }

  reconnected(at: number): void {
    // Swedish dates are ISO dates, here in the local time.
    const text = `\r\n— reconnected at ${new Date(at).toLocaleString('sv-SE')} —\r\n`
    this.output(encode(this.#log.charset, text), at)
  }

  /** The session has ended. It may come back, and its log then goes on. */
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

  /** A log that cannot be saved is finished when the profile opens again, from the chunks that it has. */
  async stop(): Promise<void> {
    this.#isOver = true
    clearTimeout(this.#timer)
    await this.save()
    await this.#logs.end(this.#log.id)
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
    const { chunks } = this.#logs
    const { id } = this.#log
    if (!this.#logs.isWanted(id)) return this.#drop()
    await this.#logs.noteUnfinished()
    if (this.#isCut) {
      // The first place is the marker's.
      this.#nextIndex ||= 1
      await chunks.deleteBefore(id, this.#chunks[0]?.index ?? this.#nextIndex)
    }
    for (let chunk = this.#firstUnwritten(); chunk; chunk = this.#firstUnwritten()) {
      await chunks.put(id, this.#nextIndex, chunk.content!.encode())
      chunk.index = this.#nextIndex++
      chunk.content = undefined
    }
    // The next chunk takes its place.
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
    if (!(await this.#logs.save(this.#log.id, { sizes, cutBefore }))) return this.#drop()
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
