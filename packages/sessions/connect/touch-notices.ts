import type { EventPayload } from '#contract/ipc/messages'
import type { Params } from '#rpc/methods'
import type { SessionDeps } from './ports.ts'
import type { SessionManager } from '../session/manager.ts'

/** A login may ask the same security key more than once. */
const TOUCH_WINDOW_MS = 5000

/** Determines which session is waiting for a touch on which security key. */
export class TouchNotices {
  readonly #sessions: SessionManager
  readonly #deps: Pick<SessionDeps, 'entities' | 'clock'>
  /** The time of the last notice, by connection and hop. */
  readonly #recent = new Map<string, number>()

  constructor(sessions: SessionManager, deps: Pick<SessionDeps, 'entities' | 'clock'>) {
    this.#sessions = sessions
    this.#deps = deps
  }

  /** Null if the person was notified a moment ago. */
  async touchNotice(touch: Params<'auth.touch'>): Promise<EventPayload<'auth.touch'> | null> {
    const now = this.#deps.clock()
    for (const [key, time] of this.#recent) if (time <= now - TOUCH_WINDOW_MS) this.#recent.delete(key)
    const key = `${touch.connId}:${touch.hop}`
    if (this.#recent.has(key)) return null
    this.#recent.set(key, now)
    const sessionId = this.#sessions.sessionOfConn(touch.connId)
    // The notice is shown even if the key's name cannot be read.
    const stored = await this.#deps.entities.get(touch.keyRef).catch(() => undefined)
    return { ...touch, ...(sessionId && { sessionId }), ...(stored?.type === 'key' && { keyLabel: stored.label }) }
  }
}
