import type { TeamView } from '#contract/api/teams'
import { isMissingRoute, toVelmarchError } from '../client/errors.ts'
import type { TeamTrustPorts } from './ports.ts'

/** How long a list may be used while the server reports changes. */
export const TEAMS_FRESH_MS = 5000

/** The server's list of the account's teams, with as few requests as possible. */
export class TeamList {
  readonly #ports: Pick<TeamTrustPorts, 'api' | 'clock' | 'live'>
  #list: readonly TeamView[] = []
  /** Requests are numbered in the order in which they start. */
  #started = 0
  #listed = { reading: 0, at: -Infinity }
  /** Requests up to this number began before the latest known change. */
  #staleUpTo = 0
  #current: { reading: number; done: Promise<void> } | undefined

  constructor(ports: Pick<TeamTrustPorts, 'api' | 'clock' | 'live'>) {
    this.#ports = ports
  }

  /** The latest list. */
  get list(): readonly TeamView[] {
    return this.#list
  }

  find(teamId: string): TeamView | undefined {
    return this.#list.find(({ id }) => id === teamId)
  }

  /** Pass this mark to get a list that was requested after it. */
  get mark(): number {
    return this.#started
  }

  markChanged(): void {
    this.#staleUpTo = this.#started
  }

  clear(): void {
    this.#list = []
    this.#listed = { reading: 0, at: -Infinity }
    this.markChanged()
  }

  async read(since?: number): Promise<readonly TeamView[]> {
    const { reading, at } = this.#listed
    const isRecent = this.#ports.live() && Math.abs(this.#ports.clock() - at) < TEAMS_FRESH_MS
    const isAfterMark = since !== undefined && reading > since
    if (reading > this.#staleUpTo && (isRecent || isAfterMark)) return this.#list
    if (!this.#current || this.#current.reading <= this.#staleUpTo) {
      const current = { reading: this.#started + 1, done: this.#ask() }
      this.#current = current
      const end = () => {
        if (this.#current === current) this.#current = undefined
      }
      current.done.then(end, end)
    }
    await this.#current.done
    return this.#list
  }

  /** Always sends a request. A server without teams returns an empty list. */
  async refresh(): Promise<readonly TeamView[]> {
    await this.#ask(true)
    return this.#list
  }

  /**
   * Runs a step that the server accepts only once. If it fails, `findResult` tells from the new list and the former one
   * whether it was done: the answer to this attempt or an earlier one may have been lost.
   */
  async changeOnce<Result>(
    step: () => Promise<Result>,
    findResult: (now: readonly TeamView[], before: readonly TeamView[]) => Result | undefined,
  ): Promise<Result> {
    const [before, wasRead] = [this.#list, this.#listed.reading > 0]
    try {
      return await step()
    } catch (error) {
      const now = wasRead ? await this.refresh().catch(() => before) : before
      const result = now === before ? undefined : findResult(now, before)
      if (result === undefined) throw error
      return result
    }
  }

  async #ask(mayLackRoute = false): Promise<void> {
    const reading = ++this.#started
    const at = this.#ports.clock()
    const list = await this.#ports.api['teams.list']().catch((error: unknown) => {
      if (mayLackRoute && isMissingRoute(toVelmarchError(error))) return []
      throw error
    })
    // An earlier response may arrive later.
    if (reading < this.#listed.reading) return
    this.#list = list
    this.#listed = { reading, at }
  }
}
