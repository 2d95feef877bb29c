import type { Host, KnownHost } from '#core-model/hosts/hosts'
import { hostPatternMatches, knownHostPatternFor, splitKnownHost } from '#core-model/hosts/known-hosts'

/** Short enough that a key press is delayed by at most a frame. */
const SLICE_MS = 4

/** Hashes, wildcards and negations have to be tested against every host. */
const NEEDS_TRYING = /[|*?!]/

type Entry = Pick<KnownHost, 'hostPattern' | 'vaultId'>

export interface HostPlaces {
  /** The port that a connection uses, inherited or not. */
  portOf: (host: Host) => number
  /** The last machine on the way to the host, as an entry names it. */
  gateOf: (host: Host) => string | undefined
}

/** Finds the saved hosts whose keys an entry is compared with: those of its own vault that match its pattern. */
export class HostLinks {
  readonly #hosts: readonly Host[]
  readonly #places: HostPlaces
  readonly #personalVaultId: string | undefined
  readonly #placesByName: Map<string, number[]>
  readonly #found = new Map<string, readonly Host[]>()
  #sliceEnd = 0
  /** Increases whenever `find` has matched a pattern to a host. */
  version = 0

  /** Entries in the personal vault apply to the hosts of all vaults. */
  constructor(hosts: readonly Host[], places: HostPlaces, personalVaultId?: string) {
    this.#hosts = hosts
    this.#places = places
    this.#personalVaultId = personalVaultId
    this.#placesByName = Map.groupBy(hosts.keys(), (at) =>
      knownHostPatternFor(hosts[at]!.address.toLowerCase(), places.portOf(hosts[at]!)),
    )
  }

  /** Immediate for plain names; for other patterns undefined until `find` has processed them. */
  known({ hostPattern, vaultId }: Entry): readonly Host[] | undefined {
    const { way, name, hostId } = splitKnownHost(hostPattern)
    const gate = way.at(-1)
    const atName = this.#matching(name)
    if (hostId !== undefined) return atName?.filter((host) => host.id === hostId)
    const matching = gate === undefined ? atName : atName?.filter((host) => this.#places.gateOf(host) === gate)
    return vaultId === this.#personalVaultId ? matching : matching?.filter((host) => host.vaultId === vaultId)
  }

  #matching(pattern: string): readonly Host[] | undefined {
    if (NEEDS_TRYING.test(pattern)) return this.#found.get(pattern)
    const names = new Set(pattern.split(',').map((name) => name.trim().toLowerCase()))
    const places = [...names].flatMap((name) => this.#placesByName.get(name) ?? [])
    return places.sort((a, b) => a - b).map((at) => this.#hosts[at]!)
  }

  /** Works in time slices, since one hash against 20,000 hosts takes 100 ms. Undefined if aborted. */
  async find(entry: Entry, signal: AbortSignal): Promise<readonly Host[] | undefined> {
    const pattern = splitKnownHost(entry.hostPattern).name
    if (this.#matching(pattern)) return this.known(entry)
    const linked = []
    for (const host of this.#hosts) {
      if (performance.now() > this.#sliceEnd) {
        await new Promise((resolve) => setTimeout(resolve))
        if (signal.aborted) return undefined
        this.#sliceEnd = performance.now() + SLICE_MS
      }
      if (hostPatternMatches(pattern, host.address, this.#places.portOf(host))) linked.push(host)
    }
    this.#found.set(pattern, linked)
    if (linked.length > 0) this.version++
    return this.known(entry)
  }
}
