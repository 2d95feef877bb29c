/*
 * Reads the secrets file, makes the lock for it, and lets the lock open the database once it has
 * the secrets. An error on this path is recorded as the profile's failure, logged, announced as
 * `profile.state`, and thrown again for the caller. `start` comes first and makes the lock; later
 * unlocks run through `whileOpening`. The recorded failure is what `status` reports.
 */
import type { ProfileStatus } from '#contract/ipc/views/profiles'
import { isVelmarchError } from '#core-model/errors'
import { createLogger } from '#core-model/logger'
import { createSodiumProvider } from '#crypto/sodium'
import { type ProfileFailure, classifyProfileFailure } from '../profile/failure.ts'
import { LockController } from '../profile/lock-controller.ts'
import { detectSecretMode, readSecretsFile } from '../profile/secrets-file.ts'
import { openApp } from './open-app.ts'
import type { AppContainerOptions } from '../context/options.ts'
import { backendOrReason } from '../context/secure-storage.ts'

const logger = createLogger('container')

/** Takes a profile from its files to an open application, or to the failure that makes it unavailable. */
export class ProfileOpening {
  readonly #options: AppContainerOptions
  readonly #onLockChange: () => void
  #lock: LockController | undefined
  #failure: ProfileFailure | undefined
  /**
   * Used only in the log of a failure. It is undefined until the secrets file was read, and also
   * when there is none.
   */
  #keyFileBytes: number | undefined

  constructor(options: AppContainerOptions, onLockChange: () => void) {
    this.#options = options
    this.#onLockChange = onLockChange
  }

  get lock(): LockController | undefined {
    return this.#lock
  }

  /** The first failure. It is final: a recovery makes a new container. */
  get failure(): ProfileFailure | undefined {
    return this.#failure
  }

  async start(): Promise<void> {
    try {
      // The lock is kept before it is started, so that a failure of its start is logged with the
      // lock's mode.
      this.#lock = await this.#makeLock()
      await this.#lock.start()
    } catch (error) {
      this.#fail(error, 'secrets')
      throw error
    }
  }

  /** For an unlock, which may be the first to find the secrets file unreadable. */
  async whileOpening<Result>(run: () => Promise<Result>): Promise<Result> {
    try {
      return await run()
    } catch (error) {
      // Only these two errors make the profile unavailable. Others are passed on, and the status
      // stays as it was.
      if (isVelmarchError(error, 'SECRET_STORE_CORRUPT') || isVelmarchError(error, 'SECRET_STORE_UNAVAILABLE'))
        this.#fail(error, 'secrets')
      throw error
    }
  }

  status(): ProfileStatus {
    const failure = this.#failure
    // `ready` means only that no failure is recorded. A locked profile is `ready` too.
    return {
      state: failure ? 'unavailable' : 'ready',
      dir: this.#options.paths.dir,
      failure: failure ? { reason: failure.reason, code: failure.code, detail: failure.detail } : null,
      recovered: null,
      recoveryError: null,
    }
  }

  async #makeLock(): Promise<LockController> {
    const { paths, secureStorage, safeStorage, testPassphrase, kdf } = this.#options
    const crypto = await createSodiumProvider()
    const existing = await readSecretsFile(paths.secrets)
    // Noted before the mode is detected, so that a failure there is logged with the size.
    this.#keyFileBytes = existing?.length
    const mode = detectSecretMode(existing, secureStorage.available)
    return new LockController({
      mode,
      secretsPath: paths.secrets,
      existing,
      crypto,
      safe: safeStorage,
      testPassphrase,
      kdf: kdf?.secrets,
      onChange: this.#onLockChange,
      openApp: (secrets) =>
        openApp(this.#options, { secrets, crypto, mode }).catch((error: unknown) => {
          // Recorded here, where the step is known. The same error then passes through `start` or
          // `whileOpening`, whose own `#fail` with `secrets` changes nothing, so the step stays
          // `database`.
          this.#fail(error, 'database')
          throw error
        }),
    })
  }

  #fail(error: unknown, step: ProfileFailure['step']): void {
    if (this.#failure) return
    this.#failure = classifyProfileFailure(error, step)
    const { detail, ...failure } = this.#failure
    // Not named "secret…": the log would mask such a value.
    logger.error('the profile could not be opened', {
      ...failure,
      error: detail,
      keyFileBytes: this.#keyFileBytes ?? 'no file',
      keyFileFormat: this.#lock?.mode ?? 'undetermined',
      secureStorage: backendOrReason(this.#options.secureStorage),
    })
    // Comes after `#failure` is set, since `status` reads it.
    this.#options.events.emit('profile.state', this.status())
  }
}
