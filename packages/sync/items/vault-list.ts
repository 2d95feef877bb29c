import { errorWithText } from '#core-model/error-text'
import type { SyncReport } from '#core-model/account/sync-records'
import { fromB64U } from '#core-model/bytes'
import { internalError } from '#core-model/errors'
import { createLogger } from '#core-model/logger'
import type { Vault } from '#core-model/records/entities'
import { FIRST_VAULT_NAME } from '#core-model/records/personal-vault'
import { TaskQueue } from '#core-model/task-queue'
import type { VaultKeyWire, VaultWire } from '#contract/api/vaults'
import { signedVaultPolicy } from '#crypto/checker/vault-trust'
import type { KeyRing } from '#crypto/envelope'
import { unwrapVaultKey } from '#crypto/keys'
import type { ApiClient } from '../client/api-client.ts'
import { concernsAccount, toVelmarchError } from '../client/errors.ts'
import { openVaultName } from '../client/vault-name.ts'
import { justifyRing, notePending, openEnvelope } from '../team-trust/envelopes.ts'
import { forgetTeam } from '../team-trust/decisions.ts'
import { closeEnded, keepsDeletedCopy, keepsWithheldVault } from '../team-trust/gate.ts'
import { refresh } from '../team-trust/refresh.ts'
import { absentVaults, unmetRequirement } from '../team-trust/requirements.ts'
import type { TrustState } from '../team-trust/state.ts'
import type { VaultGate } from '../team-trust/team-vaults.ts'
import {
  closeUntilAccepted,
  closeVault,
  forgetVault,
  hideVault,
  isRead,
  noteClosedVaults,
  reopenVault,
} from './closed-vaults.ts'
import type { EngineContext } from './context.ts'
import { removeVault } from './detach.ts'
import { noteJoined } from './joined-records.ts'
import { KEPT_VAULTS, KeptVaults } from './kept-vaults.ts'
import { quarantineIndex } from './quarantine.ts'
import { keepRejectedEdits } from './rejected-edits.ts'
import { addError, emptyReport, mergeReport } from './report.ts'

const logger = createLogger('core-sync')

const DELETED = 'TEAM_VAULT_DELETED'
const WITHHELD = 'TEAM_VAULT_WITHHELD'
/** Only the password opens the keys of the personal vault, which this device lacks. */
export const NO_PERSONAL_KEY = 'LOCKED'
/** Errors after which the vault's keys cannot be trusted. */
const CLOSES_THE_VAULT: ReadonlySet<string> = new Set([
  'MEMBER_KEY_CHANGED',
  'CRYPTO_BAD_SIGNATURE',
  'TEAM_KEY_UNVERIFIED',
])

interface Collaborators {
  context: EngineContext
  api: Pick<ApiClient, 'vaults.list'>
  trust: TrustState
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
    this.#deps.trust.markChanged()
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
    const { context } = this.#deps
    const open = []
    for (const vault of await context.store.listVaults())
      if (isSyncedVault(vault) && isRead(context, vault.id) && (await context.session.ring(vault.id)).size > 0)
        open.push(vault)
    return open
  }

  /** Hides vaults that the account may no longer read. They are removed once the server can be reached. */
  async holdEnded(): Promise<void> {
    const { context, trust } = this.#deps
    const ended = closeEnded(trust)
    for (const vaultId of ended) closeVault(context, vaultId, 'TEAM_ACCESS_ENDED')
    for (const vault of await context.store.listVaults())
      if (ended.includes(vault.id)) {
        await hideVault(context, vault, 'pending')
        context.guard?.vaultAccessEnded(vault.id)
      }
    if (ended.length > 0) await noteClosedVaults(context)
  }

  /** With `onlyGone`, throws if the server still lists the team. */
  async removeTeam(teamId: string, onlyGone: boolean): Promise<void> {
    const { context, trust } = this.#deps
    // The team's policy is forgotten with it.
    const mayCopyOut = context.mayCopyOut(teamId)
    await (onlyGone ? forgetTeam(trust, teamId) : trust.drop(teamId))
    for (const vault of await context.store.listVaults())
      if (vault.kind === 'team' && vault.teamId === teamId) await this.#loseVault(vault, mayCopyOut)
    this.markStale()
  }

  async #read(report: SyncReport): Promise<void> {
    const { api, trust, afterTrustRefresh } = this.#deps
    const listed = await api['vaults.list']()
    // Comes first, because everything below relies on this list.
    await this.#assertConsistent(listed)
    await refresh(trust, listed, report)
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
    await this.#noteClosed(listed)
  }

  /** Includes the vaults that this device never had, because a requirement of their team was not met before. */
  async #noteClosed(listed: readonly VaultWire[]): Promise<void> {
    const { context, trust } = this.#deps
    const teams = new Map(listed.map(({ id, teamId }) => [id, teamId]))
    const present = new Set([...teams.keys(), ...(await this.#known()).keys()])
    for (const vaultId of context.session.closedVaults.keys()) if (!present.has(vaultId)) forgetVault(context, vaultId)
    for (const { vaultId, teamId, code } of context.session.userId ? absentVaults(trust, present) : []) {
      closeVault(context, vaultId, code)
      teams.set(vaultId, teamId)
    }
    await noteClosedVaults(context, teams, (teamId) => trust.heads.get(teamId ?? '')?.statement.name)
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
        throw internalError('SYNC_ERROR', 'The server says that a vault belongs to others')
    }
    // A duplicate could give a team's vault the keys of another one.
    if (new Set(listed.map(({ id }) => id)).size < listed.length)
      throw internalError('SYNC_ERROR', 'The server lists a vault twice')
  }

  async #readVault(vault: VaultWire, known: Vault | undefined, report: SyncReport): Promise<void> {
    const { context, trust } = this.#deps
    const { session, crypto, clock, write } = context
    const { id, teamId } = vault
    reopenVault(context, id)

    const gate = teamId === null ? undefined : trust.vaults.gate(id)
    if (teamId !== null && !(await this.#passGate(vault, teamId, gate, known, report))) return

    const ring = await session.ring(id)
    const code = teamId === null ? null : await justifyRing(trust, vault, ring)
    if (code !== null) {
      closeVault(context, id, code)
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
        openVaultName(crypto, ring, id, vault.encName) ??
        known?.name ??
        (teamId === null ? FIRST_VAULT_NAME : 'Team vault'),
      // Unsent changes of a read-only vault are discarded, so the server must not be able to declare the person's own
      // vault read-only.
      permission: teamId === null ? 'owner' : isPending ? 'view' : (signed?.permission ?? vault.permission),
      loggingEnabled: signed?.loggingEnabled ?? vault.loggingEnabled,
      ...(recordSessions !== undefined && { recordSessions }),
      ...(isPending && { held: 'pending' }),
    }
    await write(async (store) => {
      // It was kept when this device left the account, and was used meanwhile.
      if (known?.kind === 'local') {
        const items = await store.listItems({ vaultId: id })
        await noteJoined(
          store,
          items.filter(({ type }) => type !== 'synced_settings'),
        )
      }
      await store.upsertVault(record)
    })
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
    if (gate?.kind === 'open') return true
    if (gate?.kind === 'closed') {
      if (gate.code === DELETED && known) {
        if (!(await keepsDeletedCopy(trust, teamId, vault.id, known.name))) {
          await this.#removeVault(known)
          return false
        }
        await hideVault(context, known, 'deleted')
      }
      // Otherwise existing data would stay in use without the device lock that the team requires.
      if (gate.code === 'TEAM_DEVICE_GATED' && known) await hideVault(context, known, 'pending')
      closeVault(context, vault.id, gate.code)
      addError(report, gate.code)
      return false
    }
    await notePending(trust, vault)
    const mayBeRead = gate?.statement !== undefined
    closeUntilAccepted(context, vault.id, mayBeRead)
    return mayBeRead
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
        if (vault.teamId !== null) trust.vaults.noteKeyOpened(vault.id, keyVersion)
      } catch (error) {
        const failure = toVelmarchError(error)
        const { code } = failure
        if (concernsAccount(failure) || code === NO_PERSONAL_KEY) throw failure
        addError(report, code)
        logger.warn('vault key could not be opened', { vaultId: vault.id, code })
        if (CLOSES_THE_VAULT.has(code)) closeVault(context, vault.id, code)
        if (code !== 'TEAM_KEY_BAD_ENVELOPE') return
      }
    }
  }

  async #openKey(vault: VaultWire, envelope: VaultKeyWire): Promise<Uint8Array> {
    const { context, trust } = this.#deps
    if (vault.teamId !== null) return openEnvelope(trust, vault, envelope)
    const { kek } = context.session
    if (!kek) throw errorWithText('LOCKED_account')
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
    if (isClosed || !ring.has(signed.keyVersion))
      trust.vaults.noteKeyMissing({ teamId, vaultId: id, k: signed.keyVersion })
  }

  async #assertReplaced(listedIds: ReadonlySet<string>): Promise<void> {
    const vaults = await this.#deps.context.store.listVaults()
    if (!vaults.some(({ id, kind }) => kind === 'personal' && listedIds.has(id)))
      throw internalError('NOT_FOUND', 'The server no longer has the personal vault')
  }

  /** Handles a vault that the server no longer lists. That alone is no reason to delete anything of a team. */
  async #settleUnlisted(vault: Vault, report: SyncReport): Promise<void> {
    const { context, trust } = this.#deps
    const { id, teamId, name } = vault
    if (teamId === null) {
      await context.guard?.snapshot('vault-removed')
      await this.#removeVault(vault)
    } else if (await keepsDeletedCopy(trust, teamId, id, name)) {
      closeVault(context, id, DELETED)
      await hideVault(context, vault, 'deleted')
    } else if (keepsWithheldVault(trust, teamId, id)) {
      const isGone = trust.find(teamId)?.isGone
      const code = isGone ? 'TEAM_LEFT' : (unmetRequirement(trust, teamId) ?? WITHHELD)
      closeVault(context, id, code)
      // Whoever was removed from a team does not go on using its hosts. The person decides about the copy.
      if (isGone) {
        await hideVault(context, vault, 'deleted')
        context.guard?.vaultAccessEnded(id)
      }
      addError(report, code)
    } else await this.#loseVault(vault)
  }

  async #loseVault(vault: Vault, mayCopyOut?: boolean): Promise<void> {
    const { guard } = this.#deps.context
    // Comes first: if the process ended after the removal, the vault would be unknown.
    await guard?.vaultAccessLost(vault.id)
    await this.#removeVault(vault, mayCopyOut)
    guard?.vaultAccessEnded(vault.id)
  }

  #mayCopyOut({ teamId }: Vault): boolean {
    return teamId !== null && this.#deps.context.mayCopyOut(teamId)
  }

  async #removeVault(vault: Vault, mayCopyOut = this.#mayCopyOut(vault)): Promise<void> {
    const { context } = this.#deps
    const { id, kind } = vault
    await context.write(async (store) => {
      if (kind === 'team') await keepRejectedEdits(store, vault, mayCopyOut)
      await removeVault(store, id)
      // The person has reset the account on another device.
      const next = kind === 'personal' && (await store.listVaults()).find((vault) => vault.kind === kind)
      if (next) store.noteMoves(new Map([[id, next.id]]))
      await store.cursors.set(id, '0')
    })
    forgetVault(context, id)
  }
}

/**
 * Whether the vault is still of the same kind. If the server could turn a personal vault into a team's, it could make
 * it disappear like an expired access.
 */
const isSameVault = ({ kind, teamId }: VaultWire, known: Vault | undefined): boolean =>
  (kind === 'team') === (teamId !== null) && (!known || known.teamId === teamId)

export const isSyncedVault = ({ kind }: Vault): boolean => kind !== 'local'
