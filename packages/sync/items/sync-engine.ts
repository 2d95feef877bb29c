/*
 * Keeps one account's vaults in step with the server by putting sync runs into a queue. Local
 * changes, server messages about changes, a poll interval and due dates of team access lead to
 * `syncNow`, mostly through named timers. A run refreshes the vault list, exchanges items, uploads
 * logs and publishes a new state. A failure becomes an error code, which decides between retrying
 * later, waiting for the password and ending the account. Timers and follow-up runs need `start`;
 * `stop` can be undone by another `start`, but `dispose` is final.
 */
import type { SyncReport, SyncState } from '#core-model/account/sync-records'
import type { WsMessage } from '#contract/api/realtime'
import { toB64U } from '#core-model/bytes'
import { Emitter } from '#core-model/emitter'
import { internalError, type VelmarchError } from '#core-model/errors'
import { MINUTE_MS } from '#core-model/expiry'
import { createLogger } from '#core-model/logger'
import { HISTORY_TYPES } from '#core-model/records/history'
import { TaskQueue } from '#core-model/task-queue'
import type { PresenceMessage } from '#services/account/sync-ports'
import { NETWORK, toVelmarchError } from '../client/errors.ts'
import { nextCheckpoint } from '../team-trust/checkpoint.ts'
import { appliedPolicy, mayAddHosts, mayCopyOut, nextPolicyChange } from '../team-trust/device-policy.ts'
import { nextEnd, openFromDevice } from '../team-trust/gate.ts'
import { TrustState } from '../team-trust/state.ts'
import { countAttention, viewTeams } from '../team-trust/views.ts'
import { closedVaults } from './closed-vaults.ts'
import type { EngineContext, EngineOptions, EngineTiming, SyncEngine } from './context.ts'
import { detachAccount } from './detach.ts'
import { heldSummary, resolveHeld } from './held.ts'
import { dropLogChunks, LogChunks, requeueWithheldLogs } from './log-chunks.ts'
import { quarantined, SYNC_ROLLBACK } from './quarantine.ts'
import { RealtimeListener } from './realtime.ts'
import { refusedChanges } from './refused.ts'
import { addError, emptyReport } from './report.ts'
import { syncItems } from './run.ts'
import { isSyncedVault, NO_PERSONAL_KEY, VaultList } from './vault-list.ts'

const logger = createLogger('core-sync')

/** The server's error codes for an account that has ended on this device. */
const WIPE_CODES: ReadonlySet<string> = new Set(['DEVICE_REVOKED', 'ACCOUNT_DELETED'])
const PASSWORD_CHANGED = 'PASSWORD_CHANGED'
/** Sessions never expire, so a server that does not know one was restored from a backup, or has lost everything. */
const UNKNOWN_SESSION = 'UNAUTHORIZED'
/**
 * Set by `#reasonOf` in place of UNAUTHORIZED when the server turns out not to know the account
 * either.
 */
const UNKNOWN_ACCOUNT = 'ACCOUNT_UNKNOWN'
/** Entering the password starts a new session. */
const ASKS_FOR_PASSWORD: ReadonlySet<string> = new Set([
  PASSWORD_CHANGED,
  UNKNOWN_SESSION,
  UNKNOWN_ACCOUNT,
  NO_PERSONAL_KEY,
])
const CERTIFICATE_EXPIRED = 'CERTIFICATE_EXPIRED'
/**
 * Goes into the report of a run that begins after `dispose`, and is thrown by writes that come too
 * late.
 */
const ENDED = 'NOT_SIGNED_IN'
/** Where the time of the last sync is stored, but not after every run. */
const LAST_SYNC = 'sync.last'
const LAST_SYNC_STEP_MS = 5 * MINUTE_MS
/** Node.js turns a longer timeout into 1 ms. */
const LONGEST_TIMER_MS = 2 ** 31 - 1

/**
 * Defaults that `options.timing` overrides field by field. A `pollIntervalMs` of 0 turns polling
 * off.
 */
const TIMING: EngineTiming = {
  pollIntervalMs: 60_000,
  pushDelayMs: 100,
  pushIntervalMs: 1000,
  pullDelayMs: 50,
  vaultRefreshMs: 60_000,
  minBackoffMs: 1000,
  maxBackoffMs: 30_000,
  pullLimit: 1000,
  pushBatch: 500,
}

export const createSyncEngine = (options: EngineOptions): SyncEngine => new AccountSync(options)

/**
 * At most one timer runs per name, so a name also serves to merge requests of the same kind.
 */
type TimerName = 'push' | 'pull' | 'poll' | 'accessEnd' | 'checkpoint' | 'policy'

class AccountSync implements SyncEngine {
  readonly trust: TrustState
  readonly #options: EngineOptions
  readonly #timing: EngineTiming
  readonly #context: EngineContext
  readonly #vaults: VaultList
  readonly #logs: LogChunks
  readonly #realtime: RealtimeListener | undefined
  /**
   * Runs wait here for their turn, while `#next` makes sure that requests do not pile up behind a
   * waiting run.
   */
  readonly #runs = new TaskQueue()
  readonly #timers = new Map<TimerName, NodeJS.Timeout>()
  readonly #states = new Emitter<[SyncState]>(logger.warn, 'sync state listener failed')
  readonly #presence = new Emitter<[PresenceMessage]>(logger.warn, 'presence listener failed')
  readonly #opened = new Emitter(logger.warn, 'realtime listener failed')
  #state: SyncState = { status: 'idle', pending: 0 }
  #first: Promise<SyncReport> | undefined
  /**
   * The run that is queued but has not begun; undefined as soon as it begins.
   */
  #next: Promise<SyncReport> | undefined
  #stopListening: (() => void) | undefined
  /**
   * Is not reset once it is set, so an ended account needs a new engine.
   */
  #isDisposed = false
  #isLive = false
  /** By `performance.now`: if the clock was set back, the next push would wait for the difference. */
  #lastAutoPushAt = -Infinity
  /**
   * Starts at 0, so the first successful run stores its time whatever the stored value is.
   */
  #notedSyncAt = 0

  constructor(options: EngineOptions) {
    const { store, crypto, api, session, settings, guard, realtime, clock = Date.now } = options
    this.#options = options
    this.#timing = { ...TIMING, ...options.timing }
    this.trust = new TrustState({
      store,
      crypto,
      api,
      session,
      clock,
      serverUrl: options.serverUrl,
      deviceId: options.deviceId,
      appVersion: options.appVersion,
      // Reads the settings at each call, so a changed app lock counts without a new engine.
      deviceGate: () => ({ appLock: settings()['security.appLock'].enabled }),
      live: () => this.#isLive,
    })
    this.#context = {
      store,
      crypto,
      api,
      session,
      guard,
      clock,
      source: 'account',
      isNumberedInOrder: true,
      pullLimit: this.#timing.pullLimit,
      pushBatch: this.#timing.pushBatch,
      // Items are written through this function, which is what lets `dispose` cut off a run in
      // progress.
      write: (body) =>
        store.transaction((inner) => {
          // Checked inside the transaction, because the account may end between the call and the
          // moment at which the transaction begins. Throwing here keeps `body` from running.
          if (this.#isDisposed) throw internalError(ENDED, 'The account has ended on this device')
          return body(inner)
        }),
      syncCredentials: () => settings()['sync.syncCredentials'],
      syncLogs: () => settings()['sync.syncLogs'],
      // `#vaults` is looked up only when this is called: the list needs the context for its own
      // creation and does not exist yet.
      openVaults: () => this.#vaults.open(),
      syncedVaults: async () =>
        new Map((await store.listVaults()).filter(isSyncedVault).map((vault) => [vault.id, vault])),
      teamPolicy: (teamId) => appliedPolicy(this.trust, teamId),
      mayAddHosts: (teamId) => mayAddHosts(this.trust, teamId),
      mayCopyOut: (teamId) => mayCopyOut(this.trust, teamId),
      refreshVaults: (report) => this.#vaults.refresh(report),
      dropLogContent: dropLogChunks,
    }
    this.#vaults = new VaultList({
      context: this.#context,
      api,
      trust: this.trust,
      refreshMs: this.#timing.vaultRefreshMs,
      // New trust data can move every due date, so the timers are set again before the caller's
      // own hook runs.
      afterTrustRefresh: async (vaults) => {
        this.#awaitTeams()
        await options.afterTrustRefresh?.(vaults)
      },
    })
    this.#logs = new LogChunks(this.#context, api)
    this.#realtime =
      realtime &&
      new RealtimeListener(
        realtime,
        {
          // Messages sent while the connection was down are not assumed to arrive later. The vault
          // list therefore counts as outdated, and a pull follows without the usual delay.
          onOpen: () => {
            this.#isLive = true
            this.markVaultsStale()
            this.#pullAfter(0)
            this.#opened.emit()
          },
          onMessage: (message) => this.#handleMessage(message),
          onClose: () => (this.#isLive = false),
        },
        this.#timing,
      )
  }

  get state(): SyncState {
    // A copy, so that a caller who changes the object does not alter the engine's state. `onState`
    // does the same for each listener.
    return { ...this.#state }
  }

  get first(): Promise<SyncReport> | undefined {
    return this.#first
  }

  start(): void {
    // A second call without `stop` in between does nothing, so listeners and the poll timer exist
    // once.
    if (this.#isDisposed || this.#isStarted) return
    const { store, session } = this.#options
    const { pollIntervalMs } = this.#timing
    // Comes first because `#isStarted` is derived from this field, and `#after` sets no timer
    // before that.
    this.#stopListening = store.onChange(() => this.#pushSoon())
    // With a password awaited, the connection is left closed until `#resumeSession` has found the
    // session valid.
    if (!session.needsPassword) this.#realtime?.start()
    // `unref` keeps the poll from holding the process open.
    if (pollIntervalMs > 0) this.#timers.set('poll', setInterval(() => void this.syncNow(), pollIntervalMs).unref())
    this.#showLastSync().catch((error: unknown) => logger.warn('time of the last sync not read', { error }))
    this.#first = this.syncNow()
    this.#openTeams().catch((error: unknown) => logger.warn('teams not read', { code: toVelmarchError(error).code }))
  }

  /**
   * Does not interrupt a run in progress; that run finishes, but no longer queues a follow-up.
   */
  stop(): void {
    this.#stopListening?.()
    this.#stopListening = undefined
    this.#realtime?.stop()
    this.#isLive = false
    // The poll is an interval in the same map; `clearTimeout` cancels both kinds in Node.js.
    for (const timer of this.#timers.values()) clearTimeout(timer)
    this.#timers.clear()
  }

  dispose(): void {
    this.stop()
    this.#isDisposed = true
  }

  syncNow(): Promise<SyncReport> {
    // Requests made before the queued run begins share its promise. Once it begins, the field is
    // cleared, so a request during a run gets another run: the current one may already have passed
    // the point where it would see the new change. Five calls during one run thus lead to one more
    // run, not five.
    this.#next ??= this.#runs.run(() => {
      this.#next = undefined
      return this.#run()
    })
    return this.#next
  }

  async pendingCount(): Promise<number> {
    const vaults = await this.#context.syncedVaults()
    return this.#options.store.outbox.count([...vaults.keys()], { types: HISTORY_TYPES })
  }

  markVaultsStale(): void {
    this.#vaults.markStale()
  }

  refreshVaults(report?: SyncReport): Promise<void> {
    return this.#vaults.refresh(report)
  }

  async resolveHeld(choice: 'apply' | 'keep'): Promise<void> {
    await resolveHeld(this.#context, choice)
    // The explicit undefined overwrites the old summary, and `#emit` then removes the field.
    this.#emit({ status: this.#state.status, held: undefined })
    if (this.#isStarted) void this.syncNow()
  }

  downloadLog(logId: string, vaultId: string, chunkCount: number): Promise<number> {
    return this.#logs.download(logId, vaultId, chunkCount)
  }

  onState(listener: (state: SyncState) => void): () => void {
    return this.#states.on((state) => listener({ ...state }))
  }

  sendPresence(vaultId: string, entityIds: string[]): boolean {
    const { localIds } = this.#options.store
    // The server and other devices know entities by their original ids, so local ids are
    // translated here and back again in `#handleMessage`.
    const ids = entityIds.map((id) => localIds.original(vaultId, id))
    // False also when the engine was created without a realtime connection.
    return this.#realtime?.send({ type: 'presence', vaultId, entityIds: ids }) ?? false
  }

  onPresence(listener: (message: PresenceMessage) => void): () => void {
    return this.#presence.on(listener)
  }

  onRealtimeOpen(listener: () => void): () => void {
    return this.#opened.on(listener)
  }

  async teamTrust() {
    // Taken before the refresh, so it stands for the moment of the call and not for a later one.
    const { mark } = this.trust.teams
    if (this.#vaults.isStale) await this.#vaults.refresh()
    return viewTeams(this.trust, mark)
  }

  async decide(decision: (trust: TrustState) => Promise<void>): Promise<void> {
    // If the decision rejects, the error goes to the caller and no sync follows.
    await decision(this.trust)
    // Without this, the run could skip the refresh as not yet due, and the decision would take
    // effect only later.
    this.markVaultsStale()
    await this.syncNow()
  }

  removeTeamLocally(teamId: string, onlyGone: boolean): Promise<void> {
    return this.#vaults.removeTeam(teamId, onlyGone)
  }

  get #isStarted(): boolean {
    return this.#stopListening !== undefined
  }

  /**
   * Failures are put into the report instead of rejecting, so callers such as the poll can ignore
   * the promise.
   */
  async #run(): Promise<SyncReport> {
    const report = emptyReport()
    if (this.#isDisposed) {
      addError(report, ENDED)
      return report
    }
    // While the password is awaited, the reason stays in sight.
    if (!this.#options.session.needsPassword) this.#emit({ status: 'syncing' })
    try {
      const hasMore = await this.#exchange(report)
      // One run pushes a limited share. The rest goes into a new run, for which `#next` is free
      // again; after `stop` it waits for the next request.
      if (hasMore && this.#isStarted) void this.syncNow()
    } catch (error) {
      const code = await this.#reasonOf(toVelmarchError(error))
      addError(report, code)
      // Being offline is an ordinary condition and would fill the log with each poll.
      if (code !== NETWORK && !this.#isDisposed) logger.warn('sync failed', { code, error })
      // Handling the failure reads the store and can fail itself. That second code is then
      // reported and shown too.
      await this.#fail(code).catch((failure: unknown) => {
        const { code: worse } = toVelmarchError(failure)
        addError(report, worse)
        logger.warn('sync cycle failed', { code: worse })
        this.#emit({ status: 'error', error: worse })
      })
    }
    return report
  }

  /** Returns whether more changes are waiting to be pushed. */
  async #exchange(report: SyncReport): Promise<boolean> {
    const { store, session } = this.#options
    if (session.needsPassword) await this.#resumeSession(report)
    // Precedes the items, which are exchanged on the basis of the vaults and keys known by then.
    await this.#vaults.refreshWhenDue(report)
    await this.#options.beforeItems?.()
    await requeueWithheldLogs(this.#context)
    const hasMore = await syncItems(this.#context, report)
    await this.#logs.uploadAll(report)
    const counts = {
      pending: await this.pendingCount(),
      held: await heldSummary(store),
      teamsAttention: countAttention(this.trust),
      closedVaults: await closedVaults(store),
      refused: await refusedChanges(store),
      tooLarge: report.tooLarge,
      rolledBack: (await quarantined(store)).filter(({ error }) => error === SYNC_ROLLBACK).length,
    }
    const now = this.#context.clock()
    // The account may have ended during the awaits above, and the final state from `#end` must not
    // be replaced by idle.
    if (!this.#isDisposed) this.#emit({ status: 'idle', lastSyncAt: now, ...counts })
    // With a step of 5 minutes, a sync noted at 10:00 is followed by the next note after 10:05.
    // The absolute difference also covers a clock that was set back, which would otherwise block
    // notes until it caught up.
    if (!this.#isDisposed && Math.abs(now - this.#notedSyncAt) > LAST_SYNC_STEP_MS) {
      this.#notedSyncAt = now
      await store.meta.set(LAST_SYNC, { deviceId: await this.#options.deviceId?.(), at: now })
    }
    return hasMore
  }

  /** Without a connection, the first run since the start has nothing to say about it. */
  async #showLastSync(): Promise<void> {
    // `Object` turns a missing entry into an empty object, so the destructuring yields undefined
    // instead of throwing.
    const { deviceId, at } = Object(await this.#options.store.meta.get(LAST_SYNC))
    // Each login is a device of its own.
    const isSame = deviceId === (await this.#options.deviceId?.())
    // Checked after the awaits, since the first run may have finished meanwhile with a newer time.
    // Passing the whole state also carries over `error`, which `#emit` would drop.
    if (at && isSame && !this.#state.lastSyncAt && !this.#isDisposed) this.#emit({ ...this.#state, lastSyncAt: at })
  }

  /** Goes on without the password if the server knows the session again: it had been started with other data. */
  async #resumeSession(report: SyncReport): Promise<void> {
    const { session, api } = this.#options
    const { boxPk } = await api['users.keys.get']({ params: { id: session.userId! } })
    // If the answer to a reset was lost, the session is still valid, but only the password opens the new keys.
    if (boxPk !== toB64U(session.userKeys!.boxPk)) throw internalError(PASSWORD_CHANGED, 'The account has new keys')
    // Refreshes even if not due: only when this succeeds is the password no longer awaited. If it
    // throws, the session stays as it was.
    await this.#vaults.refresh(report)
    await this.#awaitPassword(false)
    // The connection was not started, or was stopped by `#fail`, while the password was awaited.
    if (this.#isStarted) this.#realtime?.start()
  }

  /** Tells a server that has lost the account from one that only lacks its newest sessions. */
  async #reasonOf({ code, details }: VelmarchError): Promise<string> {
    // Waiting for a connection does not help here: somebody has to do something.
    if (code === NETWORK && Object(details).variant === 'expired') return CERTIFICATE_EXPIRED
    const { isAccountKnown } = this.#options
    if (code !== UNKNOWN_SESSION || !isAccountKnown) return code
    // If the question itself fails, the account counts as known and the original code remains.
    return (await isAccountKnown().catch(() => true)) ? code : UNKNOWN_ACCOUNT
  }

  async #fail(code: string): Promise<void> {
    // The profile was closed during the run, so nobody needs to be told.
    if (this.#isDisposed || code === 'STORE_DRIVER_CLOSED') return
    if (WIPE_CODES.has(code)) return this.#end(code)
    if (ASKS_FOR_PASSWORD.has(code)) {
      // Until the password is entered, the server would refuse this session, so listening ends
      // first.
      this.#realtime?.stop()
      await this.#awaitPassword(true)
    }
    this.#emit({
      status: code === NETWORK ? 'offline' : 'error',
      error: code,
      pending: await this.pendingCount(),
      closedVaults: await closedVaults(this.#options.store),
    })
  }

  /** Ends the account on this device. After this, runs in progress can no longer write. */
  async #end(code: string): Promise<void> {
    if (this.#isDisposed) return
    // Must precede the awaits below: it blocks writes of a running sync, and makes a second call
    // return early when both a message and a run report the same end.
    this.dispose()
    const { store, session, guard, onWipe } = this.#options
    const onSharedVaultRemoved = (vaultId: string) =>
      guard?.vaultAccessLost(vaultId).catch((error: unknown) => {
        logger.error('a vault stays in the snapshots', { vaultId, error })
      })
    // Read before detaching, so the loop below sees the list as it was while the account existed.
    const vaults = await store.listVaults()
    // Works on the store directly, since the context's `write` throws from here on.
    await detachAccount(store, { onSharedVaultRemoved, mayCopyOut: this.#context.mayCopyOut })
    for (const { id, kind } of vaults) if (kind === 'team') guard?.vaultAccessEnded(id)
    session.clear()
    // Still reaches listeners after `dispose`, as `#emit` does not check for it. The undefined
    // fields remove what belonged to the ended account.
    this.#emit({
      status: 'error',
      error: code,
      pending: 0,
      held: undefined,
      closedVaults: undefined,
      refused: undefined,
    })
    await onWipe?.(code)
  }

  async #awaitPassword(needsPassword: boolean): Promise<void> {
    const { session, onNeedsPassword } = this.#options
    // The callback runs on a change only, so polls that keep failing do not ask for the password
    // again and again.
    if (this.#isDisposed || session.needsPassword === needsPassword) return
    session.needsPassword = needsPassword
    await onNeedsPassword?.(needsPassword)
  }

  #handleMessage(message: WsMessage): void {
    if (message.type === 'presence') {
      const { localIds } = this.#options.store
      const { vaultId } = message
      const users = message.users.map(({ userId, entityIds }) => {
        return { userId, entityIds: entityIds.map((id) => localIds.local(vaultId, id)) }
      })
      this.#presence.emit({ ...message, users })
    }
    if (message.type === 'vaults-changed') this.markVaultsStale()
    // Further messages within the delay find the timer running and are covered by the same pull.
    if (message.type === 'vaults-changed' || message.type === 'changed') this.#pullAfter(this.#timing.pullDelayMs)
    if (message.type === 'device-revoked')
      this.#end('DEVICE_REVOKED').catch((error: unknown) => logger.warn('device-revoked wipe failed', { error }))
  }

  #pushSoon(): void {
    const { pushDelayMs, pushIntervalMs } = this.#timing
    // Spaces automatic pushes with the default of 1000 ms: after a push at 10,000, a change at
    // 10,300 waits 700 ms, while one at 12,000 gives -1000 and waits just the 100 ms of
    // `pushDelayMs`.
    const rest = this.#lastAutoPushAt + pushIntervalMs - performance.now()
    this.#after('push', Math.max(pushDelayMs, rest), async () => {
      // A change that leaves nothing to push neither starts a run nor delays the next push.
      if ((await this.pendingCount()) === 0) return
      this.#lastAutoPushAt = performance.now()
      await this.syncNow()
    })
  }

  #pullAfter(delayMs: number): void {
    this.#after('pull', delayMs, () => this.syncNow())
  }

  /** Access to a vault may have expired while the application was closed. */
  async #openTeams(): Promise<void> {
    await openFromDevice(this.trust)
    await this.#vaults.holdEnded()
    this.#awaitTeams()
  }

  /**
   * Schedules the next moment at which an access of this account expires, a relaxed policy takes effect or a team needs
   * a new signature.
   */
  #awaitTeams(): void {
    const { clock } = this.#context
    // Clears the old timer first, because `#after` would otherwise keep it with its outdated due
    // date.
    const waitFor = (name: TimerName, due: number | null, act: () => unknown) => {
      clearTimeout(this.#timers.get(name))
      this.#timers.delete(name)
      // The extra millisecond puts the firing past the due moment. A due date 40 days away is
      // capped to about 24.8 days; firing early only leads to another check.
      if (due !== null) this.#after(name, Math.min(due - clock() + 1, LONGEST_TIMER_MS), act)
    }
    const readAgain = () => {
      this.markVaultsStale()
      return this.syncNow()
    }
    waitFor('accessEnd', nextEnd(this.trust), async () => {
      await this.#vaults.holdEnded()
      // Another access may expire before the server can be reached.
      this.#awaitTeams()
      return readAgain()
    })
    // Listeners read the policies again at each new state.
    waitFor('policy', nextPolicyChange(this.trust), readAgain)
    waitFor('checkpoint', nextCheckpoint(this.trust), readAgain)
  }

  /** Does nothing if a timer with this name is already running. */
  #after(name: TimerName, delayMs: number, act: () => unknown): void {
    if (!this.#isStarted || this.#timers.has(name)) return
    const run = async () => {
      // Removed before the action, so that the action itself can schedule the same name again.
      this.#timers.delete(name)
      await act()
    }
    const timer = setTimeout(() => {
      run().catch((error: unknown) => logger.warn(`scheduled ${name} failed`, { code: toVelmarchError(error).code }))
    }, delayMs)
    this.#timers.set(name, timer.unref())
  }

  /** Omitted fields keep their values, except for `error`. */
  #emit(change: Partial<SyncState> & Pick<SyncState, 'status'>): void {
    // A state of error X with 3 pending, followed by a bare syncing status, becomes syncing with 3
    // pending.
    const { error: _, ...before } = this.#state
    const next: SyncState = { ...before, ...change }
    // Empty values are removed here and below, so listeners can test for the field alone.
    // `pending` stays even at 0.
    if (!next.held) delete next.held
    if (!next.closedVaults?.length) delete next.closedVaults
    if (!next.refused?.length) delete next.refused
    if (!next.teamsAttention) delete next.teamsAttention
    if (!next.rolledBack) delete next.rolledBack
    if (!next.tooLarge) delete next.tooLarge
    this.#state = next
    this.#states.emit(next)
  }
}
