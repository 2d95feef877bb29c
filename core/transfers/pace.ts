/** The least is one safe SFTP request each way; the most is twice what an SSH channel's window lets through. */
const AHEAD_BYTES = { least: 64 * 1024, most: 4 * 1024 * 1024 }
/** Beyond the plain way there and back, bytes may wait this long before fewer are sent. A key press waits with them. */
const QUEUE_MS = 50

/**
 * How many bytes may be under way: enough to fill a long or fast line, but not the megabytes that would stand before
 * every key press, pause and cancel on a slow one.
 */
export class Pace {
  aheadBytes = AHEAD_BYTES.least
  #fastestMs = Number.POSITIVE_INFINITY

  /** A piece of this size took so long from its request to its answer. */
  note(bytes: number, ms: number): void {
    this.#fastestMs = Math.min(this.#fastestMs, ms)
    const change = ms < 2 * this.#fastestMs + QUEUE_MS ? bytes : -bytes / 2
    this.aheadBytes = Math.min(Math.max(this.aheadBytes + change, AHEAD_BYTES.least), AHEAD_BYTES.most)
  }

  /** Several pieces are always under way, so that the line is never idle. */
  chunkBytes(largest: number): number {
    return Math.min(largest, Math.max(AHEAD_BYTES.least / 2, Math.floor(this.aheadBytes / 4)))
  }
}
