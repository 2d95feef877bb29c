import type { ShareStateView } from '#contract/ipc/views/share'
import type { Notify } from './service.ts'

interface HostedShare {
  sessionId: string
  /** Guests who have been reported and are still waiting. */
  waiting: ReadonlySet<string>
}

/** Reports guests who wait for the person sharing a session. */
export class ShareRequests {
  readonly #notify: Notify
  readonly #labelOf: (sessionId: string) => string | undefined
  readonly #hosted = new Map<string, HostedShare>()

  constructor(notify: Notify, labelOf: (sessionId: string) => string | undefined) {
    this.#notify = notify
    this.#labelOf = labelOf
  }

  state({ shareId, role, sessionId, ended, waiting = [] }: ShareStateView): void {
    if (role !== 'host' || sessionId === undefined) return
    const before = this.#hosted.get(shareId)?.waiting
    if (ended) this.#hosted.delete(shareId)
    else this.#hosted.set(shareId, { sessionId, waiting: new Set(waiting.map(({ userId }) => userId)) })
    if (ended) return
    for (const { userId, name } of waiting) if (!before?.has(userId)) this.#ask(sessionId, 'join', name)
  }

  /** Reports that a guest wants to type. */
  controlRequest(shareId: string, name: string): void {
    const sessionId = this.#hosted.get(shareId)?.sessionId
    if (sessionId !== undefined) this.#ask(sessionId, 'control', name)
  }

  #ask(sessionId: string, what: 'join' | 'control', name: string): void {
    this.#notify({
      kind: 'share.request',
      params: { host: this.#labelOf(sessionId) ?? null, detailKey: `share.request.${what}`, detailName: name },
      source: { sessionId },
      actions: ['open-session'],
      dedupeKey: `share:${sessionId}:${what}:${name}`,
    })
  }
}
