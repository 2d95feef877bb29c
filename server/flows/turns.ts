type Start = () => void

/** Runs tasks one at a time. Teams take turns, and so do the addresses within a team, however many tasks each has. */
export class Turns {
  readonly #waiting = new Map<string, Map<string, Start[]>>()
  #isBusy = false

  async run<Result>(teamId: string, address: string, task: () => Promise<Result>): Promise<Result> {
    if (this.#isBusy) await new Promise<void>((start) => this.#add(teamId, address, start))
    this.#isBusy = true
    try {
      return await task()
    } finally {
      const start = this.#next()
      if (start) start()
      else this.#isBusy = false
    }
  }

  #add(teamId: string, address: string, start: Start): void {
    const addresses = this.#waiting.get(teamId) ?? new Map<string, Start[]>()
    this.#waiting.set(teamId, addresses)
    addresses.set(address, [...(addresses.get(address) ?? []), start])
  }

  /** The first one in both maps. Whatever else it has waiting moves to their ends. */
  #next(): Start | undefined {
    const [team] = this.#waiting
    const [first] = team?.[1] ?? []
    if (!team || !first) return undefined
    const [[teamId, addresses], [address, [start, ...others]]] = [team, first]
    addresses.delete(address)
    if (others.length > 0) addresses.set(address, others)
    this.#waiting.delete(teamId)
    if (addresses.size > 0) this.#waiting.set(teamId, addresses)
    return start
  }
}
