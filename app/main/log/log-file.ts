import { appendFileSync, existsSync, mkdirSync, renameSync, rmSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { type LogRecord, formatLogLine } from '#core-model/logger'

const APP_LOG_MAX_BYTES = 1024 * 1024
const APP_LOG_FILES = 5

/** The log file of the installation. Written synchronously, so that it has the last lines before a crash. */
export class AppLogFile {
  readonly dir: string
  readonly #maxBytes: number
  readonly #files: number
  /** Undefined at first and after a failure. */
  #size: number | undefined

  constructor(dir: string, maxBytes = APP_LOG_MAX_BYTES, files = APP_LOG_FILES) {
    this.dir = dir
    this.#maxBytes = maxBytes
    this.#files = files
  }

  get path(): string {
    return this.file(0)
  }

  /** The higher the number, the older the file. */
  file(n: number): string {
    return join(this.dir, n === 0 ? 'velmarch.log' : `velmarch.${n}.log`)
  }

  write(record: LogRecord): void {
    try {
      const line = Buffer.from(`${formatLogLine(record)}\n`)
      this.#size ??= this.#measure()
      if (this.#size > 0 && this.#size + line.length > this.#maxBytes) this.rotate()
      appendFileSync(this.path, line, { mode: 0o600 })
      this.#size += line.length
    } catch {
      // There is nowhere to report this. The next record reads the real size again.
      this.#size = undefined
    }
  }

  rotate(): void {
    rmSync(this.file(this.#files - 1), { force: true })
    for (let n = this.#files - 2; n >= 0; n--) if (existsSync(this.file(n))) renameSync(this.file(n), this.file(n + 1))
    this.#size = 0
  }

  #measure(): number {
    mkdirSync(this.dir, { recursive: true, mode: 0o700 })
    return statSync(this.path, { throwIfNoEntry: false })?.size ?? 0
  }
}
