import { type EventChannel, LOCK_SUPPRESSED_EVENTS } from '#contract/ipc/channels'
import { type EventPayload, eventContract } from '#contract/ipc/messages'
import { createLogger } from '#core-model/logger'
import { IPC_EVENT } from './router.ts'

/** A window's page, as far as events need it. `send` answers false when the page is gone. */
export interface EventTarget {
  readonly pageId: number
  readonly isFocused: boolean
  send(channel: string, event: string, payload: unknown): boolean
}

/** Carries what the main process tells windows unasked. Every operation answers how many windows it reached. */
export class EventBus {
  readonly #log = createLogger('ipc-events')
  readonly #windows: () => EventTarget[]
  readonly #isLocked: () => boolean

  constructor(windows: () => EventTarget[], isLocked: () => boolean) {
    this.#windows = windows
    this.#isLocked = isLocked
  }

  emit<E extends EventChannel>(event: E, payload: EventPayload<E>): number {
    return this.#send(this.#windows(), event, payload)
  }

  /** To the focused window, or to all when none is. */
  emitFocused<E extends EventChannel>(event: E, payload: EventPayload<E>): number {
    const windows = this.#windows()
    const focused = windows.find((window) => window.isFocused)
    return this.#send(focused ? [focused] : windows, event, payload)
  }

  emitTo<E extends EventChannel>(pageId: number, event: E, payload: EventPayload<E>): number {
    return this.#send(
      this.#windows().filter((window) => window.pageId === pageId),
      event,
      payload,
    )
  }

  #send(targets: EventTarget[], event: EventChannel, payload: unknown): number {
    if (targets.length === 0 || (this.#isLocked() && LOCK_SUPPRESSED_EVENTS.has(event))) return 0
    if (!this.#isValid(event, payload)) return 0
    return targets.filter((target) => target.send(IPC_EVENT, event, payload)).length
  }

  #isValid(event: EventChannel, payload: unknown): boolean {
    if (event === 'session.data') {
      // The busiest event by far: its shape is checked by hand.
      const { sessionId, data } = (payload ?? {}) as EventPayload<'session.data'>
      if (typeof sessionId === 'string' && sessionId !== '' && data instanceof Uint8Array) return true
      this.#log.error('dropping invalid event payload', { event })
      return false
    }
    const result = eventContract[event].safeParse(payload)
    if (!result.success) {
      const issues = result.error.issues.map(({ path, message }) => ({ path: path.map(String), message }))
      this.#log.error('dropping invalid event payload', { event, issues })
    }
    return result.success
  }
}
