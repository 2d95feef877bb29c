import { createDecoder, type TextStreamDecoder } from '#core-model/terminal/charsets'
import { ASCIICAST_VERSION, type CastCode } from '#core-model/terminal/asciicast'

interface Header {
  cols: number
  rows: number
  startedAt: number
  /** Omitted from the header if undefined. */
  title?: string | undefined
  term?: string
}

export function encodeCastHeader({ cols, rows, startedAt, title, term }: Header): string {
  const timestamp = Math.floor(startedAt / 1000)
  const env = term === undefined ? undefined : { TERM: term }
  return `${JSON.stringify({ version: ASCIICAST_VERSION, width: cols, height: rows, timestamp, title, env })}\n`
}

export function encodeCastEvent(time: number, code: CastCode, data: string): string {
  return `[${time},"${code}",${JSON.stringify(data)}]\n`
}

/**
 * Encodes the lines of one part of a recording. Returns an empty string if there is nothing to write. All times are those
 * of `performance.now`, because the computer's clock may be set meanwhile.
 */
export class AsciicastWriter {
  readonly #startedAt: number
  /** Shared with the next part, because a character may be split where this part ends. */
  readonly decoder: TextStreamDecoder
  #latest: number

  constructor(startedAt: number, decoder: TextStreamDecoder | string) {
    this.#startedAt = startedAt
    this.decoder = typeof decoder === 'string' ? createDecoder(decoder) : decoder
    this.#latest = startedAt
  }

  /** The time of the last event in milliseconds since the start. */
  get durationMs(): number {
    return Math.round(this.#latest - this.#startedAt)
  }

  output(bytes: Uint8Array, at: number): string {
    return this.#event('o', this.decoder.write(bytes), at)
  }

  input(text: string, at: number): string {
    return this.#event('i', text, at)
  }

  resize(cols: number, rows: number, at: number): string {
    return this.#event('r', `${cols}x${rows}`, at)
  }

  /** `reset` ends what the lost shell has left on. */
  nextShell(reset: string, at: number): string {
    return this.end(at) + this.#event('o', reset, at)
  }

  /** Writes the remainder of an incomplete character. */
  end(at: number): string {
    return this.#event('o', this.decoder.end(), at)
  }

  #event(code: CastCode, data: string, at: number): string {
    if (data === '') return ''
    this.#latest = at
    return encodeCastEvent(Math.round((at - this.#startedAt) * 1000) / 1e6, code, data)
  }
}
