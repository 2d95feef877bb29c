/** How much output is kept. A terminal that has missed more continues with the newest output. */
export const NEWEST_OUTPUT_BYTES = 1024 * 1024

/**
 * Buffers output for a terminal that cannot take it yet. Above the limit, the oldest chunks are dropped, but the newest
 * one always stays.
 */
export class NewestOutput {
  #chunks: Uint8Array[] = []
  #size = 0

  get size(): number {
    return this.#size
  }

  push(bytes: Uint8Array): void {
    this.#chunks.push(bytes)
    this.#size += bytes.length
    while (this.#size > NEWEST_OUTPUT_BYTES && this.#chunks.length > 1) this.#size -= this.#chunks.shift()!.length
  }

  /** Returns all chunks in order, and empties the buffer. */
  take(): Uint8Array[] {
    const chunks = this.#chunks
    this.#chunks = []
    this.#size = 0
    return chunks
  }
}
