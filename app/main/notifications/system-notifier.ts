/*
 * Shows notifications through the desktop shell and tells the caller what became of each one. A
 * map from id to live notification links the parts: showing adds to it, while closing, failing,
 * clicking and dismissing remove from it. An id has at most one live notification, and events of a
 * replaced one are ignored.
 */
import { messageOf } from '#core-model/errors'
import type { SystemNotifyResultView } from '#contract/ipc/views/notifications'
import type { Notifier, SystemNotification } from '#sessions/notifications/service'
import type { Notifications, ShellNotification } from '../../desktop/desktop-shell.ts'

/** More would fill the screen. */
const LIVE_MAX = 32
/** Some systems never confirm that they have shown a notification. */
const CONFIRMATION_MS = 1500

/** Shows notifications through the system, and removes them again. */
export class SystemNotifier implements Notifier {
  readonly #system: Notifications | undefined
  readonly #onClick: (id: string) => void
  /** Notifications on screen, oldest first. */
  readonly #live = new Map<string, ShellNotification>()

  constructor(system: Notifications | undefined, onClick: (id: string) => void) {
    this.#system = system
    this.#onClick = onClick
  }

  async show({ id, title, body, silent, sticky, severity }: SystemNotification): Promise<SystemNotifyResultView> {
    if (!this.#system?.supported()) return { outcome: 'unsupported' }
    this.dismiss(id)
    const { promise, resolve } = Promise.withResolvers<SystemNotifyResultView>()
    // The first of 'show', 'failed' and this timer decides the outcome; later calls of `resolve`
    // have no effect. A notification dismissed before it is confirmed also ends here, as 'sent'.
    const timer = setTimeout(() => resolve({ outcome: 'sent' }), CONFIRMATION_MS)
    try {
      const notification = this.#system.create({ title, body, silent, sticky, critical: severity === 'error' })
      // Keeps a newer notification with the same id.
      const forget = () => this.#live.get(id) === notification && this.#live.delete(id)
      notification.on('show', () => resolve({ outcome: 'shown' }))
      notification.on('failed', (detail) => {
        forget()
        resolve({ outcome: 'failed', ...(detail && { detail }) })
      })
      notification.on('close', forget)
      // `forget()` is false once the notification has left the map, so a click is reported at most
      // once and not for a replaced one.
      notification.on('click', () => forget() && this.#onClick(id))
      this.#live.set(id, notification)
      // A map keeps insertion order, and `dismiss(id)` above has removed an earlier entry, so the
      // first key is the oldest. At 33 entries one goes, which leaves 32.
      if (this.#live.size > LIVE_MAX) this.dismiss(this.#live.keys().next().value!)
      notification.show()
      // The `await` matters: without it, `finally` would clear the timer at once, and an
      // unconfirmed notification would never get an answer.
      return await promise
    } catch (error) {
      this.#live.delete(id)
      return { outcome: 'failed', detail: messageOf(error) }
    } finally {
      clearTimeout(timer)
    }
  }

  isShown(id: string): boolean {
    return this.#live.has(id)
  }

  dismiss(id: string): void {
    const notification = this.#live.get(id)
    // Deleted before closing, so that the 'close' event finds nothing left to forget.
    this.#live.delete(id)
    notification?.close()
  }
}
