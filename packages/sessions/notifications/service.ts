import type { AnyError } from '#core-model/error-text'
import { createLogger } from '#core-model/logger'
import {
  type NotificationGroup,
  type NotificationSeverity,
  notificationGroupOf,
} from '#core-model/notifications/notification-kinds'
import {
  inQuietHours,
  kindEnabled,
  minuteOfDay,
  type NotificationPrefs,
  type NotificationRecord,
  type NotificationSource,
} from '#core-model/notifications/notifications'
import {
  notificationText,
  type NotificationTextParams,
  publicNotificationText,
  sanitizeNotificationText,
} from '#core-model/notifications/notify-text'
import type { Translator } from '#core-model/i18n/messages'
import type { SystemNotifyResultView } from '#contract/ipc/views/notifications'
import type { NotificationStore, StoreInput } from './store.ts'

const TEST_ID = 'test'

const logger = createLogger('session-services:notifications')

/** An event, as a watcher reports it. */
export interface NotificationInput extends Omit<StoreInput, 'text' | 'read'> {
  params?: NotificationTextParams
  /** Told in the person's language as the detail. */
  error?: AnyError
}

/** Returns the record that was created or renewed; null if nothing was recorded. */
export type Notify = (input: NotificationInput) => NotificationRecord | null

/** Tells that what was reported with this `dedupeKey` is over. */
export type Resolve = (dedupeKey: string) => void

/** What the person currently sees. */
export interface Attention {
  /** Whether a window of the application has the focus. The other fields describe that window. */
  focused: boolean
  transfersVisible: boolean
  /** Also for the connection attempt of a file pane. */
  sessionVisible(id: string): boolean
}

export interface SystemNotification {
  /** A notification with the same id is replaced. */
  id: string
  title: string
  body: string
  silent: boolean
  /** Whether the notification stays until it is answered. */
  sticky: boolean
  severity: NotificationSeverity
}

export interface Notifier {
  /** Never rejects. */
  show(notification: SystemNotification): Promise<SystemNotifyResultView>
  dismiss(id: string): void
  /** Whether it is still on the screen. */
  isShown(id: string): boolean
}

export interface ServicePorts {
  store: NotificationStore
  notifier: Notifier
  prefs(this: void): NotificationPrefs
  attention(this: void): Attention
  isLocked(this: void): boolean
  /** Whether the profile is closing. Whatever ends with it is no news. */
  isClosing(this: void): boolean
  clock(this: void): number
  translate(this: void): Translator
  errorText(this: void, error: AnyError): string
}

/** Where the person can see the subject of a notification. A dialog covers everything else on the screen. */
type Place = 'dialog' | 'session' | 'transfers' | 'none'

/** Decides for each event whether it is recorded, also shown by the system, or ignored. */
export class NotificationService {
  readonly #ports: ServicePorts
  /** The records that are shown by the system, as far as known. */
  readonly #shown = new Set<string>()
  readonly #unsubscribe: () => void

  constructor(ports: ServicePorts) {
    this.#ports = ports
    this.#unsubscribe = ports.store.onChange(() => this.#dismissSettled())
  }

  readonly notify: Notify = ({ params: given, error, ...input }) => {
    const { store, translate, errorText, attention, isLocked, isClosing } = this.#ports
    if (isClosing()) return null
    const prefs = this.#ports.prefs()
    if (!kindEnabled(prefs, input.kind)) return null

    const seen = attention()
    const isInFront = seen.focused && !isLocked()
    const place = placeOf(input)
    const isOnScreen = isShown(place, input.source, seen)
    const params = error ? { ...given, detail: errorText(error) } : given
    const { outcome, record } = store.add({
      ...input,
      text: (count) => notificationText(input.kind, count > 1 ? { ...params, count } : params, translate()),
      read: isInFront && isOnScreen,
    })
    if (!record) return null

    const isAway = !isInFront || ((place === 'session' || place === 'transfers') && !isOnScreen)
    const isWanted = prefs.enabled && (isAway || prefs.whenInFront) && !this.#isQuiet(prefs)
    if (isWanted && outcome !== 'deduped') void this.#tell(record, prefs)
    return record
  }

  /** Replaces everything on the screen by its public title, because the application has been locked. */
  hideDetails(): void {
    const prefs = { ...this.#ports.prefs(), sound: false }
    for (const id of this.#shown) {
      const record = this.#ports.store.get(id)
      if (record && this.#ports.notifier.isShown(id)) void this.#tell(record, prefs)
    }
  }

  /** Shown whatever the settings say, and not recorded. */
  test(): Promise<SystemNotifyResultView> {
    const { notifier, prefs, translate } = this.#ports
    const text = notificationText('app.test', {}, translate())
    return notifier.show({ id: TEST_ID, ...text, silent: !prefs().sound, sticky: false, severity: 'info' })
  }

  /** Nothing stays on the screen that only this profile could answer. */
  dispose(): void {
    this.#unsubscribe()
    for (const id of this.#shown) this.#ports.notifier.dismiss(id)
  }

  #isQuiet({ quietHours }: NotificationPrefs): boolean {
    return inQuietHours(quietHours, minuteOfDay(new Date(this.#ports.clock())))
  }

  async #tell(record: NotificationRecord, prefs: NotificationPrefs): Promise<void> {
    const { id, kind, severity, sticky = false } = record
    const isHidden = prefs.hideDetails || this.#ports.isLocked()
    const { title, body: whole } = isHidden ? publicNotificationText(kind, this.#ports.translate()) : record
    const body = sanitizeNotificationText(whole)
    this.#shown.add(id)
    const { outcome } = await this.#ports.notifier.show({ id, title, body, silent: !prefs.sound, sticky, severity })
    if (outcome === 'failed' || outcome === 'denied')
      logger.info('the system did not show a notification', { outcome, kind })
  }

  /** Removes system notifications whose record was read or no longer exists. */
  #dismissSettled(): void {
    if (this.#shown.size === 0) return
    const unread = new Set(this.#ports.store.list().flatMap(({ id, read }) => (read ? [] : id)))
    for (const id of this.#shown) {
      if (unread.has(id)) continue
      this.#shown.delete(id)
      this.#ports.notifier.dismiss(id)
    }
  }
}

function placeOf({ kind, sticky, source }: NotificationInput): Place {
  const group: NotificationGroup = notificationGroupOf(kind)
  if ((source?.sessionId ?? source?.connectId) !== undefined && (group === 'terminal' || group === 'connection'))
    return 'session'
  if (sticky) return 'dialog'
  return group === 'transfer' ? 'transfers' : 'none'
}

function isShown(place: Place, source: NotificationSource | undefined, attention: Attention): boolean {
  const id = source?.sessionId ?? source?.connectId
  if (place === 'session') return id !== undefined && attention.sessionVisible(id)
  return place === 'dialog' || (place === 'transfers' && attention.transfersVisible)
}
