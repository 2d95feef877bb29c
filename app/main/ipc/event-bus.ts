import { EVENTS, type EventChannel, LOCK_SUPPRESSED_EVENTS, type WhileLocked } from '#contract/ipc/channels'
import { type EventPayload, eventContract } from '#contract/ipc/messages'
import { createLogger } from '#core-model/logger'
import type { ShellWindow } from '../../desktop/desktop-shell.ts'
import { IPC_EVENT } from './router.ts'

type EventTarget = Pick<ShellWindow, 'pageId' | 'state' | 'send'>

/** Compiles only if each event has the member that identifies its subject. */
const WHILE_LOCKED: { readonly [E in EventChannel]: WhileLocked<keyof EventPayload<E>> } = EVENTS

/** Sends events of the main process to windows. Every method returns how many windows it reached. */
export class EventBus {
  readonly #logger = createLogger('ipc-events')
  readonly #windows: () => EventTarget[]
  readonly #isLocked: () => boolean
  readonly #missed = new Map<string, { targets: EventTarget[]; event: EventChannel; payload: unknown }>()

  constructor(windows: () => EventTarget[], isLocked: () => boolean) {
    this.#windows = windows
    this.#isLocked = isLocked
  }

  emit<E extends EventChannel>(event: E, payload: EventPayload<E>): number {
    return this.#send(this.#windows(), event, payload)
  }

  /** Sends to the focused window, or to all if none has the focus. */
  emitFocused<E extends EventChannel>(event: E, payload: EventPayload<E>): number {
    const windows = this.#windows()
    const focused = windows.find((window) => window.state().focused)
    return this.#send(focused ? [focused] : windows, event, payload)
  }

  emitTo<E extends EventChannel>(pageId: number, event: E, payload: EventPayload<E>): number {
    return this.#send(
      this.#windows().filter((window) => window.pageId === pageId),
      event,
      payload,
    )
  }

  /** Called at an unlock. */
  resendMissed(): void {
    const missed = [...this.#missed.values()]
    this.forgetMissed()
    for (const { targets, event, payload } of missed) this.#send(targets, event, payload)
  }

  /** Called when the profile closes: the next profile's unlock must not reveal anything of it. */
  forgetMissed(): void {
    this.#missed.clear()
  }

  #send(targets: EventTarget[], event: EventChannel, payload: unknown): number {
    if (targets.length === 0) return 0
    if (this.#isLocked() && LOCK_SUPPRESSED_EVENTS.has(event)) {
      const rule = WHILE_LOCKED[event]
      if (typeof rule === 'object')
        this.#missed.set(`${event} ${rule.lastBy && Object(payload)[rule.lastBy]}`, { targets, event, payload })
      return 0
    }
    if (!this.#isValid(event, payload)) return 0
    return targets.filter((target) => target.send(IPC_EVENT, event, payload)).length
  }

  #isValid(event: EventChannel, payload: unknown): boolean {
    if (event === 'session.data') {
      // By far the most frequent event, so its shape is checked by hand.
      const { sessionId, data } = (payload ?? {}) as EventPayload<'session.data'>
      if (typeof sessionId === 'string' && sessionId !== '' && data instanceof Uint8Array) return true
      this.#logger.error('dropping invalid event payload', { event })
      return false
    }
    const result = eventContract[event].safeParse(payload)
    if (!result.success) {
      const issues = result.error.issues.map(({ path, message }) => ({ path: path.map(String), message }))
      this.#logger.error('dropping invalid event payload', { event, issues })
    }
    return result.success
  }
}
