import { errorWithText } from '#core-model/error-text'
import { internalError, isVelmarchError } from '#core-model/errors'
import type { LockState } from '#core-model/settings/lock-state'
import { TaskQueue } from '#core-model/task-queue'
import type { KdfCost } from '#crypto/kdf'
import type { CryptoProvider } from '#crypto/provider'
import type { VelmarchApp } from '#services/app'
import { assertPassphrase, WrongGuesses } from '#services/device/lock-rules'
import { PassphraseSealer } from './passphrase-sealer.ts'
import { FileSecretStore, openSafeStorageSecrets, type SafeStorage, type SecretMode } from './secrets-file.ts'

export interface LockControllerOptions {
  mode: SecretMode
  secretsPath: string
  /** The content of the secrets file at the start; null when there was none. */
  existing: Uint8Array | null
  crypto: CryptoProvider
  safe: SafeStorage
  /** Tried at the start, so that a development build opens without asking. */
  testPassphrase?: string | null | undefined
  kdf?: KdfCost | undefined
  openApp(secrets: FileSecretStore): Promise<VelmarchApp>
  /** Reports changes until the profile has opened. From then on, its app lock reports them. */
  onChange(): void
  clock?: () => number
}

/** The lock of a profile from its start: first the passphrase of the secrets file, if it has one, then the app lock. */
export class LockController {
  readonly #options: LockControllerOptions
  readonly #requests = new TaskQueue()
  #existing: Uint8Array | null
  #open: { app: VelmarchApp; secrets: FileSecretStore } | undefined
  #isWaiting = false
  /** In memory only: there is nowhere to store them before the profile is open. */
  readonly #wrongGuesses: WrongGuesses

  constructor(options: LockControllerOptions) {
    this.#options = options
    this.#existing = options.existing
    this.#wrongGuesses = new WrongGuesses(options.clock ?? Date.now)
  }

  get mode(): SecretMode {
    return this.#options.mode
  }

  get app(): VelmarchApp | null {
    return this.#open?.app ?? null
  }

  /** Whether a new profile waits for its first passphrase. */
  get setupPending(): boolean {
    return this.#isWaiting && !this.#open && !this.#existing
  }

  /** Opens the profile if no passphrase has to be asked for. */
  async start(): Promise<void> {
    const { mode, secretsPath, existing, safe, testPassphrase } = this.#options
    if (mode === 'safe-storage') return this.#openApp(await openSafeStorageSecrets(secretsPath, existing, safe))
    if (testPassphrase) {
      const secrets = await this.#openSecrets(testPassphrase)
      if (secrets) await this.#openApp(secrets)
      await this.app?.lock.unlock(testPassphrase)
    }
    this.#isWaiting = !this.app
  }

  isLocked(): boolean {
    return this.app?.lock.locked ?? true
  }

  status(): LockState {
    if (this.app) return this.app.lock.status()
    return { locked: true, hasPin: this.#existing !== null, mode: 'passphrase', ...this.#wrongGuesses.status() }
  }

  /** After a wrong PIN or passphrase, the returned state is still locked. */
  unlock(pin: string): Promise<LockState> {
    return this.#request(async () => {
      if (this.app) await this.app.lock.unlock(pin)
      else if (!this.#isWaiting) throw internalError('LOCKED', 'Velmarch is starting')
      else if (!this.#wrongGuesses.isWaiting) await this.#tryPassphrase(pin)
    })
  }

  /** Null removes the app lock. */
  setPin(pin: string | null, currentPin?: string): Promise<LockState> {
    return this.#request(async () => {
      if (!this.#open) {
        if (!this.setupPending || pin === null) throw errorWithText('LOCKED')
        return this.#tryPassphrase(pin)
      }
      const { app, secrets } = this.#open
      if (this.mode === 'safe-storage') return app.lock.setPin(pin, currentPin)
      if (pin === null) throw errorWithText('VALIDATION_needsPassphrase')
      await app.lock.assertCurrent(currentPin)
      assertPassphrase(pin)
      await secrets.reseal((await this.#newSealer(pin)).seal)
      await app.lock.follow(pin)
    })
  }

  lockNow(): void {
    this.app?.lock.lockNow()
  }

  /** Waits for running requests. Call it before closing the profile, which one of them may be opening. */
  settled(): Promise<void> {
    return this.#requests.settled()
  }

  #request(run: () => Promise<void>): Promise<LockState> {
    return this.#requests.run(async () => {
      await run()
      return this.status()
    })
  }

  async #tryPassphrase(passphrase: string): Promise<void> {
    if (!this.#existing) assertPassphrase(passphrase)
    const secrets = await this.#openSecrets(passphrase)
    if (secrets) await this.#openApp(secrets)
    else this.#wrongGuesses.add()
    try {
      // At every unlock, in case the first run ended between writing the file and this step: without it, the profile
      // could never be locked.
      await this.app?.lock.follow(passphrase)
      await this.app?.lock.unlockProven()
    } finally {
      this.#options.onChange()
    }
  }

  /** Undefined for a wrong passphrase. Without a file, creates one that this passphrase opens. */
  async #openSecrets(passphrase: string): Promise<FileSecretStore | undefined> {
    const { crypto, secretsPath } = this.#options
    if (!this.#existing) {
      const secrets = new FileSecretStore(secretsPath, (await this.#newSealer(passphrase)).seal)
      await secrets.persist()
      this.#existing = new Uint8Array()
      return secrets
    }
    try {
      const { sealer, text } = await PassphraseSealer.open(crypto, this.#existing, passphrase)
      return new FileSecretStore(secretsPath, sealer.seal, text)
    } catch (error) {
      if (isVelmarchError(error, 'BAD_PASSPHRASE')) return undefined
      throw error
    }
  }

  async #openApp(secrets: FileSecretStore): Promise<void> {
    this.#open = { app: await this.#options.openApp(secrets), secrets }
  }

  #newSealer(passphrase: string): Promise<PassphraseSealer> {
    return PassphraseSealer.derive(this.#options.crypto, passphrase, this.#options.kdf)
  }
}
