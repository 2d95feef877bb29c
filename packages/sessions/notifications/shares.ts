import type { ShareStateView } from '#contract/ipc/views/share'
import type { Notify } from './service.ts'

interface HostedShare {
  sessionId: string
  /** Guests who have been reported and are still waiting, with what ends the report. */
  waiting: ReadonlyMap<string, () => void>
}

/** Reports guests who wait for the person sharing a session. */
export class ShareRequests {
  readonly #notify: Notify
  readonly #settle: (id: string) => void
  readonly #labelOf: (sessionId: string) => string | undefined
  readonly #hosted = new Map<string, HostedShare>()

  constructor(notify: Notify, settle: (id: string) => void, labelOf: (sessionId: string) => string | undefined) {
    this.#notify = notify
    this.#settle = settle
    this.#labelOf = labelOf
  }

  state({ shareId, role, sessionId, ended, waiting = [] }: ShareStateView): void {
    if (role !== 'host' || sessionId === undefined) return
    const before = this.#hosted.get(shareId)?.waiting ?? new Map<string, () => void>()
    const now = new Map(
      (ended ? [] : waiting).map(({ userId, name }) => [
        userId,
        before.get(userId) ?? this.#ask(sessionId, 'join', name),
      ]),
    )
    for (const [userId, end] of before) if (!now.has(userId)) end()
    if (ended) this.#hosted.delete(shareId)
    else this.#hosted.set(shareId, { sessionId, waiting: now })
  }

  /** Reports that a guest wants to type. */
  controlRequest(shareId: string, name: string): void {
    const sessionId = this.#hosted.get(shareId)?.sessionId
    if (sessionId !== undefined) this.#ask(sessionId, 'control', name)
  }

  /** Returns what to call once nobody waits for the answer any more. */
  #ask(sessionId: string, what: 'join' | 'control', name: string): () => void {
    const record = this.#notify({
      kind: 'share.request',
      params: { host: this.#labelOf(sessionId) ?? null, detailKey: `share.request.${what}`, detailName: name },
      source: { sessionId },
      actions: ['open-session'],
      dedupeKey: `share:${sessionId}:${what}:${name}`,
    })
    return () => record && this.#settle(record.id)
  }
}
