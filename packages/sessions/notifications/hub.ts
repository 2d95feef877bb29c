import type { ShareStateView } from '#contract/ipc/views/share'
import type { UpdateCheckResult } from '#contract/ipc/views/updater'
import type { NotificationsSnapshot } from '#contract/ipc/views/notifications'
import type { SyncState } from '#core-model/account/sync-records'
import { Emitter } from '#core-model/emitter'
import { createLogger } from '#core-model/logger'
import {
  defaultNotificationAction,
  type NotificationAction,
  type NotificationRecord,
  normalizeTriggers,
  type NotifyTrigger,
} from '#core-model/notifications/notifications'
import type { LimitedSearch } from '#core-model/text/safe-regex'
import type { SessionDeps } from '../connect/ports.ts'
import type { SessionManager } from '../session/manager.ts'
import type { Session } from '../session/session.ts'
import { isMoving } from '../transfers/service.ts'
import { type AccountSnapshot, AccountWatcher } from './account.ts'
import { SessionActivity } from './activity.ts'
import { watchForwards } from './forwards.ts'
import { type AskedPrompts, watchPrompts } from './prompts.ts'
import { lockedWithTransfers, unfinishedTransfers, updateAvailable } from './reminders.ts'
import { CompiledRules } from './rules.ts'
import { NotificationService, type Notify, type Resolve, type ServicePorts } from './service.ts'
import { watchSessions } from './sessions.ts'
import { ShareRequests } from './shares.ts'
import { NotificationStore } from './store.ts'
import { syncReporter } from './sync.ts'
import { watchTransfers } from './transfers.ts'

const ACCOUNT_POLL_MS = 15 * 60_000
const UPDATE_FIRST_MS = 60_000
const UPDATE_EVERY_MS = 24 * 3_600_000

const UNFINISHED_REPORTED_KEY = 'notifications.unfinishedReported'

const logger = createLogger('session-services:notifications')

export interface HubPorts extends Omit<ServicePorts, 'store'> {
  /** JSON values that are stored on this device only. */
  meta: SessionDeps['meta']
  /** The time by which records are old enough to be deleted. */
  settledTime(this: void): Promise<number>
  prompts: AskedPrompts
  search: LimitedSearch
  /** Null if no account is signed in. */
  account(this: void): Promise<AccountSnapshot | null>
  ruleName(this: void, ruleId: string): Promise<string | undefined>
  checkUpdate(this: void): Promise<Pick<UpdateCheckResult, 'status' | 'latestVersion'>>
}

/** The notifications of one open profile. Other services report events to it, or are watched by it. */
export class NotificationHub {
  readonly store: NotificationStore
  readonly service: NotificationService
  readonly #ports: HubPorts
  readonly #rules: CompiledRules
  readonly #account: AccountWatcher
  readonly #shares: ShareRequests
  readonly #reportSync: (state: SyncState) => void
  readonly #triggerChanges = new Emitter<[sessionId: string, triggers: NotifyTrigger[]]>(
    logger.warn,
    'trigger listener threw',
  )
  /** For every session that has not been closed for good. */
  readonly #activities = new Map<string, SessionActivity>()
  readonly #timers: NodeJS.Timeout[]
  readonly #stopPrompts: () => void
  #sessions: SessionManager | undefined
  #syncStatus: SyncState['status'] = 'idle'
  #hasLostAccess = false

  constructor(ports: HubPorts) {
    const { meta, clock, settledTime, prefs, search, prompts, account } = ports
    this.#ports = ports
    this.store = new NotificationStore(meta, clock, settledTime)
    this.service = new NotificationService({ ...ports, store: this.store })
    this.#rules = new CompiledRules(() => prefs().rules, search)
    this.#account = new AccountWatcher({ snapshot: account, meta, notify: this.notify })
    this.#shares = new ShareRequests(this.notify, this.#settle, (sessionId) => this.#sessions?.find(sessionId)?.label)
    this.#reportSync = syncReporter(this.notify, this.#resolve)
    this.#stopPrompts = watchPrompts(prompts, {
      notify: this.notify,
      settle: this.#settle,
      resolve: this.#resolve,
      isSession: (id) => this.#sessions?.find(id) !== undefined,
    })
    this.#timers = [
      setInterval(() => void this.checkAccount(), ACCOUNT_POLL_MS),
      setTimeout(() => void this.checkUpdate(), UPDATE_FIRST_MS),
      setInterval(() => void this.checkUpdate(), UPDATE_EVERY_MS),
    ]
    for (const timer of this.#timers) timer.unref()
  }

  readonly notify: Notify = (input) => this.service.notify(input)

  /** A question that no longer waits for the person is not listed any more. */
  readonly #settle = (id: string): void => this.store.remove(id)

  readonly #resolve: Resolve = (dedupeKey) => this.store.resolve(dedupeKey)

  /** Waits for the history: a window would announce what comes after the first list as new. */
  async snapshot(): Promise<NotificationsSnapshot> {
    await this.store.ready
    const items = [...this.store.list()]
    return { items, unread: items.filter(({ read }) => !read).length }
  }

  /** Called when the person has clicked a system notification. Returns what should be opened. */
  clicked(id: string): { record: NotificationRecord; action: NotificationAction | null } | null {
    const record = this.store.get(id)
    if (!record) return null
    this.store.markRead([id])
    return { record, action: defaultNotificationAction(record) }
  }

  /** Empty for a closed session. */
  triggers(sessionId: string): NotifyTrigger[] {
    return this.#activities.get(sessionId)?.triggers ?? []
  }

  /** Returns the triggers that are active from now on. */
  setTriggers(sessionId: string, triggers: readonly string[]): NotifyTrigger[] {
    const activity = this.#activities.get(sessionId)
    if (!activity) return []
    activity.setTriggers(normalizeTriggers(triggers))
    this.#triggerChanges.emit(sessionId, activity.triggers)
    return activity.triggers
  }

  onTriggers(listener: (sessionId: string, triggers: NotifyTrigger[]) => void): () => void {
    return this.#triggerChanges.on(listener)
  }

  /** Call this before the first session starts. Returns a function that undoes it. */
  attachSessions(sessions: SessionManager): () => void {
    const { attention, ruleName } = this.#ports
    this.#sessions = sessions
    const offs = [
      watchSessions(sessions, this.notify, this.#resolve),
      watchTransfers(sessions.transfers, sessions.sftps, this.notify, attention),
      watchForwards(sessions.forwards, ruleName, this.notify, this.#resolve),
      sessions.status.onChange((id, status) => this.#activities.get(id)?.setAsking(status === 'awaiting-input')),
      sessions.status.onSecret((id, isSecret) => this.#activities.get(id)?.setAskingSecret(isSecret)),
      sessions.onState(({ sessionId, state }) => this.#activities.get(sessionId)?.setConnected(state === 'ready')),
      sessions.onSession((session) => this.#watch(session)),
      sessions.onSessionRemoved((sessionId) => this.#unwatch(sessionId)),
    ]
    return () => {
      for (const off of offs) off()
      for (const sessionId of this.#activities.keys()) this.#unwatch(sessionId)
      this.#sessions = undefined
    }
  }

  /** Takes the sync state of the account, or of the shared folder if there is no account. */
  syncState(state: SyncState): void {
    const hasFinished = this.#syncStatus === 'syncing' && state.status === 'idle'
    this.#syncStatus = state.status
    this.#reportSync(state)
    if (hasFinished) void this.checkAccount()
  }

  /** Hosts have disappeared from the screen, so the person is told why once sync has finished. */
  accessEnded(): void {
    this.#hasLostAccess = true
  }

  /** Checks for changes that others have made in the account. Usually does nothing shortly after the last check. */
  async checkAccount(): Promise<void> {
    if (this.#ports.isLocked()) return
    const force = this.#hasLostAccess
    this.#hasLostAccess = false
    await this.#account.check(force)
  }

  shareState(share: ShareStateView): void {
    this.#shares.state(share)
  }

  /** A guest of a session that is shared from this device wants to type. */
  shareControlRequest(shareId: string, name: string): void {
    this.#shares.controlRequest(shareId, name)
  }

  /** Reports each transfer once that an earlier run of the application left unfinished. */
  async unfinishedTransfers(ids: readonly string[]): Promise<void> {
    const { meta } = this.#ports
    const reported = await meta.get(UNFINISHED_REPORTED_KEY)
    const count = ids.filter((id) => !Array.isArray(reported) || !reported.includes(id)).length
    if (count === 0) return
    this.notify(unfinishedTransfers(count))
    await meta.set(UNFINISHED_REPORTED_KEY, ids)
  }

  locked(): void {
    this.service.hideDetails()
    const count = this.#sessions?.transfers.list().filter(isMoving).length ?? 0
    if (count > 0) this.notify(lockedWithTransfers(count))
  }

  async checkUpdate(): Promise<void> {
    if (this.#ports.isLocked()) return
    // The settings show why checking for updates fails.
    const found = await this.#ports.checkUpdate().catch(() => undefined)
    if (found?.status === 'available' && found.latestVersion) this.notify(updateAvailable(found.latestVersion))
  }

  /** Resolves when the history is saved. */
  async dispose(): Promise<void> {
    for (const timer of this.#timers) clearTimeout(timer)
    this.#stopPrompts()
    for (const sessionId of this.#activities.keys()) this.#unwatch(sessionId)
    this.service.dispose()
    await this.store.flush()
    this.store.dispose()
  }

  #watch(session: Session): void {
    const { id: sessionId, hooks } = session
    const { prefs } = this.#ports
    const activity = new SessionActivity(session, {
      notify: this.notify,
      settle: this.#settle,
      prefs,
      rules: this.#rules,
    })
    this.#activities.set(sessionId, activity)
    hooks.nextShell.on(() => activity.nextShell())
    const stop = hooks.resolved.on(({ ctx }) => {
      stop()
      const triggers = ctx.resolved.notify.value ?? []
      // The person may have chosen triggers meanwhile.
      if (triggers.length > 0 && activity.triggers.length === 0) this.setTriggers(sessionId, triggers)
    })
  }

  #unwatch(sessionId: string): void {
    this.#activities.get(sessionId)?.dispose()
    this.#activities.delete(sessionId)
  }
}
