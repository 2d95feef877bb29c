import { createLogger } from '#core-model/logger'
import { fromB64U } from '#core-model/bytes'
import type { RouteResponse } from '#contract/api/routes'
import { areEarlierKeys, decodePublicKeys, publicKeyFingerprint } from '#crypto/member-keys'
import type { EarlierKeysOf, PublicKeys } from '#crypto/checker/accept'
import type { TeamStatement } from '#crypto/statements/codec'
import { concernsAccount, isMissingRoute, toVelmarchError } from '../client/errors.ts'
import type { TeamTrustPorts } from './ports.ts'
import type { TeamList } from './team-list.ts'

const logger = createLogger('core-sync')

/** Enough for 10,000 members. */
const MAX_PAGES = 50

/** More resets than any account will have. */
const MAX_RESETS = 32

type Keys = ReadonlyMap<string, PublicKeys>
type Ports = Pick<TeamTrustPorts, 'api' | 'session' | 'clock' | 'store' | 'crypto'>
type EarlierKeys = PublicKeys & Pick<RouteResponse<'users.keys.earlier'>, 'next'>

/** The public keys of team members, as the server returns them. Other modules decide which to trust. */
export class MemberKeys {
  readonly #ports: Ports
  readonly #teams: TeamList
  #cache = new Map<string, PublicKeys>()
  /** By fingerprint. */
  readonly #earlier = new Map<string, EarlierKeys>()
  /** One request per team serves all callers that wait for it. */
  #readings = new Map<string, Promise<Keys>>()
  readonly #last = new Map<string, { at: number; keys: Keys }>()
  #areReadOneByOne = false

  constructor(ports: Ports, teams: TeamList) {
    this.#ports = ports
    this.#teams = teams
  }

  async of(userId: string): Promise<PublicKeys> {
    const own = this.#own(userId)
    if (own) return own
    const known = this.#cache.get(userId)
    if (known) return known
    const teams = this.#teams.list.filter(
      ({ ownerId, members }) => ownerId === userId || members.some((member) => member.userId === userId),
    )
    await Promise.all(teams.map(({ id }) => this.#readOnce(id)))
    return this.#cache.get(userId) ?? this.fresh(userId)
  }

  /** The server's current keys. */
  async fresh(userId: string): Promise<PublicKeys> {
    const own = this.#own(userId)
    if (own) return own
    const cache = this.#cache
    const keys = decodePublicKeys(await this.#ports.api['users.keys.get']({ params: { id: userId } }))
    cache.set(userId, keys)
    return keys
  }

  /**
   * Keys that an account had before it was reset. The caller knows their fingerprint, so no server can replace them.
   */
  async earlier(userId: string, fingerprint: string): Promise<PublicKeys | undefined> {
    const pinned = await this.#ports.store.pinnedKeys.get(userId)
    const keys = pinned?.fingerprint === fingerprint ? decodePublicKeys(pinned) : undefined
    return keys && fingerprintOf(keys) === fingerprint ? keys : this.#readEarlier(userId, fingerprint)
  }

  readonly allEarlier: EarlierKeysOf = async (userId, fingerprint) => {
    const first = await this.earlier(userId, fingerprint)
    return first ? [first, ...((await this.#since(userId, fingerprint)) ?? []).slice(0, -1)] : []
  }

  /** Whether this account had these keys before it was reset. */
  async wereOwn(fingerprint: string): Promise<boolean> {
    const { userId, userKeys } = this.#ports.session
    return userId !== undefined && userKeys !== undefined && (await this.#since(userId, fingerprint)) !== undefined
  }

  /**
   * All keys that an account has had since these, the present ones last. Undefined if not each of them has signed that
   * it replaces the ones before.
   */
  async #since(userId: string, fingerprint: string): Promise<PublicKeys[] | undefined> {
    const current = await this.of(userId)
    const found: PublicKeys[] = []
    let reached = fingerprint
    while (reached !== fingerprintOf(current)) {
      const next = (await this.#readEarlier(userId, reached))?.next
      if (!next || found.length === MAX_RESETS) return undefined
      const isCurrent = next.fingerprint === fingerprintOf(current)
      const keys = isCurrent ? current : await this.#readEarlier(userId, next.fingerprint)
      const signature = fromB64U(next.signature)
      if (!keys || !areEarlierKeys(this.#ports.crypto, userId, reached, signature, keys.signPk)) return undefined
      found.push(keys)
      reached = next.fingerprint
    }
    return found
  }

  /** The keys of all members of a team, except for this account's. May be up to `maxAgeMs` old. */
  async ofTeam(teamId: string, maxAgeMs: number): Promise<Keys> {
    const last = this.#last.get(teamId)
    return last && Math.abs(this.#ports.clock() - last.at) < maxAgeMs ? last.keys : this.#read(teamId)
  }

  /** Makes the next call ask the server again. */
  refresh(): void {
    // Requests in progress fill the old cache, which is no longer used.
    this.#cache = new Map()
    this.#readings = new Map()
  }

  clear(): void {
    this.refresh()
    this.#last.clear()
    this.#earlier.clear()
    this.#areReadOneByOne = false
  }

  /** This account's own keys, which are never taken from the server. */
  #own(userId: string): PublicKeys | undefined {
    const { session } = this.#ports
    return userId === session.userId ? session.userKeys : undefined
  }

  async #readEarlier(userId: string, fingerprint: string): Promise<EarlierKeys | undefined> {
    const known = this.#earlier.get(fingerprint)
    if (known) return known
    try {
      const { next, ...texts } = await this.#ports.api['users.keys.earlier']({ params: { id: userId, fingerprint } })
      const keys = decodePublicKeys(texts)
      if (fingerprintOf(keys) !== fingerprint) return undefined
      const earlier = { ...keys, next }
      this.#earlier.set(fingerprint, earlier)
      return earlier
    } catch (error) {
      if (concernsAccount(toVelmarchError(error))) throw error
      // The account never had them, or was reset when the server did not keep them yet.
      return undefined
    }
  }

  #readOnce(teamId: string): Promise<Keys> {
    const reading = this.#readings.get(teamId) ?? this.#read(teamId)
    this.#readings.set(teamId, reading)
    return reading
  }

  async #read(teamId: string): Promise<Keys> {
    const found = new Map<string, PublicKeys>()
    if (this.#areReadOneByOne) return found
    const cache = this.#cache
    try {
      await this.#readPages(teamId, found)
    } catch (error) {
      const failure = toVelmarchError(error)
      if (isMissingRoute(failure)) this.#areReadOneByOne = true
      else logger.warn("a team's member keys could not be read at once", { code: failure.code })
      return found
    }
    this.#last.set(teamId, { at: this.#ports.clock(), keys: found })
    for (const [userId, keys] of found) cache.set(userId, keys)
    return found
  }

  async #readPages(teamId: string, found: Map<string, PublicKeys>): Promise<void> {
    const { api, session } = this.#ports
    let after: string | undefined
    for (let page = 0; page < MAX_PAGES; page++) {
      const query = after === undefined ? {} : { after }
      const { keys, more } = await api['teams.keys.list']({ params: { id: teamId }, query })
      for (const { userId, ...texts } of keys) {
        if (userId === session.userId) continue
        try {
          found.set(userId, decodePublicKeys(texts))
        } catch {
          // Invalid keys are skipped. Whoever needs them requests them separately, and gets the error.
        }
      }
      after = keys.at(-1)?.userId
      if (!more || after === undefined) return
    }
  }
}

/** The signed key of a former member, by which they are recognized if they return. */
export function formerKeyOf(statement: TeamStatement, userId: string): string | undefined {
  const removed = statement.v === 3 ? statement.removed : []
  return [...removed, ...statement.formerOwners].find((former) => former.userId === userId)?.fp
}

export const fingerprintOf = ({ boxPk, signPk }: PublicKeys): string => publicKeyFingerprint(boxPk, signPk)
