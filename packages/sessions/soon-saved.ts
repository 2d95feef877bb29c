import { setTimeout as delay } from 'node:timers/promises'

/** A write takes some milliseconds, but waits for a large import that is being saved. */
const LONGEST_WAIT_MS = 1000

/** For a connection or a copy, which a person waits for: it goes on meanwhile. Rejects if the write fails at once. */
export async function soonSaved(saved: Promise<unknown>): Promise<void> {
  await Promise.race([saved, delay(LONGEST_WAIT_MS, undefined, { ref: false })])
}
