/**
 * The least is one safe SFTP request in each direction; the most is twice what the window of an SSH channel allows. A far
 * server gets more: over three channels, a piece takes two round trips.
 */
const AHEAD_BYTES = { least: 64 * 1024, most: 4 * 1024 * 1024, mostFar: 12 * 1024 * 1024 }
/** From this time on, a server is far: nearer ones accept 100 MB a second on a channel. */
const FAR_MS = 20
/**
 * How much longer than the bare round-trip time a reply may take before less is sent. A key press is delayed as much.
 */
const QUEUE_MS = 50

/**
 * Controls how many bytes are in flight: enough to fill a distant or fast connection, but not so many that key presses,
 * pause and cancel have to wait behind megabytes on a slow one.
 */
export class Pace {
  aheadBytes = AHEAD_BYTES.least
  #fastestMs = Number.POSITIVE_INFINITY

  /** Records how long a piece of this size took from request to reply. */
  note(bytes: number, ms: number): void {
    // As fast as ever: the connection has room for much more. A far one is filled sooner in this way.
    const growth = ms < 1.2 * this.#fastestMs && this.#fastestMs < Number.POSITIVE_INFINITY ? 3 : 1
    this.#fastestMs = Math.min(this.#fastestMs, ms)
    const change = ms < 2 * this.#fastestMs + QUEUE_MS ? growth * bytes : -bytes / 2
    const most = this.#fastestMs > FAR_MS ? AHEAD_BYTES.mostFar : AHEAD_BYTES.most
    this.aheadBytes = Math.min(Math.max(this.aheadBytes + change, AHEAD_BYTES.least), most)
  }

  /** Keeps several pieces in flight, so that the connection is never idle. */
  chunkBytes(largest: number): number {
    return Math.min(largest, Math.max(AHEAD_BYTES.least / 2, Math.floor(this.aheadBytes / 4)))
  }
}
