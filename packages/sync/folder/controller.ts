/*
 * Decides whether a profile syncs with a folder, and creates or disposes of the engine that does
 * the work. The stored state says that sync is turned on, while the engine exists only as long as
 * it may run, so a paused profile has the first without the second. Steps that change either go
 * through one queue. What the engine emits is passed on to listeners here, so they stay subscribed
 * when one engine replaces another.
 */
import { errorWithText } from '#core-model/error-text'
import type { FolderSyncStatus, SyncReport, SyncState } from '#core-model/account/sync-records'
import { Emitter } from '#core-model/emitter'
import { internalError } from '#core-model/errors'
import { createLogger } from '#core-model/logger'
import { TaskQueue } from '#core-model/task-queue'
import { KDF_MODERATE, type KdfCost } from '#crypto/kdf'
import type { FolderInspection, FolderSyncFactory, FolderSyncPort } from '#services/account/sync-ports'
import { emptyReport } from '../items/report.ts'
import { FolderSyncEngine, type FolderTiming } from './engine.ts'
import type { FolderIo } from './folder-io.ts'
import { createFolderSync, inspectFolder, joinFolderSync, leaveFolderSync } from './setup.ts'
import { type FolderState, readState } from './state.ts'

const logger = createLogger('core-sync')

const OFF = 'FOLDER_SYNC_OFF'

export interface FolderSyncOptions {
  openFolder: (location: string) => FolderIo
  deviceName: string
  kdfCost?: KdfCost | undefined
  clock?: (() => number) | undefined
  timing?: Partial<FolderTiming> | undefined
}

type ProfilePart = Parameters<FolderSyncFactory>[0]

/** Creates folder sync for profiles. Each profile has its own instance. */
export const createFolderSyncPort =
  (options: FolderSyncOptions): FolderSyncFactory =>
  (profile) =>
    new FolderSyncController({ ...options, ...profile })

/** Turns folder sync on and off for one profile. It stays off while an account is signed in. */
export class FolderSyncController implements FolderSyncPort {
  readonly #options: FolderSyncOptions & ProfilePart
  readonly #clock: () => number
  /** Turning sync on and off, one after the other. Does not wait for runs of the engine. */
  readonly #steps = new TaskQueue()
  readonly #states = new Emitter<[SyncState]>(logger.warn, 'folder sync state listener failed')
  readonly #statuses = new Emitter<[FolderSyncStatus]>(logger.warn, 'folder sync status listener failed')
  #engine: FolderSyncEngine | undefined
  /**
   * Kept during a pause, so that follow() can start a new engine from it. Undefined means that
   * sync is off.
   */
  #state: FolderState | undefined
  #isBlocked = false
  #isClosed = false

  constructor(options: FolderSyncOptions & ProfilePart) {
    this.#options = options
    this.#clock = options.clock ?? Date.now
  }

  /**
   * False during a pause, whereas `enabled` in status() stays true.
   */
  get isOn(): boolean {
    return this.#engine !== undefined
  }

  /**
   * Needed before enable(): until the stored state is read, an existing setup goes unnoticed and
   * would be set up again.
   */
  init(): Promise<void> {
    return this.#steps.run(async () => {
      this.#state = await readState(this.#options.store)
      await this.#follow()
    })
  }

  follow(): Promise<void> {
    return this.#steps.run(() => this.#follow())
  }

  pause(): Promise<void> {
    return this.#steps.run(() => this.#stopEngine())
  }

  close(): Promise<void> {
    // Set before the queue is entered, so an enable() still in progress no longer starts an
    // engine.
    this.#isClosed = true
    return this.pause()
  }

  status(): FolderSyncStatus {
    const state = this.#state
    const problems = { partial: 0, unreadable: 0, duplicates: 0, keyFiles: 0 }
    return {
      enabled: state !== undefined,
      blockedByAccount: this.#isBlocked,
      label: state?.label ?? null,
      state: this.#engine?.state ?? null,
      ...(this.#engine?.view ?? {
        items: 0,
        lastReadAt: state?.lastReadAt ?? null,
        lastWriteAt: state?.lastWriteAt ?? null,
        devices: [],
        problems,
      }),
    }
  }

  inspect(location: string): Promise<FolderInspection> {
    return inspectFolder(this.#options.openFolder(location))
  }

  async enable(input: { location: string; label: string; passphrase: string }): Promise<FolderSyncStatus> {
    const engine = await this.#steps.run(async () => {
      const { store, crypto, deviceName, openFolder, kdfCost = KDF_MODERATE } = this.#options
      if (await this.#options.signedIn()) throw errorWithText('FOLDER_SYNC_SIGNED_IN')
      if (this.#state) throw errorWithText('CONFLICT_folderSync')
      const io = openFolder(input.location)
      // Looked at within the step, since the folder may have changed after an earlier inspect().
      const { joins } = await inspectFolder(io)
      const setUp = joins ? joinFolderSync : createFolderSync
      this.#state = await setUp({ ...input, io, store, crypto, deviceName, kdfCost, clock: this.#clock })
      logger.info('folder sync turned on', { joined: joins })
      // Asks for the account again, as one may have signed in during the setup. The new state is
      // then removed and there is no engine to return.
      await this.#follow()
      return this.#engine
    })
    // Awaited outside the queue, so that a long first run does not hold up disable(). A failed run
    // does not reject, but shows in the returned status.
    await engine?.syncNow()
    return this.status()
  }

  disable(): Promise<void> {
    return this.#steps.run(() => this.#disable())
  }

  async syncNow(): Promise<SyncReport> {
    return this.#engine?.syncNow() ?? { ...emptyReport(), errors: [OFF] }
  }

  async resolveHeld(choice: 'apply' | 'keep'): Promise<void> {
    if (!this.#engine) throw internalError(OFF, 'Folder sync is off')
    await this.#engine.resolveHeld(choice)
  }

  onState(listener: (state: SyncState) => void): () => void {
    return this.#states.on(listener)
  }

  onStatus(listener: (status: FolderSyncStatus) => void): () => void {
    return this.#statuses.on(listener)
  }

  /**
   * Must be called within a step. It uses #disable() because disable() would queue behind the
   * current step, which would then wait for itself.
   */
  async #follow(): Promise<void> {
    this.#isBlocked = await this.#options.signedIn()
    if (this.#isBlocked && this.#state) {
      logger.info('folder sync turned off: an account signed in')
      return this.#disable()
    }
    if (this.#state && !this.#engine && !this.#isClosed) this.#startEngine(this.#state)
    this.#tellStatus()
  }

  async #disable(): Promise<void> {
    // Comes first: once disposed, the engine's transactions throw, so a run that outlasts the wait
    // cannot save the folder state again.
    await this.#stopEngine()
    await leaveFolderSync(this.#options.store)
    this.#state = undefined
    // A disposed engine can leave `syncing` as its last state, because it skips the final one.
    // Listeners would keep showing it.
    this.#states.emit({ status: 'idle', pending: 0 })
    logger.info('folder sync turned off')
    this.#tellStatus()
  }

  #startEngine(state: FolderState): void {
    const { openFolder } = this.#options
    const engine = new FolderSyncEngine({ ...this.#options, clock: this.#clock, io: openFolder(state.location) }, state)
    this.#engine = engine
    // Subscribed before start(), which begins the first run. A run that goes from `syncing` to
    // `idle` emits two states but one status.
    engine.onState((now) => {
      this.#states.emit(now)
      if (now.status !== 'syncing') this.#tellStatus()
    })
    engine.start()
  }

  async #stopEngine(): Promise<void> {
    const engine = this.#engine
    // Cleared before the wait, so that syncNow() reports sync as off while the last run ends.
    this.#engine = undefined
    await engine?.dispose()
  }

  #tellStatus(): void {
    this.#statuses.emit(this.status())
  }
}
