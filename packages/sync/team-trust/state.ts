import { z } from 'zod'
import { errorWithText } from '#core-model/error-text'
import { fromB64U, toB64U } from '#core-model/bytes'
import { isSame } from '#core-model/canonical-json'
import { createLogger } from '#core-model/logger'
import { TaskQueue } from '#core-model/task-queue'
import type { PublicKeys, TrustedStatement } from '#crypto/checker/accept'
import type { UserKeys } from '#crypto/keys'
import { decodeAnyTeamStatement, teamStatementHash, type TeamStatementWire } from '#crypto/statements/codec'
import type { TeamStatementV3 } from '#crypto/statements/statement-v3'
import { PassedTime, SettledTime } from '#services/device/clock'
import type { ValueName } from '#store/stored-names'
import { fingerprintOf, MemberKeys } from './member-keys.ts'
import type { TeamTrustPorts } from './ports.ts'
import type { Moment } from './chain-state.ts'
import { newRecord, limitRestorable, TeamRecord } from './records.ts'
import { TeamList } from './team-list.ts'
import { TeamVaults } from './team-vaults.ts'

const logger = createLogger('core-sync')

export interface Me {
  userId: string
  keys: UserKeys
}

/** The newest statement of each team that any of the account's devices has verified. */
export type RecordedHeads = Readonly<Record<string, { epoch: number; hash: string }>>

/** What holds for a team at the moment. It is not stored: after a start, it is found out again. */
interface TeamStatus {
  /** The server says that it has no statements for this team. */
  lacksStatements: boolean
  /** The chain was read completely, with no statement refused. */
  isAtLatest: boolean
  /** This device is creating the team, and will sign its first statement. */
  isBeingCreated: boolean
  /** This device is offering the team to a member, and has not signed that yet. */
  isBeingOffered: boolean
  /** The team lists a key for this account that it never had: the server may have given the owner its own. */
  isOwnKeyReplaced: boolean
  /** There are proposals that wait for this account, which owns the team. */
  hasProposals: boolean
  /** The server was restored from a backup, and has refused to take the newest statement from this device. */
  isLost: boolean
  /** When this device last tried to sign a checkpoint. */
  checkpointTriedAt: number
}

const UNKNOWN: Readonly<TeamStatus> = {
  lacksStatements: false,
  isAtLatest: false,
  isBeingCreated: false,
  isBeingOffered: false,
  isOwnKeyReplaced: false,
  hasProposals: false,
  isLost: false,
  checkpointTriedAt: -Infinity,
}

const Fingerprints = z.record(z.string(), z.string())

/**
 * What this device knows about the account's teams. `note` and `update` change a team's stored record, `setStatus` what
 * is not stored, and `takeHead` its verified statement. `vaults` has the results of the latest refresh.
 */
export class TrustState {
  readonly ports: TeamTrustPorts
  readonly teams: TeamList
  readonly keys: MemberKeys
  readonly vaults = new TeamVaults()
  /**
   * The text with which each proposal was first listed. Its proposer could sign two with one id, and the server list the
   * second one once the person has read the first.
   */
  readonly proposals = new Map<string, string>()
  readonly #heads = new Map<string, TrustedStatement>()
  /** Teams whose stored statement cannot be read. It is fetched from the server again. */
  readonly #damaged = new Set<string>()
  readonly #statuses = new Map<string, Readonly<TeamStatus>>()
  #recordedHeads: RecordedHeads = {}
  /** Whether this server has ever returned statements. If so, and it returns none now, it withholds them. */
  #hasServed = false
  readonly #records = new Map<string, TeamRecord>()
  readonly #unsaved = new Set<string>()
  /** Teams in the stored index, from which the next start loads the records. */
  readonly #indexed = new Set<string>()
  readonly #queues = new Map<string, TaskQueue>()
  #loading: { userId: string; done: Promise<void> } | undefined
  readonly #passed: PassedTime

  constructor(ports: TeamTrustPorts) {
    this.ports = ports
    this.teams = new TeamList(ports)
    this.keys = new MemberKeys(ports, this.teams)
    this.#passed = new PassedTime(ports.store.meta, () => this.now)
  }

  get now(): number {
    return this.ports.clock()
  }

  get moment(): Moment {
    return { now: this.now, passed: this.#passed.now }
  }

  /** For what is deleted because of its age. */
  settledTime(): Promise<number> {
    return new SettledTime(this.ports.store.meta, () => this.now).now()
  }

  /** To be called regularly, see `PassedTime`. */
  notePassed(): Promise<void> {
    return this.#passed.note()
  }

  /** Undefined while the account's keys are locked. */
  get me(): Me | undefined {
    const { userId, userKeys } = this.ports.session
    return userId !== undefined && userKeys ? { userId, keys: userKeys } : undefined
  }

  /** The account that these records belong to. The session may already belong to another one. */
  get userId(): string {
    const { userId } = this.ports.session
    const isOther = this.#loading !== undefined && this.#loading.userId !== userId
    if (userId === undefined || isOther) throw errorWithText('LOCKED_account')
    return userId
  }

  get records(): readonly TeamRecord[] {
    return [...this.#records.values()]
  }

  /** Undefined if the person has never decided about the team on this device. */
  find(teamId: string): TeamRecord | undefined {
    return this.#records.get(teamId)
  }

  record(teamId: string): TeamRecord {
    return this.#records.get(teamId) ?? newRecord(teamId)
  }

  /** The newest verified statement of each team. */
  get heads(): ReadonlyMap<string, TrustedStatement> {
    return this.#heads
  }

  /** To be called within `exclusive`. */
  takeHead(head: TrustedStatement): void {
    this.#heads.set(head.statement.teamId, head)
  }

  headV3(teamId: string): (TrustedStatement & { statement: TeamStatementV3 }) | undefined {
    const head = this.#heads.get(teamId)
    if (head?.statement.v !== 3) return undefined
    return { ...head, statement: head.statement }
  }

  isDamaged(teamId: string): boolean {
    return this.#damaged.has(teamId)
  }

  status(teamId: string): Readonly<TeamStatus> {
    return this.#statuses.get(teamId) ?? UNKNOWN
  }

  setStatus(teamId: string, change: Partial<TeamStatus>): void {
    this.#statuses.set(teamId, { ...this.status(teamId), ...change })
  }

  get recordedHeads(): RecordedHeads {
    return this.#recordedHeads
  }

  takeRecordedHeads(heads: RecordedHeads): void {
    this.#recordedHeads = heads
  }

  /** The server's data may have changed. */
  markChanged(): void {
    this.teams.markChanged()
    for (const teamId of this.#statuses.keys()) this.setStatus(teamId, { isLost: false })
  }

  /** Loads the records of the signed-in account once. Concurrent calls share the same promise. */
  async load(): Promise<void> {
    const { userId } = this.ports.session
    if (userId === undefined) return
    if (this.#loading?.userId !== userId) {
      this.clear()
      const loading = { userId, done: this.#load(userId) }
      this.#loading = loading
      loading.done.catch(() => {
        if (this.#loading === loading) this.#loading = undefined
      })
    }
    await this.#loading?.done
  }

  /**
   * Changes the current version of a record and saves it. Changes that others made while the caller was waiting are
   * kept.
   */
  async update(teamId: string, change: (record: TeamRecord) => Partial<TeamRecord>): Promise<void> {
    this.note(teamId, change)
    await this.save(teamId)
  }

  /**
   * Like `update`, but only saved with the next update: records are long, and a refresh makes many small changes. Use
   * it for what would be found again.
   */
  note(teamId: string, change: (record: TeamRecord) => Partial<TeamRecord>): void {
    const before = this.record(teamId)
    const changes = change(before)
    const after = { ...before, ...changes, restorable: limitRestorable(before.restorable, changes.restorable) }
    if (this.#records.has(teamId) && isUnchanged(before, after)) return
    this.#records.set(teamId, after)
    this.#unsaved.add(teamId)
  }

  /** Writes only if something has changed. */
  async save(teamId: string): Promise<void> {
    const { userId } = this
    const record = this.#records.get(teamId)
    if (!this.#unsaved.delete(teamId) || !record) return
    await this.ports.store.meta.set(recordKey(userId, teamId), record)
    if (this.#indexed.has(teamId)) return
    this.#indexed.add(teamId)
    await this.#writeIndex(userId)
  }

  /**
   * Runs tasks of a team one after the other: reading its chain, signing for it, and accepting another key of its
   * owner. A task must not wait for another one of the same team.
   */
  exclusive<Result>(teamId: string, task: () => Promise<Result>): Promise<Result> {
    const queue = this.#queues.get(teamId) ?? new TaskQueue()
    this.#queues.set(teamId, queue)
    return queue.run(task)
  }

  /** If the team returns, the person is asked again. */
  async drop(teamId: string): Promise<void> {
    await this.load()
    const { userId } = this
    for (const each of [this.#records, this.#unsaved, this.#indexed, this.#heads]) each.delete(teamId)
    await this.ports.store.meta.set(recordKey(userId, teamId), null)
    await this.#writeIndex(userId)
  }

  clear(): void {
    for (const each of [this.#heads, this.#damaged, this.#statuses]) each.clear()
    for (const each of [this.#records, this.#unsaved, this.#indexed]) each.clear()
    this.#recordedHeads = {}
    this.vaults.clear()
    this.#hasServed = false
    this.#loading = undefined
    this.keys.clear()
    this.teams.clear()
  }

  /**
   * Whether a server without statements for this team is merely an older version. Devices that create teams or vaults
   * sign them, so for these it withholds the statements.
   */
  mayBeLegacy(teamId: string): boolean {
    const { created, createdVaults } = this.record(teamId)
    return !this.#hasServed && !this.#heads.has(teamId) && !created && createdVaults.length === 0
  }

  isLegacy(teamId: string): boolean {
    return this.status(teamId).lacksStatements && !this.#heads.has(teamId)
  }

  async noteServed(): Promise<void> {
    if (this.#hasServed) return
    this.#hasServed = true
    for (const key of this.#servedKeys(this.userId)) await this.ports.store.meta.set(key, true)
  }

  /** The fingerprints that the person has compared, by user id. */
  async verifiedKeys(): Promise<Record<string, string>> {
    return Fingerprints.safeParse(await this.ports.store.meta.get(verifiedKey(this.userId))).data ?? {}
  }

  async markVerified(userId: string, fingerprint: string): Promise<void> {
    const verified = { ...(await this.verifiedKeys()), [userId]: fingerprint }
    await this.ports.store.meta.set(verifiedKey(this.userId), verified)
  }

  /** This account's own keys need no pin, because they never come from the server. */
  async pinKeys(userId: string, keys: PublicKeys): Promise<void> {
    if (userId === this.userId) return
    const { pinnedKeys } = this.ports.store
    const fingerprint = fingerprintOf(keys)
    if ((await pinnedKeys.get(userId))?.fingerprint === fingerprint) return
    await pinnedKeys.put({ userId, fingerprint, boxPk: toB64U(keys.boxPk), signPk: toB64U(keys.signPk) })
  }

  async #load(userId: string): Promise<void> {
    const { meta } = this.ports.store
    await this.notePassed()
    const served = await Promise.all(this.#servedKeys(userId).map((key) => meta.get(key)))
    const index = z.array(z.string()).safeParse(await meta.get(indexKey(userId))).data ?? []
    const stored = await Promise.all(index.map((teamId) => meta.get(recordKey(userId, teamId))))
    this.#hasServed = served.includes(true)
    for (const [position, value] of stored.entries()) {
      if (value === null || value === undefined) continue
      const { data, error } = TeamRecord.safeParse(value)
      if (data) this.#take(data)
      else logger.warn('a team record could not be read', { teamId: index[position], problem: error.issues[0]?.path })
    }
  }

  /**
   * The signature was verified before the statement was stored. If the statement cannot be read, it is fetched from the
   * server again.
   */
  #take(record: TeamRecord): void {
    const { teamId, statement } = record
    const head = statement && reopened(statement)
    if (head) this.#heads.set(teamId, head)
    else if (statement) this.#damaged.add(teamId)
    this.#records.set(teamId, head ? record : { ...record, statement: null })
    this.#indexed.add(teamId)
  }

  async #writeIndex(userId: string): Promise<void> {
    await this.ports.store.meta.set(indexKey(userId), [...this.#indexed])
  }

  /**
   * For this account, and for any account of the profile, so that a server cannot pass for an older version after a new
   * account signs in.
   */
  #servedKeys(userId: string): ValueName[] {
    const { serverUrl = '' } = this.ports
    const origin = URL.canParse(serverUrl) ? new URL(serverUrl).origin : serverUrl
    return [`team-trust.served:${userId}:${origin}`, `team-trust.served:${origin}`]
  }
}

const recordKey = (userId: string, teamId: string) => `team-trust:${userId}:${teamId}` as const
const indexKey = (userId: string) => `team-trust.index:${userId}` as const
const verifiedKey = (userId: string) => `trust.verified:${userId}` as const

function reopened(signed: TeamStatementWire): TrustedStatement | undefined {
  try {
    const bytes = fromB64U(signed.body)
    return { signed, statement: decodeAnyTeamStatement(bytes), hash: teamStatementHash(bytes), bytes }
  } catch (error) {
    logger.warn('a stored team statement could not be read', { epoch: signed.epoch, error })
    return undefined
  }
}

function isUnchanged(before: TeamRecord, after: TeamRecord): boolean {
  // Compares most fields by reference, among them the statement, which may be long.
  const values = new Map<string, unknown>(Object.entries(before))
  return Object.entries(after).every(([name, value]) => isSame(values.get(name), value))
}
