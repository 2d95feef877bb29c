/** Several for each account of a large server. */
const MAX_NETWORKS = 100_000

/** The networks from which each account was last used, in memory only. Its devices make requests every minute. */
export class KnownNetworks {
  readonly #networks = new Set<string>()

  add(userId: string, address: string): void {
    const network = `${userId} ${address}`
    // Inserted again, so that the newest is last.
    this.#networks.delete(network)
    this.#networks.add(network)
    const [oldest] = this.#networks
    if (this.#networks.size > MAX_NETWORKS && oldest !== undefined) this.#networks.delete(oldest)
  }

  has(userId: string, address: string): boolean {
    return this.#networks.has(`${userId} ${address}`)
  }
}
