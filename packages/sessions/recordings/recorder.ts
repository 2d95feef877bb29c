import { isVelmarchError, messageOf } from '#core-model/errors'
import { newId } from '#core-model/ids'
import { createLogger } from '#core-model/logger'
import { TaskQueue } from '#core-model/task-queue'
import { RECORDING_CHUNK_MAX_BYTES } from '#core-model/terminal/recording-retention'
import type { SessionRecording } from '#core-model/terminal/session-recording'
import { AsciicastWriter, encodeCastHeader } from './asciicast-writer.ts'

/** How much of a recording a crash may lose. */
const SAVE_DELAY_MS = 10_000
/** With more unwritten data, the host has to wait for the disk. This takes about 30 ms to write. */
const MAX_UNWRITTEN_BYTES = 4_194_304

const logger = createLogger('session-services.recording')

export interface RecordingSink {
  put(recording: SessionRecording): Promise<unknown>
  putChunk(id: string, index: number, bytes: Uint8Array): Promise<unknown>
  delete(id: string): Promise<unknown>
}

/** The fields that are the same in all parts of a recording. */
export type RecordingSubject = Omit<
  SessionRecording,
  'id' | 'startedAt' | 'endedAt' | 'durationMs' | 'byteLength' | 'chunkCount' | 'part' | 'live'
>

export interface RecorderOptions {
  startedAt: number
  /** The same moment by `performance.now`, like the time of each event. */
  begunAt: number
  /** Whether the session has ended. The first part then begins when it reconnects. */
  sessionHasEnded?: boolean
  charset: string
  /** A recording that reaches this size continues in a new part. */
  maxBytes: number
  clock(this: void): number
  /** Called when the record of a started or finished part is stored. */
  onPart(this: void, recording: SessionRecording): void
  /** Called when recording stops because the disk is full or has not responded for a long time. */
  onFailed(this: void, error: unknown): void
}

/** Records a session in the asciicast format. The caller passes on the session's events. */
export class SessionRecorder {
  readonly #sink: RecordingSink
  readonly #options: RecorderOptions
  readonly #writes = new TaskQueue()
  readonly #unwritten: { id: string; index: number; bytes: Uint8Array }[] = []
  #unwrittenBytes = 0
  /** The part that is being written. Its sizes include complete chunks only. */
  #part: SessionRecording
  #cast: AsciicastWriter
  #size: Pick<SessionRecording, 'cols' | 'rows'>
  /** The chunk that is being filled. */
  #text = ''
  #textBytes = 0
  #timer: NodeJS.Timeout | undefined
  #end: Promise<void> | undefined

  constructor(sink: RecordingSink, subject: RecordingSubject, options: RecorderOptions) {
    this.#sink = sink
    this.#options = options
    this.#size = subject
    this.#cast = new AsciicastWriter(options.begunAt, options.charset)
    this.#part = partOf(subject, options.sessionHasEnded ? 0 : 1, options.startedAt)
    if (options.sessionHasEnded) this.#part.live = false
    else this.#openPart()
  }

  get current(): Readonly<SessionRecording> {
    return this.#part
  }

  /** Returns a promise if the host has to wait for the disk. */
  output(bytes: Uint8Array, at: number): Promise<void> | undefined {
    this.#wake()
    this.#add(this.#cast.output(bytes, at))
    return this.#unwrittenBytes > MAX_UNWRITTEN_BYTES ? this.#writes.settled() : undefined
  }

  input(text: string, at: number): void {
    this.#wake()
    if (this.#part.input) this.#add(this.#cast.input(text, at))
  }

  resize(cols: number, rows: number, at: number): void {
    this.#size = { cols, rows }
    if (!this.#part.live) return
    // A terminal often gets its real size only after its first output.
    Object.assign(this.#part, this.#size)
    this.#add(this.#cast.resize(cols, rows, at))
  }

  /** A new part has nothing to reset. */
  nextShell(reset: string, at: number): void {
    if (this.#part.live) this.#add(this.#cast.nextShell(reset, at))
  }

  /** Called when the host or its team begins or ceases to require the recording. */
  setMode({ reason, input }: Pick<SessionRecording, 'reason' | 'input'>): void {
    Object.assign(this.#part, { reason, input })
    if (this.#part.live) this.#saveLater()
  }

  /** Saves everything recorded so far, so that it can be played and survives a crash. */
  save(): Promise<void> {
    if (this.#end) return this.#end
    // Nothing has changed since the last save.
    if (!this.#timer) return this.#writes.settled()
    this.#closeChunk()
    return this.#store()
  }

  /** Called when the session has ended. If it reconnects, the recording continues in a new part. */
  rest(): Promise<void> {
    // Tries again to write what has failed.
    if (!this.#part.live) return this.#unwritten.length > 0 ? this.#store() : this.#writes.settled()
    this.#add(this.#cast.end(performance.now()))
    return this.#closePart()
  }

  /** Resolves when everything is written. */
  stop(): Promise<void> {
    return (this.#end ??= this.rest())
  }

  #wake(): void {
    if (!this.#part.live && !this.#end) this.#nextPart()
  }

  #openPart(): void {
    const { hostLabel, startedAt, cols, rows } = this.#part
    this.#add(encodeCastHeader({ cols, rows, startedAt, title: hostLabel || undefined }))
    this.#store({ isNew: true }).catch(ignoreLogged)
  }

  #closePart(): Promise<void> {
    this.#part.live = false
    this.#closeChunk()
    return this.#store()
  }

  /** A character that is split at the end of one part is written at the start of the next. */
  #nextPart(): void {
    this.#cast = new AsciicastWriter(performance.now(), this.#cast.decoder)
    this.#part = partOf({ ...this.#part, ...this.#size }, this.#part.part + 1, this.#options.clock())
    this.#openPart()
  }

  #add(line: string): void {
    if (line === '' || this.#end) return
    this.#text += line
    this.#textBytes += Buffer.byteLength(line)
    if (this.#textBytes >= RECORDING_CHUNK_MAX_BYTES) {
      this.#closeChunk()
      // Written immediately, because a flood would fill the memory before the next save.
      this.#write(() => this.#writeChunks()).catch(ignoreLogged)
    }
    if (this.#part.byteLength + this.#textBytes >= this.#options.maxBytes) {
      this.#closePart().catch(ignoreLogged)
      this.#nextPart()
    }
    this.#saveLater()
  }

  #closeChunk(): void {
    if (this.#text === '') return
    const bytes = Buffer.from(this.#text)
    this.#unwritten.push({ id: this.#part.id, index: this.#part.chunkCount++, bytes })
    this.#unwrittenBytes += bytes.length
    this.#part.byteLength += bytes.length
    this.#text = ''
    this.#textBytes = 0
  }

  #saveLater(): void {
    this.#timer ??= setTimeout(() => void this.save().catch(ignoreLogged), SAVE_DELAY_MS).unref()
  }

  /** Saves the current record, after the chunks that it counts. */
  #store({ isNew = false } = {}): Promise<void> {
    clearTimeout(this.#timer)
    this.#timer = undefined
    const { clock, onPart } = this.#options
    const { durationMs } = this.#cast
    const record = { ...this.#part, endedAt: Math.max(clock(), this.#part.startedAt + durationMs), durationMs }
    return this.#write(async () => {
      await this.#writeChunks()
      // A full disk may have ended it before its first save.
      if (!record.live && record.chunkCount === 0) await this.#sink.delete(record.id)
      else await this.#sink.put(record)
      if (isNew || !record.live) onPart(record)
    })
  }

  async #writeChunks(): Promise<void> {
    for (let chunk = this.#unwritten[0]; chunk; chunk = this.#unwritten[0]) {
      await this.#sink.putChunk(chunk.id, chunk.index, chunk.bytes)
      this.#unwritten.shift()
      this.#unwrittenBytes -= chunk.bytes.length
    }
  }

  /** Data that could not be written is included in the next write. */
  async #write(task: () => Promise<void>): Promise<void> {
    try {
      await this.#writes.run(task)
    } catch (error) {
      logger.warn('failed to save a session recording; it is written again with the next save', {
        error: messageOf(error),
      })
      const isHopeless = isVelmarchError(error, 'SQLITE_FULL') || this.#unwrittenBytes > MAX_UNWRITTEN_BYTES
      if (isHopeless && !this.#end) this.#giveUp(error)
      throw error
    }
  }

  #giveUp(error: unknown): void {
    const lost = this.#unwritten.splice(0).filter(({ id }) => id === this.#part.id)
    this.#unwrittenBytes = 0
    this.#text = ''
    this.#part.chunkCount -= lost.length
    for (const { bytes } of lost) this.#part.byteLength -= bytes.length
    this.#part.live = false
    this.#end = this.#store().catch(ignoreLogged)
    this.#options.onFailed(error)
  }
}

function partOf(subject: RecordingSubject, part: number, startedAt: number): SessionRecording {
  return {
    ...subject,
    endedAt: null,
    durationMs: 0,
    byteLength: 0,
    chunkCount: 0,
    id: newId(),
    startedAt,
    part,
    live: true,
  }
}

function ignoreLogged(): void {}
