import type { AccountStatus } from '#core-model/account/account-records'
import type { SyncState } from '#core-model/account/sync-records'
import { Emitter } from '#core-model/emitter'
import { internalError } from '#core-model/errors'
import { createLogger } from '#core-model/logger'
import { createAccountService } from './account.ts'
import type { ServiceContext } from '../context.ts'
import { heldVaultIds } from '../vaults/vault-rules.ts'
import type { FolderSyncFactory, FolderSyncPort, SyncFactory, SyncGuard, SyncPort } from './sync-ports.ts'

const logger = createLogger('core-services')

/** The account has ended on this device, without the person signing out here. */
export interface AccountEvent {
  status: AccountStatus
  reason: 'device-revoked'
  code: string
}

export interface SyncSummary {
  serverUrl: string | null
  deviceName: string | null
  deviceCount: number | null
  items: number
}

/** The state before the first sync. */
const AT_REST: SyncState = { status: 'idle', pending: 0 }

interface Profile {
  context: ServiceContext
  guard: SyncGuard
  sync: SyncFactory | undefined
  folderSync: FolderSyncFactory
  readPolicies(): Promise<void>
  /** Called when sync has converted the account's data into local data. */
  readEverything(): Promise<void>
  /** Called when the records of a vault appear or disappear without being changed. */
  onVisibilityChange(): void
}

/** Decides when account sync and folder sync run: the first while an account is signed in, the second otherwise. */
export class AccountLink {
  readonly account
  readonly folderSync: FolderSyncPort
  readonly #profile: Profile
  readonly #events = new Emitter<[AccountEvent]>(logger.warn, 'account event listener failed')
  readonly #ends = new Emitter<[code: string | null]>(logger.warn, 'account end listener failed')
  readonly #changes = new Emitter(logger.warn, 'account listener failed')
  readonly #states = new Emitter<[SyncState]>(logger.warn, 'sync state listener failed')
  #port: SyncPort | undefined
  #stopListening: (() => void) | undefined
  #syncState = AT_REST
  #held = new Set<string>()
  #isActive = false
  #isLoggingOut = false
  #isResetting = false

  constructor(profile: Profile) {
    this.#profile = profile
    const facade = createAccountService({
      port: () => this.#port?.account ?? null,
      onSignedIn: async () => {
        await this.startSync()
        this.#changes.emit()
      },
      onSignedOut: () => this.#afterAccountEnded(null),
    })
    const { logout, resetAccount } = facade
    this.account = Object.assign(facade, {
      logout: () => this.#logout(logout),
      resetAccount: (currentPassword?: string) => this.#reset(() => resetAccount(currentPassword)),
      onAccountEvent: (listener: (event: AccountEvent) => void) => this.#events.on(listener),
    })
    const { context, guard } = profile
    const signedIn = async () => (await this.account.status()).mode === 'account'
    this.folderSync = profile.folderSync({ ...context, guard, signedIn })
    this.folderSync.onState((state) => !this.#isActive && this.#tellState(state))
  }

  /** Null while account sync does not run. */
  get sync(): SyncPort | null {
    return (this.#isActive && this.#port) || null
  }

  get syncState(): SyncState {
    return this.#syncState
  }

  /** Called whenever an account has ended on this device. The code is null if the person signed out here. */
  onAccountEnded(listener: (code: string | null) => void): () => void {
    return this.#ends.on(listener)
  }

  /** Called when another account is signed in, or none, and when the account may have new keys. */
  onAccountChange(listener: () => void): () => void {
    return this.#changes.on(listener)
  }

  onSyncState(listener: (state: SyncState) => void): () => void {
    return this.#states.on(listener)
  }

  async open(): Promise<void> {
    this.#held = await heldVaultIds(this.#profile.context)
    this.#createPort()
    // Must come after the port is set: without it, the policies of every team would count as unavailable.
    await this.#profile.readPolicies()
    await this.folderSync.init()
    // Even if the password was changed on another device: this one may have been removed from the account as well.
    if ((await this.account.status()).mode === 'account') await this.startSync()
  }

  async startSync(): Promise<void> {
    if (!this.#port || this.#isActive) return
    this.#isActive = true
    this.#port.start()
    await this.folderSync.follow()
  }

  async handleAccountEnded(code = 'DEVICE_REVOKED'): Promise<void> {
    // Sync also reports the end when the person signs out, which is handled in `logout`.
    if (this.#isLoggingOut) return
    await this.#afterAccountEnded(code)
    this.#events.emit({ status: { mode: 'local', locked: false }, reason: 'device-revoked', code })
  }

  async summary(): Promise<SyncSummary> {
    const { store } = this.#profile.context
    const { mode, serverUrl = null } = await this.account.status()
    const synced = new Set((await store.listVaults()).filter(({ kind }) => kind !== 'local').map(({ id }) => id))
    const items = (await store.listItems()).filter(({ vaultId, localOnly }) => synced.has(vaultId) && !localOnly).length
    const devices =
      mode === 'account'
        ? await this.account['devices.list']().catch((error: unknown) => {
            logger.warn('device list unavailable for the sync summary', { error })
          })
        : undefined
    const deviceName = devices?.find(({ current }) => current)?.name ?? null
    return { serverUrl, deviceName, deviceCount: devices?.length ?? null, items }
  }

  async close(): Promise<void> {
    const { sync } = this
    this.#isActive = false
    this.#stopListening?.()
    await sync?.stop()
    await this.folderSync.close()
  }

  #createPort(): void {
    const { context, guard, sync } = this.#profile
    this.#stopListening?.()
    this.#port = sync?.({
      ...context,
      guard,
      onWipe: (code) => this.handleAccountEnded(code),
      whileSigningIn: async (step) => {
        await this.folderSync.pause()
        try {
          return await step()
        } finally {
          await this.folderSync.follow()
        }
      },
    })
    this.#stopListening = this.#port?.on('state', (state) => {
      this.#tellState(state)
      this.#profile.readPolicies().catch((error: unknown) => logger.warn('team policies not read', { error }))
      this.#compareHeld().catch((error: unknown) => logger.warn('held vaults not read', { error }))
    })
  }

  async #compareHeld(): Promise<void> {
    const held = await heldVaultIds(this.#profile.context)
    if (held.symmetricDifference(this.#held).size === 0) return
    this.#held = held
    this.#profile.onVisibilityChange()
  }

  #tellState(state: SyncState): void {
    this.#syncState = state
    this.#states.emit(state)
  }

  async #logout(logout: () => Promise<void>): Promise<void> {
    this.#isLoggingOut = true
    try {
      await this.#profile.guard.snapshot('sign-out').catch((error: unknown) => {
        logger.error('no snapshot before signing out', { error })
      })
      await logout()
    } finally {
      this.#isLoggingOut = false
    }
  }

  async #reset(reset: () => Promise<void>): Promise<void> {
    // Each reset creates new keys. After two at the same time, the server and this device could have different ones.
    if (this.#isResetting) throw internalError('CONFLICT', 'The account is being reset already')
    this.#isResetting = true
    try {
      await this.#profile.guard.snapshot('reset')
      await reset()
    } finally {
      this.#isResetting = false
      this.#changes.emit()
    }
  }

  /** Nothing is deleted: the profile continues without an account, with all its data. */
  async #afterAccountEnded(code: string | null): Promise<void> {
    this.#isActive = false
    await this.#port?.stop()
    this.#createPort()
    await this.#profile.readPolicies()
    await this.#profile.readEverything()
    this.#tellState(AT_REST)
    this.#ends.emit(code)
    this.#changes.emit()
    // Comes last, because the listeners clear everything that was reported about the account, and this error must stay.
    if (code !== null) this.#tellState({ status: 'error', error: code, pending: 0 })
    await this.folderSync.follow()
  }
}
