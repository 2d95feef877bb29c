import type { ForwardKind } from '#core-model/records/forwards'
import { hopLabel, type Target } from '../addresses.ts'
import { type DraftBuilder, type DraftHost, loginConfig } from '../draft.ts'

/** The letters of the ssh options for forwards. */
export const FORWARD_LETTERS = new Map<string, ForwardKind>([
  ['L', 'local'],
  ['R', 'remote'],
  ['D', 'dynamic'],
])

/** Finds hosts of a draft by their address and login, for formats that refer to jump hosts in this way. */
export class HostsByTarget {
  readonly #draft: DraftBuilder
  readonly #userKey: (user: string) => string
  readonly #hosts = new Map<string, DraftHost[]>()

  /** `userKey` returns the part of a user name that is compared. */
  constructor(draft: DraftBuilder, userKey = (user: string) => user) {
    this.#draft = draft
    this.#userKey = userKey
  }

  set(target: Target, host: DraftHost): void {
    const key = this.#keyOf(target)
    const known = this.#hosts.get(key)
    // One in each group is enough.
    if (!known) this.#hosts.set(key, [host])
    else if (!known.some(({ parentDraftId }) => parentDraftId === host.parentDraftId)) known.push(host)
  }

  /** Creates a host at the top level if there is none. Undefined if the draft is full. */
  findOrAdd(target: Target, { label = hopLabel(target), from }: { label?: string; from?: DraftHost } = {}) {
    const known = this.#hosts.get(this.#keyOf(target))
    if (known) return from && known.length > 1 ? this.#nearest(known, from) : known[0]
    const config = loginConfig({ ...target, port: target.port ?? 22 })
    const host = this.#draft.addHost({ label, address: target.host, config })
    if (host) this.set(target, host)
    return host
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
