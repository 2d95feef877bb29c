/*
 * Ties the notification hub of one profile to its windows, its sessions and the system's
 * notifications. The constructor only subscribes; the hub is made when the profile opens, and
 * handlers that may run earlier skip their work while it is missing. Events of the profile flow
 * into the hub, which shows them through the system notifier and keeps them in its store, and
 * changes of the store go to the windows in batches. In the other direction, pages report what
 * they show, and a click on a system notification leads back to a window.
 */
import { errorWithText } from '#core-model/error-text'
import type { InvokeInput } from '#contract/ipc/invoke'
import type { UpdateCheckResult } from '#contract/ipc/views/updater'
import { recordName } from '#core-model/records/record-name'
import { notificationPrefs } from '#core-model/settings/settings'
import { effective } from '#core-model/policy/policy'
import type { VelmarchApp } from '#services/app'
import { OWN_SCOPE } from '#services/device/settings'
import { NotificationHub } from '#sessions/notifications/hub'
import type { Attention } from '#sessions/notifications/service'
import { rejectedEdits } from '#sessions/notifications/sync'
import type { SessionManager } from '#sessions/session/manager'
import { UNFINISHED_META } from '#sessions/transfers/unfinished'
import { takeRejectedEdits } from '#sync/items/rejected-edits'
import { profileDeps } from '../container/session-deps.ts'
import type { ProfileContext } from '../context/context.ts'
import { cutShortRuns } from '../fleet/cut-short.ts'
import { accountSnapshot } from './account-snapshot.ts'
import { limitedSearch } from './limited-search.ts'
import { SystemNotifier } from './system-notifier.ts'

/** Every change sends the whole list to windows, and changes come in bursts. */
const WINDOW_UPDATE_MS = 50
/** Whoever goes on as root has their reasons. */
const TOLD_OF_ROOT_META = 'notifications.toldOfRoot'

/** Connects the notifications of a profile with its windows and with the system. */
export class DesktopNotifications {
  /** Replaced when an update service is available. */
  checkUpdate: () => Promise<Pick<UpdateCheckResult, 'status' | 'latestVersion'>> = async () => ({ status: 'disabled' })
  readonly #context: ProfileContext
  /**
   * Made before the hub and handed to it later. A click looks up the hub at that moment, so it
   * works whichever comes first.
   */
  readonly #notifier: SystemNotifier
  /** What each window's page last reported to show. */
  readonly #shown = new Map<number, InvokeInput<'notifications.attention'>>()
  #hub: NotificationHub | undefined
  /**
   * The state at the last policy change, so that only a change from allowed to forbidden is
   * reported.
   */
  #areShellsForbidden = false
  #updateTimer: NodeJS.Timeout | undefined

  constructor(context: ProfileContext) {
    this.#context = context
    this.#notifier = new SystemNotifier(context.options.notifications, (id) => this.#onClick(id))
    context.on('opened', (app) => this.#open(app))
    context.on('sessionsMade', ({ manager, offs }) =>
      offs.push(
        this.hub.attachSessions(manager),
        context.on('policiesChanged', () => this.#reportLocalShells(manager)),
      ),
    )
    context.on('locked', () => this.#hub?.locked())
    // The list goes out again as a whole, since windows may have missed changes while locked.
    context.on('unlocked', () => this.#notifyWindows())
    context.on('syncState', (state) => {
      this.#hub?.syncState(state)
      return this.#reportRejectedEdits()
    })
    context.on('accessEnded', () => this.#hub?.accessEnded())
    context.on('accountEnded', () => this.#hub?.store.clear())
    context.on('pageLost', (pageId) => this.#shown.delete(pageId))
    // The timer is cleared after the hub is disposed, so that one started by a last change of the
    // store is cleared too.
    context.onClose('storage', async () => {
      await this.#hub?.dispose()
      clearTimeout(this.#updateTimer)
    })
  }

  /** Throws until the profile has opened. */
  get hub(): NotificationHub {
    if (!this.#hub) throw errorWithText('LOCKED')
    return this.#hub
  }

  /**
   * Replaces the page's earlier report; the two are not merged.
   */
  setAttention(pageId: number, shown: InvokeInput<'notifications.attention'>): void {
    this.#shown.set(pageId, shown)
  }

  async #open(app: VelmarchApp): Promise<void> {
    const context = this.#context
    const { events, language } = context.options
    const { meta, clock } = profileDeps(() => app)
    const hub = new NotificationHub({
      meta,
      clock,
      settledTime: () => app.entities.context.settledTime(),
      notifier: this.#notifier,
      prompts: context.prompts,
      search: limitedSearch,
      // Read anew at each call, so changed settings apply without a new hub.
      prefs: () => notificationPrefs(app.settings.get()),
      isLocked: () => context.isLocked(),
      isClosing: () => context.isClosed,
      attention: () => this.#attention(),
      translate: () => language.notify(),
      errorText: (error) => language.errorText(error),
      account: () => accountSnapshot(app),
      ruleName: async (ruleId) => recordName(await app.entities.get(ruleId)),
      checkUpdate: async () => this.checkUpdate(),
    })
    // Set before the first await, so the hub can be used while the reports below are still being
    // prepared.
    this.#hub = hub
    // The first change starts the timer and later ones join it: changes after 0, 20 and 45 ms lead
    // to one update at about 50 ms.
    hub.store.onChange(() => (this.#updateTimer ??= setTimeout(() => void this.#notifyWindows(), WINDOW_UPDATE_MS)))
    hub.onTriggers((sessionId, triggers) => events.emit('notifications.triggersChanged', { sessionId, triggers }))
    // Not awaited, so that opening does not wait for the account's requests.
    void hub.checkAccount()
    const unfinished = await meta.get(UNFINISHED_META)
    for (const run of await cutShortRuns(meta)) hub.notify(run)
    if (context.options.isRoot && !(await meta.get(TOLD_OF_ROOT_META))) {
      hub.notify({ kind: 'app.asRoot' })
      // Stored after the notification is made; if making it throws, the next start tries again.
      await meta.set(TOLD_OF_ROOT_META, true)
    }
    // An empty list is passed on as well. A value that is not an array means that nothing was
    // recorded.
    if (Array.isArray(unfinished)) await hub.unfinishedTransfers(unfinished.map(({ id }) => id))
  }

  async #notifyWindows(): Promise<void> {
    clearTimeout(this.#updateTimer)
    // Reset before the snapshot is awaited. A change that arrives meanwhile can then start a new
    // timer, and its update is not lost.
    this.#updateTimer = undefined
    const snapshot = await this.#hub?.snapshot()
    // Checked after the await, because the profile may have closed in the meantime.
    if (snapshot && !this.#context.isClosed) this.#context.options.events.emit('notifications.changed', snapshot)
  }

  async #reportRejectedEdits(): Promise<void> {
    const hub = this.#hub
    // Returning before the edits are taken leaves them for a later sync state.
    if (!hub) return
    for (const edits of await takeRejectedEdits(this.#context.app.entities.context.store))
      for (const news of rejectedEdits(edits)) hub.notify(news)
  }

  /** Closing them could lose work, so open local terminals outlive the permission for new ones. */
  #reportLocalShells(manager: SessionManager): void {
    const { policy } = this.#context.app
    const rule = effective(policy.effectiveFor(OWN_SCOPE), 'localShell.allowed')
    const wasForbidden = this.#areShellsForbidden
    // Updated before the early return, so lifting the ban resets it and a second ban is reported
    // again. Nothing is reported if no local terminal is open.
    this.#areShellsForbidden = rule?.value === false
    if (!this.#areShellsForbidden || wasForbidden || !manager.list().some(({ protocol }) => protocol === 'local'))
      return
    // If several teams forbid it, the first one is named. If none is found, the name is null.
    const [teamId] = rule?.by?.teams ?? []
    const name = policy.current().teams.find((team) => team.teamId === teamId)?.teamName ?? null
    const params = { name, detailKey: 'team.accessChanged.localShell' } as const
    this.hub.notify({ kind: 'team.accessChanged', params, source: { teamId }, actions: ['open-teams'] })
  }

  /** A window that has reported nothing counts as showing nothing. */
  #attention(): Attention {
    // Undefined while no window has the focus; then no session and no transfer counts as visible.
    const pageId = this.#context.options.focusedPage()
    const shown = pageId === undefined ? undefined : this.#shown.get(pageId)
    return {
      focused: pageId !== undefined,
      transfersVisible: shown?.transfers ?? false,
      sessionVisible: (sessionId) => shown?.sessionIds.includes(sessionId) ?? false,
    }
  }

  /** The window that has the session performs the notification's action. */
  #onClick(id: string): void {
    const { options, isClosed } = this.#context
    const { sessionId, connectId } = this.#hub?.store.get(id)?.source ?? {}
    const shownAs = sessionId ?? connectId
    // The window comes to the front even while locked. Only the steps after the check, marking as
    // read and performing the action, are left out then.
    const pageId = options.activateWindow(shownAs === undefined ? undefined : this.#context.pageOf(shownAs))
    // Notifications on screen outlive their profile.
    if (pageId === undefined || isClosed || this.#context.isLocked()) return
    const clicked = this.#hub?.clicked(id)
    if (clicked)
      options.events.emitTo(pageId, 'notifications.activate', {
        id,
        action: clicked.action,
        source: clicked.record.source,
      })
  }
}
