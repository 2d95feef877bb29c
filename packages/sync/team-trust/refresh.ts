import { nameWithAddress } from '#core-model/account/member-name'
import type { SyncReport } from '#core-model/account/sync-records'
import { createLogger } from '#core-model/logger'
import type { TeamView } from '#contract/api/teams'
import type { VaultWire } from '#contract/api/vaults'
import { keyOf } from '#crypto/checker/compare'
import type { TeamStatement } from '#crypto/statements/codec'
import { concernsAccount, toVelmarchError } from '../client/errors.ts'
import { openVaultName } from '../client/vault-name.ts'
import { addError } from '../items/report.ts'
import { readNotes } from './account-heads.ts'
import { runSignerDuties } from './duties.ts'
import { localSenders, ownSealed, ownsLocally } from './evidence.ts'
import { decideGates, openFromDevice } from './gate.ts'
import { fingerprintOf } from './member-keys.ts'
import type { TeamRecord } from './records.ts'
import { lostNewest, resendLost } from './resend.ts'
import type { Me, TrustState } from './state.ts'
import { isOffered, readTeam, WITHHELD } from './team-reading.ts'
import { type NamedVault, noFindings } from './team-vaults.ts'

const logger = createLogger('core-sync')

/** A server could list ever new members. */
const NAMES_MAX = 2000

/**
 * Reads every team and decides which vaults may be used. Until that succeeds, the findings of the last refresh remain
 * valid, so that access also ends on time while the server cannot be reached.
 */
export async function refresh(state: TrustState, vaults: readonly VaultWire[], report: SyncReport): Promise<void> {
  await state.load()
  await state.notePassed()
  state.keys.refresh()
  const { me } = state
  if (!me) {
    state.vaults.take(noFindings())
    return
  }
  state.takeRecordedHeads((await readNotes(state)).heads)
  const teams = await state.teams.refresh()
  await resendLost(state, teams)
  await migrateOnce(state, vaults)

  const withheld = new Set<string>()
  for (const team of teams) {
    const own = vaults.filter(({ teamId }) => teamId === team.id)
    try {
      await state.exclusive(team.id, () => refreshTeam(state, team, own, me))
      await runSignerDuties(state, team, own)
      if (state.status(team.id).isLost) throw lostNewest()
      if (hidesList(state, team.id)) withheld.add(team.id)
    } catch (error) {
      const failure = toVelmarchError(error)
      if (concernsAccount(failure)) throw failure
      const { code } = failure
      if (code === WITHHELD) {
        withheld.add(team.id)
        state.note(team.id, ({ problem }) => ({
          problem: problem?.code === code ? problem : { code, at: state.now },
        }))
      }
      addError(report, code)
      logger.warn('team trust refresh failed', { teamId: team.id, code })
    }
  }
  const unsigned = new Map(teams.map(({ id }) => [id, unsignedVaults(state, id, vaults)]))
  state.vaults.take(decideGates(state, vaults, { withheld, unsigned }))
  await openFromDevice(state)
  for (const { id } of teams) await state.save(id)
  await forgetSettled(state)
}

/**
 * Whether the team has statements, but this device could verify none of them. The server's own data must not replace
 * them.
 */
function hidesList(state: TrustState, teamId: string): boolean {
  const { problem } = state.record(teamId)
  return !state.heads.has(teamId) && problem?.epoch !== undefined && problem.code !== 'MEMBER_KEY_CHANGED'
}

async function refreshTeam(state: TrustState, team: TeamView, vaults: readonly VaultWire[], me: Me): Promise<void> {
  const { id: teamId } = team
  await settleKeyChange(state, teamId)
  if (!state.record(teamId).keyChange) await readTeam(state, teamId, me)
  const head = state.heads.get(teamId)
  state.setStatus(teamId, {
    isOwnKeyReplaced: head !== undefined && (await isOwnKeyReplaced(state, head.statement, me)),
  })
  const isOwn = head
    ? head.statement.ownerId === me.userId
    : team.ownerId === me.userId && (await ownsLocally(state, teamId, vaults))
  const names = team.members.map((member): [string, string] => [member.userId, nameWithAddress(member)])
  state.note(teamId, (record) => ({
    names: Object.fromEntries([...Object.entries(record.names), ...names].slice(-NAMES_MAX)),
    ...withoutEndedTransfer(record, head?.statement, me.userId),
    ...(isOwn &&
      !record.accepted &&
      !record.keyChange && {
        accepted: true,
        ownerChanged: null,
        legacyOwnerId: head ? record.legacyOwnerId : me.userId,
      }),
  }))
}

/** An owner signs their own key again after a reset. A member's old one stays until the owner accepts the new one. */
async function isOwnKeyReplaced({ keys }: TrustState, statement: TeamStatement, me: Me): Promise<boolean> {
  const listed = keyOf(statement, me.userId)
  if (listed === undefined || statement.ownerId === me.userId) return false
  return listed !== fingerprintOf(me.keys) && !(await keys.wereOwn(listed))
}

/** If the server returns the known key again, there is nothing left to compare. If it returns a newer one, that is. */
async function settleKeyChange(state: TrustState, teamId: string): Promise<void> {
  const { keyChange } = state.record(teamId)
  if (!keyChange) return
  try {
    const fingerprint = fingerprintOf(await state.keys.fresh(keyChange.userId))
    if (fingerprint !== keyChange.presented) state.note(teamId, () => ({ keyChange: null }))
  } catch (error) {
    // If the keys cannot be fetched, the person is still asked.
    if (concernsAccount(toVelmarchError(error))) throw error
  }
}

/** Removes the person's decisions about a transfer that is cancelled or done. */
function withoutEndedTransfer(
  { takeOverAccepted, leaving }: TeamRecord,
  statement: TeamStatement | undefined,
  userId: string,
): Partial<TeamRecord> {
  const isStaying = statement?.transferTo === null && statement.members.some((member) => member.userId === userId)
  return {
    takeOverAccepted: statement && isOffered(statement, userId, takeOverAccepted) ? takeOverAccepted : null,
    leaving: leaving && !isStaying,
  }
}

/** Vaults of the owner that the signed statement does not list. */
function unsignedVaults(state: TrustState, teamId: string, vaults: readonly VaultWire[]): NamedVault[] {
  const { accepted, keyChange } = state.record(teamId)
  const statement = state.heads.get(teamId)?.statement
  if (statement?.ownerId !== state.userId || !accepted || keyChange) return []
  const listed = new Set(statement.vaults.map(({ vaultId }) => vaultId))
  return vaults.flatMap((vault) => {
    if (vault.teamId !== teamId || listed.has(vault.id)) return []
    const keys = ownSealed(state, vault)
    const name = openVaultName(state.ports.crypto, keys, vault.id, vault.encName) ?? null
    for (const key of keys.values()) key.fill(0)
    return keys.size > 0 ? [{ vaultId: vault.id, name }] : []
  })
}

/**
 * Runs once, for teams that were in use before teams had statements. A team is accepted if this device has evidence
 * that its owner sealed the keys.
 */
async function migrateOnce(state: TrustState, vaults: readonly VaultWire[]): Promise<void> {
  const { store } = state.ports
  const flag = `team-trust.migrated:${state.userId}` as const
  if ((await store.meta.get(flag)) === true) return
  const local = (await store.listVaults()).filter(({ kind }) => kind === 'team')
  for (const [teamId, own] of Map.groupBy(local, (vault) => vault.teamId)) {
    if (teamId === null || state.record(teamId).accepted) continue
    const ids = own.map(({ id }) => id)
    const senders = await localSenders(
      state,
      vaults.filter(({ id }) => ids.includes(id)),
    )
    const ownerId = state.teams.find(teamId)?.ownerId
    const [sender] = senders
    const isOther = senders.size === 1 && sender !== undefined && sender !== ownerId
    await state.update(teamId, () =>
      ownerId !== undefined && senders.has(ownerId)
        ? { accepted: true, migrated: true, acceptedVaults: ids, legacyOwnerId: ownerId }
        : { ownerChanged: isOther ? { previousOwnerId: sender } : null },
    )
  }
  await store.meta.set(flag, true)
}

/** Removes pending questions and missing keys that are resolved. */
async function forgetSettled({ vaults, heads, ports }: TrustState): Promise<void> {
  vaults.forgetAnswered()
  for (const { vaultId, teamId, k } of vaults.missingKeys) {
    const statement = heads.get(teamId)?.statement
    const isCurrent = statement?.vaults.some((row) => row.vaultId === vaultId && row.keyVersion === k)
    const isClosed =
      statement?.v === 3 && statement.closedVersions.some((row) => row.vaultId === vaultId && row.k === k)
    const isHeld = (await ports.session.ring(vaultId)).has(k) && !isClosed
    if (!isCurrent || isHeld || vaults.gate(vaultId)?.kind === 'closed') vaults.forgetKeyMissing(vaultId)
  }
}
