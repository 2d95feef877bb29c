import type { ShareStateView } from '#contract/ipc/views/share'
import type { Notify } from './service.ts'

interface HostedShare {
  sessionId: string
  controller: string
  /** The notifications about guests who are still waiting to be let in, by user id. */
  joins: Map<string, string | undefined>
  /** Those about guests who want to type. */
  controls: (string | undefined)[]
}

/** Reports guests who wait for the person sharing a session, until they have an answer. */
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

  state({ shareId, role, sessionId, controller, ended, waiting = [] }: ShareStateView): void {
    if (role !== 'host' || sessionId === undefined) return
    const before = this.#hosted.get(shareId)
    const guests = ended ? [] : waiting
    const answered = [...(before?.joins ?? [])].filter(([id]) => !guests.some(({ userId }) => userId === id))
    const isDecided = ended || controller !== before?.controller
    for (const id of [...answered.map(([, join]) => join), ...(isDecided ? (before?.controls ?? []) : [])])
      if (id !== undefined) this.#settle(id)
    if (ended) return void this.#hosted.delete(shareId)

    const joins = new Map(
      guests.map(({ userId, name }) => [
        userId,
        before?.joins.has(userId) ? before.joins.get(userId) : this.#ask(sessionId, 'join', name),
      ]),
    )
    this.#hosted.set(shareId, { sessionId, controller, joins, controls: isDecided ? [] : (before?.controls ?? []) })
  }

  /** Reports that a guest wants to type. */
  controlRequest(shareId: string, name: string): void {
    const share = this.#hosted.get(shareId)
    share?.controls.push(this.#ask(share.sessionId, 'control', name))
  }

  #ask(sessionId: string, what: 'join' | 'control', name: string): string | undefined {
    return this.#notify({
      kind: 'share.request',
      params: { host: this.#labelOf(sessionId) ?? null, detailKey: `share.request.${what}`, detailName: name },
      source: { sessionId },
      actions: ['open-session'],
      dedupeKey: `share:${sessionId}:${what}:${name}`,
    })?.id
  }
}
