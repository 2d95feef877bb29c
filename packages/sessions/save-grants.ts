import { internalError } from '#core-model/errors'
import { elapsedMs } from '#services/device/clock'

export const GRANT_TTL_MS = 600_000

/** The paths that the save dialog returned to windows. Requests that write a file accept only these. */
export class SaveGrants {
  readonly #grants = new Map<string, { senderId: number; expiresAt: number }>()
  readonly #clock: () => number

  constructor(clock: () => number = elapsedMs) {
    this.#clock = clock
  }

  grant(senderId: number, path: string): void {
    this.#forgetExpired()
    this.#grants.set(path, { senderId, expiresAt: this.#clock() + GRANT_TTL_MS })
  }

  /** Does not use up the grant, so that a request that fails later can be repeated. */
  check(senderId: number, path: string): void {
    this.#forgetExpired()
    if (this.#grants.get(path)?.senderId !== senderId)
      throw internalError('SAVE_PATH_NOT_CHOSEN', 'Choose where to save the file with the save dialog')
  }

  take(senderId: number, path: string): string {
    this.check(senderId, path)
    this.#grants.delete(path)
    return path
  }

  #forgetExpired(): void {
    const now = this.#clock()
    for (const [path, { expiresAt }] of this.#grants) if (expiresAt <= now) this.#grants.delete(path)
  }
}
