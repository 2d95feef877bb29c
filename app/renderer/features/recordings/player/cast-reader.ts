import type { Cast, CastEvent, CastMatch } from '#core-model/terminal/asciicast'
import type { CastAnswer, CastRequest } from './cast-worker.ts'

/** Parses and searches one recording in a worker, because each takes half a second for 50 MB. */
export class CastReader {
  /** A string if it cannot be read: what is wrong, and in which line. */
  readonly cast: Promise<Cast | string>
  readonly #worker = new Worker(new URL('./cast-worker.ts', import.meta.url), { type: 'module' })
  #onMatches: (matches: CastMatch[]) => void = () => {}

  constructor(count: number) {
    const { promise, resolve } = Promise.withResolvers<Cast | string>()
    this.cast = promise
    const parts: CastEvent[][] = []
    this.#worker.onmessage = ({ data }: MessageEvent<CastAnswer>) => {
      if ('events' in data) parts.push(data.events)
      else if ('header' in data) resolve({ header: data.header, events: parts.flat() })
      else if ('damage' in data) resolve(data.damage)
      else this.#onMatches(data.matches)
    }
    this.#worker.onerror = ({ message }) => resolve(message)
    this.#post({ count })
  }

  /** Pieces may come in any order. */
  add(place: number, piece: Uint8Array): void {
    this.#post({ place, piece })
  }

  /** Calls the listener with the matches of each query that is still the newest. */
  onMatches(listener: (matches: CastMatch[]) => void): void {
    this.#onMatches = listener
  }

  search(query: string): void {
    this.#post({ query })
  }

  dispose(): void {
    this.#worker.terminate()
  }

  #post(request: CastRequest): void {
    this.#worker.postMessage(request)
  }
}
