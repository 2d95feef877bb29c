import type { ForwardKind } from '#core-model/records/forwards'
import { hopLabel, type Target } from '../addresses.ts'
import { type DraftBuilder, type DraftHost, loginConfig } from '../draft.ts'

/** As the options of ssh name them. */
export const FORWARD_LETTERS = new Map<string, ForwardKind>([
  ['L', 'local'],
  ['R', 'remote'],
  ['D', 'dynamic'],
])

/** The hosts of a draft by where they log in, for formats that name a gateway by its address. */
export class HostsByTarget {
  readonly #draft: DraftBuilder
  readonly #userKey: (user: string) => string
  readonly #hosts = new Map<string, DraftHost>()

  /** `userKey`: what of a user name is compared. */
  constructor(draft: DraftBuilder, userKey = (user: string) => user) {
    this.#draft = draft
    this.#userKey = userKey
  }

  set(target: Target, host: DraftHost): void {
    this.#hosts.set(this.#keyOf(target), host)
  }

  /** Makes one at the top level when there is none; nothing once the draft is full. */
  findOrAdd(target: Target, label = hopLabel(target)): DraftHost | undefined {
    const config = loginConfig({ ...target, port: target.port ?? 22 })
    const host = this.#hosts.get(this.#keyOf(target)) ?? this.#draft.addHost({ label, address: target.host, config })
    if (host) this.set(target, host)
    return host
  }

  #keyOf({ host, port = 22, user = '' }: Target): string {
    return `${host.toLowerCase()}|${port}|${this.#userKey(user)}`
  }
}
