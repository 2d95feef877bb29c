import { isSame } from '#core-model/canonical-json'
import { errorWithText } from '#core-model/error-text'
import { bytesEqual, fromB64U, fromUtf8, toB64U, utf8 } from '#core-model/bytes'
import { Emitter } from '#core-model/emitter'
import { internalError } from '#core-model/errors'
import type { LockState } from '#core-model/settings/lock-state'
import { createLogger } from '#core-model/logger'
import { AppLockConfig } from '#core-model/settings/settings-records'
import { deriveMasterKey, KDF_INTERACTIVE, type KdfCost, newKdfParams } from '#crypto/kdf'
import { type CryptoProvider, isCryptoError } from '#crypto/provider'
import type { SecretStore } from '#store/store'
import type { ServiceContext } from '../context.ts'
import { elapsedMs } from './clock.ts'
import { assertPassphrase, assertPin, WrongGuesses } from './lock-rules.ts'
import { OWN_SCOPE, type SettingsService } from './settings.ts'

const logger = createLogger('core-services:lock')

const STATE_META_KEY = 'lock.state'
/** Timers stand still while the computer sleeps, so the time is compared this often. */
const IDLE_CHECK_MS = 10_000

/** In the secrets file, in case the settings are lost: damage must not remove the lock. */
const VERIFIER_SECRET = 'velmarch.appLock'

interface Context extends Pick<ServiceContext, 'store' | 'crypto' | 'clock'> {
  secrets: SecretStore
}

/** Locks an open profile with a PIN or a passphrase. The caller must not run `unlock` and `setPin` at the same time. */
export class AppLock {
  readonly #context: Context
  readonly #settings: SettingsService
  readonly #mode: LockState['mode']
  readonly #cost: KdfCost
  readonly #changes = new Emitter<[LockState]>(logger.warn, 'lock listener failed')
  /** Used instead of the stored verifier if a new one could not be saved. */
  #unsavedVerifier: AppLockConfig | undefined
  #locked = false
  #isClosed = false
  readonly #wrongGuesses: WrongGuesses
  #stopListening: (() => void) | undefined
  #idleTimer: NodeJS.Timeout | undefined
  #activeAt = elapsedMs()

  constructor(context: Context, settings: SettingsService, mode: LockState['mode'], cost = KDF_INTERACTIVE) {
    this.#context = context
    this.#settings = settings
    this.#mode = mode
    this.#cost = cost
    this.#wrongGuesses = new WrongGuesses(context.clock)
  }

  async init(): Promise<void> {
    const guesses = await this.#context.store.meta.get(STATE_META_KEY).catch((error: unknown) => {
      if (!isCryptoError(error)) throw error
      logger.error('the count of wrong PINs is damaged and starts anew', { error })
    })
    this.#wrongGuesses.restore(guesses)
    await this.#restoreVerifier()
    this.#locked = this.hasPin()
    this.#stopListening = this.#settings.onChange(() => this.#lockIfIdle())
  }

  get locked(): boolean {
    return this.#locked
  }

  hasPin(): boolean {
    const { enabled, pinHash, salt } = this.#verifier()
    return enabled && pinHash !== undefined && salt !== undefined
  }

  status(): LockState {
    return { locked: this.#locked, hasPin: this.hasPin(), mode: this.#mode, ...this.#wrongGuesses.status() }
  }

  /** Returns false for a wrong PIN. The status then tells the number of attempts and how long to wait. */
  async unlock(pin: string): Promise<boolean> {
    if (this.hasPin() && !(await this.#guess(pin))) return false
    await this.#open()
    return true
  }

  /** Null removes the lock. */
  async setPin(pin: string | null, currentPin?: string): Promise<void> {
    await this.assertCurrent(currentPin)
    this.#activeAt = elapsedMs()
    if (pin === null) {
      if (this.#settings.policyFor(OWN_SCOPE)['lock.required']?.locked?.value === true)
        throw errorWithText('POLICY_LOCKED_appLock')
      await this.#saveVerifier({ enabled: false })
      this.#locked = false
    } else {
      if (this.#mode === 'passphrase') assertPassphrase(pin)
      else assertPin(pin)
      await this.#saveVerifier(await verifierOf(this.#context.crypto, pin, this.#cost))
    }
    await this.#forgetGuesses()
  }

  async assertCurrent(currentPin: string | undefined): Promise<void> {
    if (!this.hasPin()) return
    if (currentPin === undefined) throw internalError('PERMISSION_DENIED', 'The current PIN is required')
    if (!(await this.#guess(currentPin))) throw errorWithText('PERMISSION_DENIED_pin')
  }

  /**
   * Makes the passphrase of the secrets file the one for the lock, whatever the stored verifier says: changing it may
   * have been interrupted between the two. If it cannot be saved now, it applies in memory, and the next start repairs
   * it in the same way.
   */
  async follow(passphrase: string): Promise<void> {
    if (await verifies(this.#context.crypto, passphrase, this.#verifier())) return
    this.#unsavedVerifier = await verifierOf(this.#context.crypto, passphrase, this.#cost)
    try {
      await this.#saveVerifier(this.#unsavedVerifier)
      await this.#forgetGuesses()
    } catch (error) {
      logger.warn('the verifier of the passphrase could not be saved', { error })
    }
  }

  /** Unlocks after the passphrase was verified elsewhere. A delay because of earlier wrong attempts still applies. */
  async unlockProven(): Promise<void> {
    if (!this.#wrongGuesses.isWaiting) await this.#open()
  }

  lockNow(): void {
    if (this.#locked || !this.hasPin()) return
    this.#locked = true
    clearTimeout(this.#idleTimer)
    this.#changes.emit(this.status())
  }

  /** Called for any activity of the person. The first one after a long sleep comes too late. */
  touch(): void {
    this.#lockIfIdle()
    this.#activeAt = elapsedMs()
  }

  onChange(listener: (state: LockState) => void): () => void {
    return this.#changes.on(listener)
  }

  /** An unlock that is still hashing must not start a timer afterwards. */
  close(): void {
    this.#isClosed = true
    this.#stopListening?.()
    clearTimeout(this.#idleTimer)
    this.#changes.clear()
  }

  async #restoreVerifier(): Promise<void> {
    const bytes = await this.#context.secrets.get(VERIFIER_SECRET)
    const copy = bytes ? parseVerifier(bytes) : undefined
    const stored = this.#settings.own()['security.appLock']
    const isLost = copy?.enabled && !this.#settings.ownKeys().has('security.appLock')
    if (isLost) {
      this.#unsavedVerifier = copy
      await this.#saveVerifier(copy).catch((error: unknown) => logger.warn('the app lock was not restored', { error }))
    } else if (!isSame(stored, copy ?? { enabled: false })) await this.#copyVerifier(stored)
  }

  async #saveVerifier(verifier: AppLockConfig): Promise<void> {
    await this.#settings.setInternal({ 'security.appLock': verifier })
    this.#unsavedVerifier = undefined
    await this.#copyVerifier(verifier)
  }

  /** The lock works without the copy, which the next start repeats. */
  async #copyVerifier(verifier: AppLockConfig): Promise<void> {
    await this.#context.secrets.set(VERIFIER_SECRET, utf8(JSON.stringify(verifier))).catch((error: unknown) => {
      logger.warn('the copy of the app lock was not saved', { error })
    })
  }

  #verifier(): AppLockConfig {
    return this.#unsavedVerifier ?? this.#settings.get()['security.appLock']
  }

  async #open(): Promise<void> {
    this.#locked = false
    this.#activeAt = elapsedMs()
    this.#lockIfIdle()
    await this.#forgetGuesses()
  }

  /** Every check of a PIN uses this function, so that all attempts are counted. */
  async #guess(pin: string): Promise<boolean> {
    if (this.#wrongGuesses.isWaiting) return false
    if (await verifies(this.#context.crypto, pin, this.#verifier())) return true
    this.#wrongGuesses.add()
    await this.#saveGuesses()
    return false
  }

  /** What this follows has succeeded, and must not be reported as failed for a count that the next start repeats. */
  async #forgetGuesses(): Promise<void> {
    this.#wrongGuesses.clear()
    await this.#saveGuesses().catch((error: unknown) => {
      logger.warn('the count of wrong PINs was not reset on the disk', { error })
    })
  }

  /**
   * Emits the change immediately: if this waited for the disk, new events would overtake those that were held back
   * while locked.
   */
  async #saveGuesses(): Promise<void> {
    this.#changes.emit(this.status())
    await this.#context.store.meta.set(STATE_META_KEY, this.#wrongGuesses.status())
  }

  /** 0 if there is nothing to lock. */
  #idleMinutes(): number {
    return this.#isClosed || this.#locked || !this.hasPin() ? 0 : this.#settings.get()['security.autoLockMinutes']
  }

  #lockIfIdle(): void {
    clearTimeout(this.#idleTimer)
    const minutes = this.#idleMinutes()
    if (minutes === 0) return
    const left = this.#activeAt + minutes * 60_000 - elapsedMs()
    if (left <= 0) return this.lockNow()
    this.#idleTimer = setTimeout(() => this.#lockIfIdle(), Math.min(left, IDLE_CHECK_MS)).unref()
  }
}

function parseVerifier(bytes: Uint8Array): AppLockConfig | undefined {
  try {
    return AppLockConfig.parse(JSON.parse(fromUtf8(bytes)))
  } catch {
    // Without a copy, the settings decide.
    return undefined
  }
}

async function verifierOf(crypto: CryptoProvider, pin: string, cost: KdfCost): Promise<AppLockConfig> {
  const params = newKdfParams(crypto, cost)
  const hash = toB64U(await deriveMasterKey(crypto, pin, params, cost))
  return { enabled: true, pinHash: ['argon2id', cost.opslimit, cost.memlimit, hash].join('$'), salt: params.salt }
}

/** Hashes with the cost that the verifier was created with, which may differ from the current one. */
async function verifies(crypto: CryptoProvider, pin: string, { pinHash = '', salt = '' }: AppLockConfig) {
  const recorded = decodeHash(pinHash)
  if (!recorded) return false
  const { hash, ...cost } = recorded
  return bytesEqual(await deriveMasterKey(crypto, pin, { alg: 'argon2id13', salt, ...cost }, cost), hash)
}

function decodeHash(pinHash: string): (KdfCost & { hash: Uint8Array }) | undefined {
  const [, opslimit, memlimit, hash] = /^argon2id\$(\d+)\$(\d+)\$([^$]+)$/.exec(pinHash) ?? []
  try {
    return hash ? { opslimit: Number(opslimit), memlimit: Number(memlimit), hash: fromB64U(hash) } : undefined
  } catch {
    // A damaged hash matches no PIN.
    return undefined
  }
}
