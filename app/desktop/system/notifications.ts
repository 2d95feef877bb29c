/*
 * Shows notifications through the desktop's D-Bus service and passes its signals back to whoever
 * created them. `start` has to run first: it follows whether the service is there and subscribes
 * to clicks and closings. The daemon gives a notification its id only in the reply to `Notify`.
 * From then until the closing signal, its listeners are in one map that the signals look up by id.
 */
import type { NotificationOptions, Notifications, ShellNotification } from '../desktop-shell.ts'
import { Listeners } from '../listeners.ts'
import type { Bus } from './bus.ts'

type NotificationListeners = Listeners<Record<Parameters<ShellNotification['on']>[0], (error?: string) => void>>

const NAME = 'org.freedesktop.Notifications'
const SERVICE = { destination: NAME, path: '/org/freedesktop/Notifications', interface: NAME }
const URGENCY = { normal: 1, critical: 2 }
const TIMEOUT = { usual: -1, never: 0 }

/** Notifications shown by the desktop's own daemon. */
export class BusNotifications implements Notifications {
  readonly #bus: Bus
  readonly #application: string
  /** By the daemon's notification id. */
  readonly #shown = new Map<number, NotificationListeners>()
  #isOffered = false

  constructor(bus: Bus, application: string) {
    this.#bus = bus
    this.#application = application
  }

  async start(): Promise<void> {
    await Promise.all([
      this.#bus.watch(NAME, (isOffered) => (this.#isOffered = isOffered)),
      this.#bus.listen({ sender: NAME, interface: NAME, member: 'ActionInvoked' }, (id: number) =>
        this.#shown.get(id)?.emit('click'),
      ),
      this.#bus.listen({ sender: NAME, interface: NAME, member: 'NotificationClosed' }, (id: number) => {
        this.#shown.get(id)?.emit('close')
        // Without the entry, a later `close` sends nothing for this id.
        this.#shown.delete(id)
      }),
    ])
  }

  supported(): boolean {
    return this.#isOffered
  }

  create(options: NotificationOptions): ShellNotification {
    const listeners: NotificationListeners = new Listeners()
    // Keeping the promise makes a second `show` do nothing, and lets `close` wait for an id that
    // is still on its way.
    let showing: Promise<number | undefined> | undefined
    const show = async () => {
      const id = await this.#notify(options).catch((error: Error) => listeners.emit('failed', error.message))
      // After a failure there is no id, so nothing enters the map and `close` has nothing to do.
      if (typeof id !== 'number') return
      this.#shown.set(id, listeners)
      listeners.emit('show')
      return id
    }
    return {
      on: (event, listener) => listeners.on(event, listener),
      show: () => void (showing ??= show()),
      close: () => void showing?.then((id) => this.#close(id)),
    }
  }

  async #notify({ title, body, icon = '', silent = false, sticky, critical }: NotificationOptions): Promise<number> {
    const [abilities] = await this.#bus.call<[string[]]>({ ...SERVICE, member: 'GetCapabilities' })
    const { Variant } = await import('dbus-next')
    const hints = {
      urgency: new Variant('y', critical ? URGENCY.critical : URGENCY.normal),
      'suppress-sound': new Variant('b', silent),
      'desktop-entry': new Variant('s', this.#application),
    }
    // Only a daemon that parses markup gets entities; another would show them literally.
    const texts = [title, abilities.includes('body-markup') ? escapeMarkup(body) : body].map(asBusText)
    const timeout = sticky ? TIMEOUT.never : TIMEOUT.usual
    // The 0 replaces no earlier notification. The action 'default' is what a click on the
    // notification invokes.
    const [id] = await this.#bus.call<[number]>({
      ...SERVICE,
      member: 'Notify',
      signature: 'susssasa{sv}i',
      body: [this.#application, 0, icon, ...texts, ['default', ''], hints, timeout],
    })
    return id
  }

  async #close(id: number | undefined): Promise<void> {
    if (id === undefined || !this.#shown.has(id)) return
    // If the daemon has gone, so has the notification.
    await this.#bus.call({ ...SERVICE, member: 'CloseNotification', signature: 'u', body: [id] }).catch(() => {})
  }
}

/** The text may come from anywhere, and must not become a link or an image. */
function escapeMarkup(text: string): string {
  // The ampersand goes first. Otherwise '<' would become '&lt;' and then '&amp;lt;'.
  return text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;')
}

/** D-Bus strings cannot contain a null character. */
function asBusText(text: string): string {
  return text.replaceAll('\0', '')
}
