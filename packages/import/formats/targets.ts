import type { ForwardKind } from '#core-model/records/forwards'
import { hopLabel, type Target } from '../addresses.ts'
import { type DraftBuilder, type DraftHost, loginConfig } from '../draft.ts'

/** The letters of the ssh options for forwards. */
export const FORWARD_LETTERS = new Map<string, ForwardKind>([
  ['L', 'local'],
  ['R', 'remote'],
  ['D', 'dynamic'],
])

/** Finds hosts of a draft by their name, or address and login, for formats that refer to jump hosts in this way. */
export class HostsByTarget {
  readonly #draft: DraftBuilder
  readonly #userKey: (user: string) => string
  readonly #hosts = new Map<string, DraftHost[]>()
  readonly #byName = new Map<string, DraftHost[]>()

  /** `userKey` returns the part of a user name that is compared. */
  constructor(draft: DraftBuilder, userKey = (user: string) => user) {
    this.#draft = draft
    this.#userKey = userKey
  }

  set(target: Target, host: DraftHost): void {
    this.#add(this.#hosts, this.#keyOf(target), host)
    this.#add(this.#byName, host.label, host)
  }

  hasName(name: string): boolean {
    return this.#byName.has(name)
  }

  #add(hosts: Map<string, DraftHost[]>, key: string, host: DraftHost): void {
    const known = hosts.get(key)
    // One in each group is enough.
    if (!known) hosts.set(key, [host])
    else if (!known.some(({ parentDraftId }) => parentDraftId === host.parentDraftId)) known.push(host)
  }

  /**
   * Creates a host at the top level if there is none. Undefined if the draft is full. `from` is the host that names it as its
   * jump host.
   */
  findOrAdd(target: Target, { label = hopLabel(target), from }: { label?: string; from?: DraftHost } = {}) {
    const known = this.#hosts.get(this.#keyOf(target)) ?? (from && this.#named(target, from))
    if (known) {
      const host = from && known.length > 1 ? this.#nearest(known, from) : known[0]
      if (host && !from) delete host.isOnlyHop
      return host
    }
    const config = loginConfig({ ...target, port: target.port ?? 22 })
    const host = this.#draft.addHost({ label, address: target.host, config })
    if (host && from) host.isOnlyHop = true
    if (host) this.set(target, host)
    return host
  }

  /** Those of that name in the groups around a host. Elsewhere, it may be another customer's. */
  #named({ user, host: name, port }: Target, from: DraftHost): DraftHost[] | undefined {
    const around = this.#draft.groupsAround(from)
    const isAround = ({ parentDraftId }: DraftHost) => parentDraftId === null || around.has(parentDraftId)
    const found = user || port ? [] : (this.#byName.get(name) ?? []).filter(isAround)
    return found.length > 0 ? found : undefined
  }

  /** The gateways of two customers may have the same private address. */
  #nearest(hosts: readonly DraftHost[], from: DraftHost): DraftHost | undefined {
    const around = this.#draft.groupsAround(from)
    const shared = hosts.map((host) => this.#draft.groupsAround(host).intersection(around).size)
    return hosts[shared.indexOf(Math.max(...shared))]
  }

  #keyOf({ host, port = 22, user = '' }: Target): string {
    return `${host.toLowerCase()}|${port}|${this.#userKey(user)}`
  }
}
