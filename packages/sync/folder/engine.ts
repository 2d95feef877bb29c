import { setTimeout as sleep } from 'node:timers/promises'
import type { FolderSyncStatus, HeldDeletions, SyncReport, SyncState } from '#core-model/account/sync-records'
import { fromB64 } from '#core-model/bytes'
import { Emitter } from '#core-model/emitter'
import { internalError } from '#core-model/errors'
import { MINUTE_MS } from '#core-model/expiry'
import { createLogger } from '#core-model/logger'
import type { Vault } from '#core-model/records/entities'
import { HISTORY_TYPES } from '#core-model/records/history'
import type { Settings } from '#core-model/settings/settings'
import { TaskQueue } from '#core-model/task-queue'
import type { CryptoProvider } from '#crypto/provider'
import type { SyncGuard } from '#services/account/sync-ports'
import type { Store } from '#store/store'
import { toVelmarchError } from '../client/errors.ts'
import { SessionKeys } from '../client/session-keys.ts'
import type { EngineContext } from '../items/context.ts'
import { heldSummary, resolveHeld } from '../items/held.ts'
import { addError, emptyReport } from '../items/report.ts'
import { syncItems } from '../items/run.ts'
import { FolderAnswers } from './answers.ts'
import { FOLDER_KEY_VERSION } from './data-file.ts'
import type { FolderIo } from './folder-io.ts'
import { SharedFolder } from './shared-folder.ts'
import { type FolderState, saveState } from './state.ts'
import { tidyFolder, type UpkeepTiming } from './upkeep.ts'

const logger = createLogger('core-sync')

const OFF = 'FOLDER_SYNC_OFF'
/** Temporary problems with the folder: another run may succeed. */
const PASSING: ReadonlySet<string> = new Set(['FOLDER_UNAVAILABLE', 'FOLDER_BUSY'])

/**
 * Items per pull or push. Each push writes a file and saves what it sent, so with an account's batches of 500 a large
 * library takes twice as long. Much larger batches block the event loop.
 */
const BATCH = 2000

/** Clocks that differ by less are no reason for a warning. */
const CLOCK_AHEAD_MS = 5 * MINUTE_MS

/** A disconnected network share can block a run for minutes, but must not delay quitting. */
const LONGEST_STOP_MS = 5000

export interface FolderEngineOptions {
  store: Store
  crypto: CryptoProvider
  io: FolderIo
  settings: () => Settings
  guard?: SyncGuard | undefined
  clock: () => number
  timing?: Partial<FolderTiming> | undefined
}

export interface FolderTiming extends UpkeepTiming {
  /** 0 turns polling off. */
  pollIntervalMs: number
  /** The delay between a local change and the run that pushes it. */
  pushDelayMs: number
}

const TIMING: FolderTiming = {
  pollIntervalMs: 30_000,
  pushDelayMs: 500,
  compactAfter: 16,
  removeAfterMs: 3_600_000,
  seenEveryMs: 900_000,
}

type View = Pick<FolderSyncStatus, 'items' | 'lastReadAt' | 'lastWriteAt' | 'devices' | 'problems'>

/** Syncs one local vault with a shared folder. */
export class FolderSyncEngine {
  readonly #options: FolderEngineOptions
  readonly #timing: FolderTiming
  readonly #folder: SharedFolder
  readonly #answers: FolderAnswers
  readonly #session: SessionKeys
  readonly #runs = new TaskQueue()
  readonly #states = new Emitter<[SyncState]>(logger.warn, 'folder sync state listener failed')
  #state: SyncState = { status: 'idle', pending: 0 }
  #next: Promise<SyncReport> | undefined
  #stopListening: (() => void) | undefined
  #poll: NodeJS.Timeout | undefined
  #push: NodeJS.Timeout | undefined
  #isDisposed = false

  constructor(options: FolderEngineOptions, state: FolderState) {
    this.#options = options
    this.#timing = { ...TIMING, ...options.timing }
    this.#folder = new SharedFolder(options, state)
    if (state.lastReadAt) this.#state.lastSyncAt = state.lastReadAt
    this.#answers = new FolderAnswers(this.#folder, options.store)
    const ring = new Map([[FOLDER_KEY_VERSION, fromB64(state.key)]])
    this.#session = new SessionKeys({
      getVaultKeys: async (vaultId) => (vaultId === state.vaultId ? ring : new Map()),
      putVaultKey: refuseKey,
      deleteVaultKey: refuseKey,
    })
  }

  get state(): SyncState {
    return { ...this.#state }
  }

  /** The content of the folder when it was last read. */
  get view(): View {
    const { view, state } = this.#folder
    const heads = [...(view?.heads.values() ?? [])]
    return {
      items: heads.filter(({ d }) => !d).length,
      lastReadAt: state.lastReadAt,
      lastWriteAt: state.lastWriteAt,
      devices: (view?.devices ?? []).map((device) => {
        // The files may stay the same for days, so what they say is compared with the time of today.
        const ahead = Math.max(device.lastWriteAt ?? 0, device.lastReadAt ?? 0) - this.#options.clock()
        const clockAheadMs = ahead > CLOCK_AHEAD_MS ? ahead : null
        return { ...device, current: device.id === state.deviceId, clockAheadMs }
      }),
      problems: view?.problems ?? { partial: 0, unreadable: 0, duplicates: 0, keyFiles: 0 },
    }
  }

  onState(listener: (state: SyncState) => void): () => void {
    return this.#states.on((state) => listener({ ...state }))
  }

  /** Starts with a run. */
  start(): void {
    if (this.#isDisposed || this.#stopListening) return
    const { pollIntervalMs } = this.#timing
    this.#stopListening = this.#options.store.onChange(() => this.#pushSoon())
    if (pollIntervalMs > 0) this.#poll = setInterval(() => void this.syncNow(), pollIntervalMs).unref()
    void this.syncNow()
  }

  /** Stops for good. A run in progress makes no further changes here, and is awaited for a limited time. */
  async dispose(): Promise<void> {
    this.#isDisposed = true
    this.#stopListening?.()
    this.#stopListening = undefined
    clearInterval(this.#poll)
    clearTimeout(this.#push)
    await Promise.race([this.#runs.settled(), sleep(LONGEST_STOP_MS, undefined, { ref: false })])
  }

  /** Never rejects. Calls during a run share the next one. */
  syncNow(): Promise<SyncReport> {
    this.#next ??= this.#runs.run(() => {
      this.#next = undefined
      return this.#run()
    })
    return this.#next
  }

  heldDeletions(): Promise<HeldDeletions | undefined> {
    return heldSummary(this.#options.store)
  }

  async resolveHeld(choice: 'apply' | 'keep'): Promise<void> {
    await resolveHeld(this.#contextFor(emptyReport()), choice)
    this.#emit({ status: this.#state.status, held: undefined })
    if (this.#stopListening) void this.syncNow()
  }

  async #run(): Promise<SyncReport> {
    const report = emptyReport()
    if (this.#isDisposed) {
      addError(report, OFF)
      return report
    }
    this.#emit({ status: 'syncing' })
    try {
      const hasMore = await this.#exchange(report)
      if (hasMore && this.#stopListening) void this.syncNow()
    } catch (error) {
      const { code } = toVelmarchError(error)
      addError(report, code)
      if (!this.#isDisposed) {
        logger.warn('folder sync failed', { code, error })
        const pending = await this.#pendingCount().catch(() => 0)
        this.#emit({ status: PASSING.has(code) ? 'offline' : 'error', error: code, pending })
      }
    }
    return report
  }

  /** Returns whether more changes are waiting to be pushed. */
  async #exchange(report: SyncReport): Promise<boolean> {
    const context = this.#contextFor(report)
    if ((await context.openVaults()).length === 0) throw internalError('NOT_FOUND', 'The folder vault is gone')
    await this.#answers.queueLost(context)
    const hasMore = await syncItems(context, report)
    await tidyFolder(this.#folder, this.#timing, () => context.write((store) => this.#save(store)))
    const [pending, held] = [await this.#pendingCount(), await this.heldDeletions()]
    if (!this.#isDisposed) this.#emit({ status: 'idle', lastSyncAt: this.#options.clock(), pending, held })
    return hasMore
  }

  #contextFor(report: SyncReport): EngineContext {
    const { store, crypto, guard, clock, settings } = this.#options
    const { vaultId, deviceId } = this.#folder.state
    const vaults = async (): Promise<Vault[]> => {
      const vault = (await store.listVaults()).find(({ id }) => id === vaultId)
      // The folder belongs to the person, so it follows the rules of a personal vault for what may leave the device.
      return vault ? [{ ...vault, kind: 'personal', permission: 'owner' }] : []
    }
    const context: EngineContext = {
      store,
      crypto,
      guard,
      clock,
      session: this.#session,
      source: sourceOf(deviceId),
      isNumberedInOrder: false,
      pullLimit: BATCH,
      pushBatch: BATCH,
      api: {
        'sync.pull': ({ body }) => this.#answers.pull(context, body, report),
        'sync.push': ({ body }) => this.#answers.push(context, body),
      },
      write: (body) =>
        store.transaction(async (inner) => {
          if (this.#isDisposed) throw internalError(OFF, 'Folder sync is off')
          const result = await body(inner)
          await this.#answers.noteDelivered(inner)
          return result
        }),
      syncCredentials: () => settings()['sync.syncCredentials'],
      // The folder has no place for the content of logs.
      syncLogs: () => false,
      openVaults: vaults,
      syncedVaults: async () => new Map((await vaults()).map((vault) => [vault.id, vault])),
      teamPolicy: () => [],
      mayAddHosts: () => true,
      mayCopyOut: () => true,
      refreshVaults: async () => {},
      dropLogContent: async () => {},
    }
    return context
  }

  #save(store: Store): Promise<void> {
    return saveState(store, this.#folder.state)
  }

  #pendingCount(): Promise<number> {
    return this.#options.store.outbox.count([this.#folder.state.vaultId], { types: HISTORY_TYPES })
  }

  /** Changes that follow within the delay are pushed in the same run. */
  #pushSoon(): void {
    const run = async () => {
      this.#push = undefined
      if ((await this.#pendingCount()) > 0) await this.syncNow()
    }
    this.#push ??= setTimeout(() => {
      run().catch((error: unknown) => logger.warn('scheduled push failed', { error }))
    }, this.#timing.pushDelayMs).unref()
  }

  /** Omitted fields keep their values, except for `error`. */
  #emit(change: Partial<SyncState> & Pick<SyncState, 'status'>): void {
    const { error: _, ...before } = this.#state
    const next: SyncState = { ...before, ...change }
    if (!next.held) delete next.held
    this.#state = next
    this.#states.emit(next)
  }
}

/**
 * Includes the device id, which is new each time that folder sync is turned on. All items are then compared with the
 * folder.
 */
export const sourceOf = (deviceId: string): string => `folder:${deviceId}`

async function refuseKey(): Promise<never> {
  throw new Error('The folder has one key, which stays')
}
