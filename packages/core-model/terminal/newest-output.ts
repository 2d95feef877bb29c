/** A terminal that has missed more begins with what its program draws next. */
export const NEWEST_OUTPUT_BYTES = 1024 * 1024

/** Output for a terminal that cannot take it yet. Beyond the bound the oldest chunks go; a single one always stays. */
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

  /** In order, and leaves none. */
  take(): Uint8Array[] {
    const chunks = this.#chunks
    this.#chunks = []
    this.#size = 0
    return chunks
  }
}
