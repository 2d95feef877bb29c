import type { SyncReport } from '#core-model/account/sync-records'
import { fromB64U } from '#core-model/bytes'
import { VelmarchError } from '#core-model/errors'
import { createLogger } from '#core-model/logger'
import type { Vault } from '#core-model/records/entities'
import { TaskQueue } from '#core-model/task-queue'
import type { VaultKeyWire, VaultWire } from '#contract/api/vaults'
import { signedVaultPolicy } from '#crypto/checker/vault-trust'
import type { KeyRing } from '#crypto/envelope'
import { unwrapVaultKey } from '#crypto/keys'
import type { ApiClient } from '../client/api-client.ts'
import { concernsAccount, toVelmarchError } from '../client/errors.ts'
import { openVaultName } from '../client/vault-name.ts'
import type { EngineContext } from './context.ts'
import { KEPT_VAULTS, KeptVaults, removeVault } from './detach.ts'
import { quarantineIndex } from './quarantine.ts'
import { addError, emptyReport, mergeReport } from './report.ts'
import { type TeamTrust, TRUST_CLOSE_CODES, type VaultGate } from './team-trust.ts'

const logger = createLogger('core-sync')

const NOT_ACCEPTED = 'TEAM_NOT_ACCEPTED'
const DELETED = 'TEAM_VAULT_DELETED'
const WITHHELD = 'TEAM_VAULT_WITHHELD'
/** Errors after which the vault's keys cannot be trusted until the vaults are read again. */
const CLOSES_THE_VAULT: ReadonlySet<string> = new Set([
  'MEMBER_KEY_CHANGED',
  'CRYPTO_BAD_SIGNATURE',
  'TEAM_KEY_UNVERIFIED',
])

interface Collaborators {
  context: EngineContext
  api: Pick<ApiClient, 'vaults.list'>
  trust: TeamTrust
  refreshMs: number
  afterTrustRefresh: (vaults: readonly VaultWire[]) => Promise<void>
}

/** The vaults of the account and their keys, according to the server's list and the teams' signed statements. */
export class VaultList {
  readonly #deps: Collaborators
  readonly #queue = new TaskQueue()
  #next: { reports: SyncReport[]; done: Promise<void> } | undefined
  #isStale = true
  #readAt = -Infinity

  constructor(collaborators: Collaborators) {
    this.#deps = collaborators
  }

  get isStale(): boolean {
    return this.#isStale
  }

  markStale(): void {
    this.#isStale = true
    this.#deps.trust.teamsChanged()
  }

  async refreshWhenDue(report: SyncReport): Promise<void> {
    const { context, refreshMs } = this.#deps
    // The clock may have been set back.
    const isOld = Math.abs(context.clock() - this.#readAt) >= refreshMs
    // A new key may be able to decrypt quarantined items.
    if (this.#isStale || isOld || (await quarantineIndex(context.store)).length > 0) await this.refresh(report)
  }

  /** Runs one refresh at a time. Calls during a refresh share the next one, and get its problems. */
  refresh(report: SyncReport = emptyReport()): Promise<void> {
    if (this.#next) {
      this.#next.reports.push(report)
      return this.#next.done
    }
    const reports = [report]
    const done = this.#queue.run(async () => {
      this.#next = undefined
      const own = emptyReport()
      // Changes from here on require another refresh.
      this.#isStale = false
      try {
        await this.#read(own)
        this.#readAt = this.#deps.context.clock()
      } catch (error) {
        this.#isStale = true
        throw error
      } finally {
        for (const one of reports) mergeReport(one, own)
      }
    })
    this.#next = { reports, done }
    return done
  }

  /** The vaults that take part in sync. One that the person has not accepted yet is read, but never written. */
  async open(): Promise<Vault[]> {
    const { store, session } = this.#deps.context
    const open = []
    for (const vault of await store.listVaults()) {
      const isClosed = session.closedVaults.has(vault.id) && !session.pullOnly.has(vault.id)
      if (isSyncedVault(vault) && !isClosed && (await session.ring(vault.id)).size > 0) open.push(vault)
    }
    return open
  }

  /** Hides vaults that the account may no longer read. They are removed once the server can be reached. */
  async holdEnded(): Promise<void> {
    const { context, trust } = this.#deps
    const ended = trust.closeEnded()
    for (const vaultId of ended) context.session.closedVaults.set(vaultId, 'TEAM_VAULT_NOT_SIGNED')
    for (const vault of await context.store.listVaults())
      if (ended.includes(vault.id)) await this.#hold(vault, 'pending')
  }

  /** With `onlyGone`, throws if the server still lists the team. */
  async removeTeam(teamId: string, onlyGone: boolean): Promise<void> {
    const { context, trust } = this.#deps
    await (onlyGone ? trust.forget(teamId) : trust.drop(teamId))
    for (const vault of await context.store.listVaults())
      if (vault.kind === 'team' && vault.teamId === teamId) await this.#loseVault(vault)
    this.markStale()
  }

  async #read(report: SyncReport): Promise<void> {
    const { api, trust, afterTrustRefresh } = this.#deps
    const listed = await api['vaults.list']()
    // Comes first, because everything below relies on this list.
    await this.#assertConsistent(listed)
    await trust.refresh(listed, report)
    await afterTrustRefresh(listed).catch((error: unknown) => {
      logger.warn('after the trust refresh', { code: toVelmarchError(error).code })
    })
    const known = await this.#known()
    for (const vault of listed) await this.#readVault(vault, known.get(vault.id), report)
    const listedIds = new Set(listed.map(({ id }) => id))
    const unlisted = [...known.values()].filter((vault) => isSyncedVault(vault) && !listedIds.has(vault.id))
    // A personal vault disappears only when the account is reset, which creates another one.
    if (unlisted.some(({ kind }) => kind === 'personal')) await this.#assertReplaced(listedIds)
    for (const vault of unlisted) await this.#settleUnlisted(vault, report)
  }

  async #known(): Promise<Map<string, Vault>> {
    return new Map((await this.#deps.context.store.listVaults()).map((vault) => [vault.id, vault]))
  }

  async #assertConsistent(listed: readonly VaultWire[]): Promise<void> {
    const { store, session } = this.#deps.context
    const known = await this.#known()
    const kept = KeptVaults.safeParse(await store.meta.get(KEPT_VAULTS)).data ?? {}
    for (const vault of listed) {
      const { userId = session.userId } = kept[vault.id] ?? {}
      if (!isSameVault(vault, known.get(vault.id)) || userId !== session.userId)
        throw new VelmarchError('SYNC_ERROR', 'The server says that a vault belongs to others')
    }
    // A duplicate could give a team's vault the keys of another one.
    if (new Set(listed.map(({ id }) => id)).size < listed.length)
      throw new VelmarchError('SYNC_ERROR', 'The server lists a vault twice')
  }

  async #readVault(vault: VaultWire, known: Vault | undefined, report: SyncReport): Promise<void> {
    const { context, trust } = this.#deps
    const { session, crypto, clock, write } = context
    const { id, teamId } = vault
    if (TRUST_CLOSE_CODES.has(session.closedVaults.get(id) ?? '')) session.closedVaults.delete(id)
    session.pullOnly.delete(id)

    const gate = teamId === null ? undefined : trust.gate(id)
    if (teamId !== null && !(await this.#passGate(vault, teamId, gate, known, report))) return

    const ring = await session.ring(id)
    const code = teamId === null ? null : await trust.justifyRing(vault, ring)
    if (code !== null) {
      session.closedVaults.set(id, code)
      addError(report, code)
      logger.warn('team vault key not verified', { vaultId: id, code })
      return
    }
    await this.#openKeys(vault, ring, report)
    if (teamId !== null) this.#noteWriteVersion(vault, teamId, gate, ring)
    if (ring.size === 0) return

    const statement = gate?.kind === 'open' && gate.mode === 'signed' ? gate.statement : undefined
    const signed = statement && session.userId ? signedVaultPolicy(statement, id, session.userId, clock()) : null
    const isPending = session.pullOnly.has(id)
    const recordSessions = signed?.recordSessions ?? vault.recordSessions
    const record: Vault = {
      id,
      teamId,
      kind: vault.kind,
      keyVersion: vault.keyVersion,
      rotationRequired: vault.rotationRequired,
      name:
        openVaultName(crypto, ring, id, vault.encName) ?? known?.name ?? (teamId === null ? 'Personal' : 'Team vault'),
      // Unsent changes of a read-only vault are discarded, so the server must not be able to declare the person's own
      // vault read-only.
      permission: teamId === null ? 'owner' : isPending ? 'view' : (signed?.permission ?? vault.permission),
      loggingEnabled: signed?.loggingEnabled ?? vault.loggingEnabled,
      ...(recordSessions !== undefined && { recordSessions }),
      ...(isPending && { held: 'pending' }),
    }
    await write((store) => store.upsertVault(record))
  }

  /** Whether the vault's keys may be decrypted. */
  async #passGate(
    vault: VaultWire,
    teamId: string,
    gate: VaultGate | undefined,
    known: Vault | undefined,
    report: SyncReport,
  ): Promise<boolean> {
    const { context, trust } = this.#deps
    const { closedVaults, pullOnly } = context.session
    if (gate?.kind === 'open') return true
    if (gate?.kind === 'closed') {
      if (gate.code === DELETED && known) {
        if (!(await trust.keepsDeletedCopy(teamId, vault.id, known.name))) {
          await this.#removeVault(known)
          return false
        }
        await this.#hold(known, 'deleted')
      }
      // Otherwise existing data would stay in use without the device lock that the team requires.
      if (gate.code === 'TEAM_DEVICE_GATED' && known) await this.#hold(known, 'pending')
      closedVaults.set(vault.id, gate.code)
      addError(report, gate.code)
      return false
    }
    await trust.notePending(vault)
    closedVaults.set(vault.id, NOT_ACCEPTED)
    if (!gate?.statement) return false
    pullOnly.add(vault.id)
    return true
  }

  async #openKeys(vault: VaultWire, ring: KeyRing, report: SyncReport): Promise<void> {
    const { context, trust } = this.#deps
    const { session, write } = context
    const missing = vault.keys.filter(({ keyVersion }) => !ring.has(keyVersion))
    for (const envelope of missing.toSorted((a, b) => a.keyVersion - b.keyVersion)) {
      const { keyVersion } = envelope
      try {
        const key = await this.#openKey(vault, envelope)
        await write((store) => session.putVaultKey(vault.id, keyVersion, key, store))
        if (vault.teamId !== null) trust.markJustified(vault.id, keyVersion)
      } catch (error) {
        const failure = toVelmarchError(error)
        const { code } = failure
        if (concernsAccount(failure)) throw failure
        addError(report, code)
        logger.warn('vault key could not be opened', { vaultId: vault.id, code })
        if (CLOSES_THE_VAULT.has(code)) session.closedVaults.set(vault.id, code)
        if (code !== 'TEAM_KEY_BAD_ENVELOPE') return
      }
    }
  }

  async #openKey(vault: VaultWire, envelope: VaultKeyWire): Promise<Uint8Array> {
    const { context, trust } = this.#deps
    if (vault.teamId !== null) return trust.openEnvelope(vault, envelope)
    const { kek } = context.session
    if (!kek) throw new VelmarchError('LOCKED', 'Password required to unwrap vault key')
    return unwrapVaultKey(context.crypto, kek, vault.id, envelope.keyVersion, fromB64U(envelope.wrapped))
  }

  /**
   * A team that signs its keys also determines the version to write with. Until this device has that key, it writes
   * nothing.
   */
  #noteWriteVersion({ id }: VaultWire, teamId: string, gate: VaultGate | undefined, ring: KeyRing): void {
    const { context, trust } = this.#deps
    const { writeVersions } = context.session
    const statement = gate && 'statement' in gate ? gate.statement : undefined
    if (statement?.v !== 3) {
      writeVersions.delete(id)
      return
    }
    const signed = statement.vaults.find(({ vaultId }) => vaultId === id)
    if (!signed) return
    const isClosed = statement.closedVersions.some(({ vaultId, k }) => vaultId === id && k === signed.keyVersion)
    writeVersions.set(id, isClosed ? 0 : signed.keyVersion)
    if (isClosed || !ring.has(signed.keyVersion)) trust.noteKeyMissing(teamId, id, signed.keyVersion)
  }

  async #assertReplaced(listedIds: ReadonlySet<string>): Promise<void> {
    const vaults = await this.#deps.context.store.listVaults()
    if (!vaults.some(({ id, kind }) => kind === 'personal' && listedIds.has(id)))
      throw new VelmarchError('NOT_FOUND', 'The server no longer has the personal vault')
  }

  /** Handles a vault that the server no longer lists. That alone is no reason to delete anything of a team. */
  async #settleUnlisted(vault: Vault, report: SyncReport): Promise<void> {
    const { context, trust } = this.#deps
    const { id, teamId, name } = vault
    if (teamId === null) {
      await context.guard?.snapshot('vault-removed')
      await this.#removeVault(vault)
    } else if (await trust.keepsDeletedCopy(teamId, id, name)) {
      context.session.closedVaults.set(id, DELETED)
      await this.#hold(vault, 'deleted')
    } else if (await trust.keepsWithheldVault(teamId, id)) {
      context.session.closedVaults.set(id, WITHHELD)
      addError(report, trust.unmetRequirement(teamId) ?? WITHHELD)
    } else await this.#loseVault(vault)
  }

  async #hold(vault: Vault, held: NonNullable<Vault['held']>): Promise<void> {
    if (vault.held === held) return
    await this.#deps.context.write((store) => store.upsertVault({ ...vault, held, permission: 'view' }))
  }

  async #loseVault(vault: Vault): Promise<void> {
    // Comes first: if the process ended after the removal, the vault would be unknown.
    await this.#deps.context.guard?.vaultAccessLost(vault.id)
    await this.#removeVault(vault)
  }

  async #removeVault({ id }: Vault): Promise<void> {
    const { session, write } = this.#deps.context
    await write(async (store) => {
      await removeVault(store, id)
      await store.cursors.set(id, '0')
    })
    session.forgetVault(id)
    session.closedVaults.delete(id)
  }
}

/**
 * Whether the vault is still of the same kind. If the server could turn a personal vault into a team's, it could make
 * it disappear like an expired access.
 */
const isSameVault = ({ kind, teamId }: VaultWire, known: Vault | undefined): boolean =>
  (kind === 'team') === (teamId !== null) && (!known || known.teamId === teamId)

export const isSyncedVault = ({ kind }: Vault): boolean => kind !== 'local'
