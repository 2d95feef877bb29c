import { bytesEqual, fromB64U, toB64U } from '#core-model/bytes'
import { Emitter } from '#core-model/emitter'
import { VelmarchError } from '#core-model/errors'
import type { LockState } from '#core-model/settings/lock-state'
import { createLogger } from '#core-model/logger'
import type { AppLockConfig } from '#core-model/settings/settings-records'
import { deriveMasterKey, KDF_INTERACTIVE, type KdfCost, newKdfParams } from '#crypto/kdf'
import type { CryptoProvider } from '#crypto/provider'
import type { ServiceContext } from './context.ts'
import {
  afterWrongGuess,
  assertPassphrase,
  assertPin,
  Attempts,
  attemptsAt,
  isBackingOff,
  NO_ATTEMPTS,
} from './lock-rules.ts'
import { OWN_SCOPE, type SettingsService } from './settings.ts'

const logger = createLogger('core-services:lock')

const STATE_META_KEY = 'lock.state'

type Context = Pick<ServiceContext, 'store' | 'crypto' | 'clock'>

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
  #attempts = NO_ATTEMPTS
  #stopListening: (() => void) | undefined
  #idle: { timer: NodeJS.Timeout; minutes: number } | undefined

  constructor(context: Context, settings: SettingsService, mode: LockState['mode'], cost = KDF_INTERACTIVE) {
    this.#context = context
    this.#settings = settings
    this.#mode = mode
    this.#cost = cost
  }

  async init(): Promise<void> {
    this.#attempts = Attempts.catch(NO_ATTEMPTS).parse(await this.#context.store.meta.get(STATE_META_KEY))
    this.#locked = this.hasPin()
    // The running timer still has the old time.
    this.#stopListening = this.#settings.onChange(() => {
      if (this.#idleMinutes() !== (this.#idle?.minutes ?? 0)) this.touch()
    })
  }

  get locked(): boolean {
    return this.#locked
  }

  hasPin(): boolean {
    const { enabled, pinHash, salt } = this.#verifier()
    return enabled && pinHash !== undefined && salt !== undefined
  }

  status(): LockState {
    const attempts = attemptsAt(this.#attempts, this.#context.clock())
    return { locked: this.#locked, hasPin: this.hasPin(), mode: this.#mode, ...attempts }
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
    if (pin === null) {
      if (this.#settings.policyFor(OWN_SCOPE)['lock.required']?.locked?.value === true)
        throw new VelmarchError('POLICY_LOCKED', 'A team policy requires the app lock')
      await this.#settings.setInternal({ 'security.appLock': { enabled: false } })
      this.#locked = false
    } else {
      if (this.#mode === 'passphrase') assertPassphrase(pin)
      else assertPin(pin)
      await this.#settings.setInternal({ 'security.appLock': await verifierOf(this.#context.crypto, pin, this.#cost) })
    }
    await this.#keepAttempts(NO_ATTEMPTS)
  }

  async assertCurrent(currentPin: string | undefined): Promise<void> {
    if (!this.hasPin()) return
    if (currentPin === undefined) throw new VelmarchError('PERMISSION_DENIED', 'The current PIN is required')
    if (!(await this.#guess(currentPin))) throw new VelmarchError('PERMISSION_DENIED', 'Current PIN is incorrect')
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
      await this.#settings.setInternal({ 'security.appLock': this.#unsavedVerifier })
      this.#unsavedVerifier = undefined
      await this.#keepAttempts(NO_ATTEMPTS)
    } catch (error) {
      logger.warn('the verifier of the passphrase could not be saved', { error })
    }
  }

  /** Unlocks after the passphrase was verified elsewhere. A delay because of earlier wrong attempts still applies. */
  async unlockProven(): Promise<void> {
    if (!isBackingOff(this.#attempts, this.#context.clock())) await this.#open()
  }

  lockNow(): void {
    if (this.#locked || !this.hasPin()) return
    this.#locked = true
    this.#stopIdleTimer()
    this.#changes.emit(this.status())
  }

  /** Called for any activity of the person, up to every second, so it only restarts the running timer. */
  touch(): void {
    const minutes = this.#idleMinutes()
    if (this.#idle?.minutes === minutes) return void this.#idle.timer.refresh()
    this.#stopIdleTimer()
    if (minutes > 0) this.#idle = { minutes, timer: setTimeout(() => this.lockNow(), minutes * 60_000).unref() }
  }

  onChange(listener: (state: LockState) => void): () => void {
    return this.#changes.on(listener)
  }

  /** An unlock that is still hashing must not start a timer afterwards. */
  close(): void {
    this.#isClosed = true
    this.#stopListening?.()
    this.#stopIdleTimer()
    this.#changes.clear()
  }

  #verifier(): AppLockConfig {
    return this.#unsavedVerifier ?? this.#settings.get()['security.appLock']
  }

  /**
   * Emits the change immediately: if this waited for the disk, new events would overtake those that were held back
   * while locked.
   */
  async #open(): Promise<void> {
    this.#locked = false
    this.#attempts = NO_ATTEMPTS
    this.touch()
    this.#changes.emit(this.status())
    await this.#context.store.meta.set(STATE_META_KEY, NO_ATTEMPTS)
  }

  /** Every check of a PIN uses this function, so that all attempts are counted. */
  async #guess(pin: string): Promise<boolean> {
    const now = this.#context.clock()
    if (isBackingOff(this.#attempts, now)) return false
    if (await verifies(this.#context.crypto, pin, this.#verifier())) return true
    await this.#keepAttempts(afterWrongGuess(this.#attempts, now))
    return false
  }

  async #keepAttempts(attempts: Attempts): Promise<void> {
    this.#attempts = attempts
    try {
      await this.#context.store.meta.set(STATE_META_KEY, attempts)
    } finally {
      // Even if saving fails because the disk is full, the windows must be told.
      this.#changes.emit(this.status())
    }
  }

  /** 0 if there is nothing to lock. */
  #idleMinutes(): number {
    return this.#isClosed || this.#locked || !this.hasPin() ? 0 : this.#settings.get()['security.autoLockMinutes']
  }

  #stopIdleTimer(): void {
    clearTimeout(this.#idle?.timer)
    this.#idle = undefined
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
