import { MINUTE_MS } from '#core-model/expiry'
import { createLogger } from '#core-model/logger'
import type { Database } from './database.ts'

const logger = createLogger('server.last-seen')

/** A crash loses these times, which devices then set again. */
const WRITE_EVERY_MS = MINUTE_MS

/** When devices were last seen. Written together, because each commit waits for the disk, and thousands are online. */
export class LastSeen {
  readonly #database: Database
  readonly #times = new Map<string, { userId: string; deviceId: string; at: number }>()
  readonly #timer: NodeJS.Timeout

  constructor(database: Database) {
    this.#database = database
    this.#timer = setInterval(() => {
      try {
        this.write()
      } catch (error) {
        logger.error('writing when devices were last seen failed', { error })
      }
    }, WRITE_EVERY_MS).unref()
  }

  note(userId: string, deviceId: string, at: number): void {
    this.#times.set(`${userId} ${deviceId}`, { userId, deviceId, at })
  }

  /** Call this before the column is read for people. */
  write(): void {
    if (this.#times.size === 0) return
    this.#database.transaction(() => {
      for (const { userId, deviceId, at } of this.#times.values())
        this.#database.run('UPDATE devices SET last_seen_at = ? WHERE user_id = ? AND id = ?', at, userId, deviceId)
    })
    this.#times.clear()
  }

  close(): void {
    clearInterval(this.#timer)
    this.write()
  }
}
