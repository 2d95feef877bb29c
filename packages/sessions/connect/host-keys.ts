import { isSharedVault } from '#core-model/records/approvals'
import type { Vault } from '#core-model/records/entities'
import type { KnownHost } from '#core-model/hosts/hosts'
import { newRecord } from '#core-model/ids'
import {
  hostPatternMatches,
  isKnownHostAt,
  type KnownHostMatch,
  knownHostOf,
  knownKeysOf,
  type KnownMachine,
  matchKnownHost,
  sameKey,
  splitKnownHost,
} from '#core-model/hosts/known-hosts'
import { createLogger } from '#core-model/logger'
import { personalVault } from '#core-model/records/personal-vault'
import { effective } from '#core-model/policy/policy'
import { policyScope } from '#core-model/policy/policy-catalogue'
import type { PromptPayload } from '#core-model/connect/prompts'
import { isEditable } from '#core-model/records/rights'
import { addressOf } from '#core-model/hosts/machine'
import type { Params } from '#rpc/methods'
import { knownHostRecord } from '#services/known-hosts/known-host-drafts'
import { soonSaved } from '../soon-saved.ts'
import type { SessionDeps } from './ports.ts'
import { filterInSlices } from '#store/time-slice'
import { SharedAnswers } from './shared-answers.ts'
import type { ConnectTarget } from './target.ts'
import { scopeOf, vaultOrPersonal } from './vaults.ts'

type PresentedKey = Params<'hostkey.verify'>
type Question = PromptPayload<'hostkey-new'>
type Ports = Pick<
  SessionDeps,
  'vaults' | 'entities' | 'writer' | 'settings' | 'policy' | 'prompts' | 'clock' | 'knownToSsh'
>

const logger = createLogger('session-services:connections')

export type HostKeyOutcome =
  | 'match'
  | 'revoked'
  | 'strict-unknown'
  /** The same, because of a team's policy. */
  | 'strict-team'
  | 'rejected'
  | 'accepted-once'
  /** The same, though another key is known. */
  | 'accepted-unexpected'
  | 'accepted'
  /** The same, as the key of another machine than the one that is known at this address. */
  | 'accepted-apart'
  | 'replaced'

/** The hop that presented a key. */
export interface HostKeyPlace {
  /** The hop's saved host. */
  hostId?: string | null
  /** The vault of the hop's saved host. */
  vaultId?: string | null
  jump?: boolean
  /** The vaults of all hops, because the policies of all their teams apply. */
  vaultIds?: (string | null)[]
  /**
   * The fingerprints of the keys that were known when the connect began, which is when the person was asked about what
   * others have changed. Whoever holds up the connection could otherwise add a key to a shared vault meanwhile.
   */
  knownKeys?: ReadonlySet<string>
}

export function isAccepted(outcome: HostKeyOutcome): boolean {
  return outcome === 'match' || outcome === 'replaced' || outcome.startsWith('accepted')
}

/** Checks a server's identity, by its known host key or by asking the person. */
export class HostKeyPolicy {
  readonly #ports: Ports
  readonly #accepted = new SharedAnswers<HostKeyOutcome>()
  /** Many connects at once may lead through the same machine. */
  readonly #keeping = new Set<string>()

  constructor(ports: Ports) {
    this.#ports = ports
  }

  async verify(key: PresentedKey, place: HostKeyPlace = {}): Promise<HostKeyOutcome> {
    const { hostId = null, vaultId = null, jump, vaultIds, knownKeys } = place
    const vaults = await this.#ports.vaults()
    const vault = vaultOrPersonal(vaults, vaultId)
    const sources = keySources(vaults, vaultId)
    const isLate = ({ marker, vaultId: holder, fingerprintSha256 }: KnownHost) =>
      marker !== 'revoked' &&
      holder === vault?.id &&
      isSharedVault(vault) &&
      knownKeys?.has(fingerprintSha256) === false
    const known = (await this.#knownFor(key, sources)).filter((record) => !isLate(record))
    const records = withoutOthers(known, key)
    if (isRevoked(key, records)) return 'revoked'

    const [saveVault] = sources
    const question = { ...key, canReplace: isEditable(vault), jump: jump || undefined }
    for (const source of sources) {
      const ofSource = records.filter((record) => record.vaultId === source?.id)
      const found = match(key, ofSource, this.#ports.clock())
      if (found.status === 'match' || found.status === 'revoked') return found.status
      if (found.status === 'mismatch') {
        const sameAddress = await this.#sameAddress(hostId, key, known)
        const changed = { ...question, canReplace: isEditable(source), sameAddress }
        return this.#askTogether(changed, hostId, saveVault, (signal) =>
          this.#askChanged(changed, hostId, found.entry, saveVault, signal),
        )
      }
    }

    const [other] = knownKeysOf(records, key)
    // Editing a jump host or a ProxyCommand changes the way to every machine behind it, and these are not new.
    if (!other && records.some(({ marker, publicKey }) => marker === 'none' && sameKey(publicKey, key.publicKey))) {
      await this.#keepForWay(key, saveVault)
      return 'match'
    }

    const policy = this.#ports.policy(vaultIds ? scopeOf(vaults, vaultIds) : policyScope([vault]))
    const own = { value: this.#ports.settings()['ssh.hostKeyPolicy'], set: true }
    const { value, by } = effective(policy, 'ssh.hostKeyPolicy', own) ?? { ...own, by: null }
    if (value === 'strict') return by ? 'strict-team' : 'strict-unknown'
    // An attacker in the middle could offer another type of key, so such a host must not be treated as new.
    const knownKey = other && { keyType: other.keyType, fingerprintSha256: other.fingerprintSha256 }
    const sameAddress = other && (await this.#sameAddress(hostId, key, known))
    const unknown = { ...question, knownKey, sameAddress }
    return this.#askTogether(unknown, hostId, saveVault, (signal) => this.#askNew(unknown, hostId, saveVault, signal))
  }

  /**
   * What is known of a machine before it presents its key: all that may count then, its own keys, and the name that these
   * are saved under.
   */
  async known(
    machine: KnownMachine,
    { hostId, vaultId }: Pick<ConnectTarget, 'hostId' | 'vaultId'>,
  ): Promise<{ all: KnownHost[]; own: KnownHost[]; alias: string }> {
    const all = await this.#knownFor(machine, keySources(await this.#ports.vaults(), vaultId))
    const apart = hostId ? knownHostOf(hostId, machine.alias) : undefined
    const isApart = all.some(({ marker, hostPattern }) => marker === 'none' && hostPattern === apart)
    const alias = isApart && apart ? apart : machine.alias
    return { all, own: knownKeysOf(withoutOthers(all, { alias }), { ...machine, alias }), alias }
  }

  /** Whether other saved hosts have the address, and the machine has presented the key of one of them. */
  async #sameAddress(
    hostId: string | null,
    { host, port, publicKey, alias }: PresentedKey,
    known: readonly KnownHost[],
  ): Promise<Question['sameAddress']> {
    const others = (await this.#ports.entities.listAll('host')).filter(
      (other) =>
        other.id !== hostId && addressOf(other) === host.toLowerCase() && (other.config.sshPort ?? port) === port,
    )
    if (others.length === 0) return undefined
    const isTheirs = known.some((entry) => {
      const { hostId: owner } = splitKnownHost(entry.hostPattern)
      const isOfOther = owner === undefined || others.some(({ id }) => id === owner)
      return entry.marker === 'none' && isOfOther && sameKey(entry.publicKey, publicKey)
    })
    if (isTheirs) return 'their-key'
    // A quick connection has no record that could keep a key of its own, and this host may have one already.
    return hostId !== null && splitKnownHost(alias).hostId === undefined ? 'new-key' : undefined
  }

  /**
   * The keys of this host, and all authorities and revocations. Comparing 10,000 hashed names takes a tenth of a second,
   * during which the event loop must go on.
   */
  async #knownFor(machine: KnownMachine, sources: readonly (Vault | undefined)[]): Promise<KnownHost[]> {
    const { host, port } = machine
    const lists = sources.flatMap((source) => (source ? [this.#ports.entities.list('known_host', source.id)] : []))
    // What others save counts for an address: only that is shown to the person who approves a shared host.
    const shared = new Set(sources.flatMap((source) => (source && isSharedVault(source) ? source.id : [])))
    const saved = await filterInSlices((await Promise.all(lists)).flat(), ({ marker, vaultId, hostPattern }) => {
      const isAbout = shared.has(vaultId) ? hostPatternMatches : isKnownHostAt
      return marker !== 'none' || isAbout(hostPattern, host, port)
    })
    const [own] = sources
    if (!own) return saved
    // A key that was accepted here is newer than what `ssh` knows.
    const isSaved = knownKeysOf(saved, machine).some(({ vaultId }) => vaultId === own.id)
    const bySsh = await filterInSlices(await this.#ports.knownToSsh(), ({ marker, hostPattern }) =>
      marker === 'none' ? !isSaved && hostPatternMatches(hostPattern, host, port) : true,
    )
    return [...saved, ...bySsh.flatMap((entry) => knownHostRecord(entry, own.id, this.#ports.clock()) ?? [])]
  }

  /** From then on, a change is noticed on this way, too. */
  async #keepForWay(key: PresentedKey, vault: Vault | undefined): Promise<void> {
    const id = JSON.stringify([key.alias, key.publicKey])
    if (!vault || this.#keeping.has(id)) return
    this.#keeping.add(id)
    // The key itself is known, so the login goes on.
    await this.#save(key, vault).catch((error: unknown) => logger.warn('a host key was not saved', { error }))
    this.#keeping.delete(id)
  }

  /**
   * An acceptance counts for all who ask about this key, unless it is not the expected one. Of hosts that share an address,
   * each has to be asked about.
   */
  async #askTogether(
    { alias, publicKey, sameAddress }: Question,
    hostId: string | null,
    vault: Vault | undefined,
    ask: (signal: AbortSignal) => Promise<HostKeyOutcome>,
  ): Promise<HostKeyOutcome> {
    const id = JSON.stringify([alias, publicKey, vault?.id, sameAddress && hostId])
    const outcome = await this.#accepted.ask(id, ask, (accepted) => accepted)
    if (isAccepted(outcome) && outcome !== 'accepted-unexpected') this.#accepted.give(id, outcome)
    return outcome
  }

  async #askNew(
    question: Question,
    hostId: string | null,
    vault: Vault | undefined,
    signal: AbortSignal,
  ): Promise<HostKeyOutcome> {
    const { accept, once, isOther } = await this.#ports.prompts.request('hostkey-new', question, signal)
    if (!accept) return 'rejected'
    if (once || !question.canReplace || !vault) return question.knownKey ? 'accepted-unexpected' : 'accepted-once'
    if (isOther && hostId) return this.#keepApart(question, hostId, vault)
    await this.#save(question, vault)
    return 'accepted'
  }

  /** The only way to continue is to replace the old key, or to keep the new one for another machine. */
  async #askChanged(
    question: Question,
    hostId: string | null,
    old: KnownHost,
    vault: Vault | undefined,
    signal: AbortSignal,
  ): Promise<HostKeyOutcome> {
    const payload = { ...question, oldFingerprintSha256: old.fingerprintSha256 }
    const { accept, replace = true, isOther } = await this.#ports.prompts.request('hostkey-changed', payload, signal)
    if (!accept || !replace || !question.canReplace || !vault) return 'rejected'
    if (isOther && hostId) return this.#keepApart(question, hostId, vault)
    const { alias } = question
    const isHashed = old.hostPattern.startsWith('|') && splitKnownHost(alias).way.length === 0
    const names = old.hostPattern.split(',')
    const others = names.filter((name) => name.trim().toLowerCase() !== alias.toLowerCase())
    const isOurs = old.vaultId === vault.id
    await this.#save(question, vault, isOurs && (isHashed || others.length === 0) ? old : undefined)
    // A pattern that also matches other hosts is still valid for those.
    if (isOurs && others.length > 0 && others.length < names.length)
      await this.#ports.writer.save({ ...old, hostPattern: others.join(), updatedAt: this.#ports.clock() })
    return 'replaced'
  }

  /** From then on, no key of others at this address counts for the host, nor its own for them. */
  async #keepApart(key: PresentedKey, hostId: string, vault: Vault): Promise<HostKeyOutcome> {
    await this.#save({ ...key, alias: knownHostOf(hostId, key.alias) }, vault)
    return 'accepted-apart'
  }

  async #save(key: PresentedKey, vault: Vault, replaced?: KnownHost): Promise<void> {
    const { alias, port, keyType, publicKey, fingerprintSha256 } = key
    const now = this.#ports.clock()
    const saved = this.#ports.writer.save({
      ...newRecord(vault.id, now),
      type: 'known_host',
      hostPattern: alias,
      port,
      marker: 'none',
      ...replaced,
      updatedAt: now,
      keyType,
      publicKey,
      fingerprintSha256,
    })
    await soonSaved(saved)
  }
}

/**
 * A key that one member accepts is not valid for the whole team: it is saved in the personal vault, which is searched
 * first.
 */
function keySources(vaults: readonly Vault[], vaultId: string | null): (Vault | undefined)[] {
  const vault = vaultOrPersonal(vaults, vaultId)
  const personal = personalVault(vaults)
  return vault !== personal && isSharedVault(vault) ? [personal, vault] : [vault]
}

/** Without the keys that another host has for itself. */
const withoutOthers = (known: readonly KnownHost[], { alias }: Pick<KnownMachine, 'alias'>): KnownHost[] =>
  known.filter(
    ({ marker, hostPattern }) =>
      marker !== 'none' || hostPattern === alias || splitKnownHost(hostPattern).hostId === undefined,
  )

/** A revocation by the person or in the host's vault applies to every host of it, whatever the other one contains. */
function isRevoked(key: PresentedKey, records: readonly KnownHost[]): boolean {
  const revoked = records.filter(({ marker }) => marker === 'revoked')
  if (revoked.some(({ fingerprintSha256 }) => fingerprintSha256 === key.cert?.caFingerprintSha256)) return true
  return matchKnownHost(revoked, key, key.keyType, key.publicKey).status === 'revoked'
}

function match(key: PresentedKey, records: readonly KnownHost[], now: number): KnownHostMatch {
  const { host, keyType, publicKey, cert } = key
  const isCertified =
    cert?.certType === 'host' && !cert.expired && cert.validAfter <= now && cert.principals.includes(host)
  const isAuthority = ({ marker, fingerprintSha256 }: KnownHost): boolean =>
    marker === 'cert-authority' && fingerprintSha256 === cert?.caFingerprintSha256
  const caPublicKey = isCertified ? records.find(isAuthority)?.publicKey : undefined
  return matchKnownHost(records, key, keyType, publicKey, { caPublicKey })
}
