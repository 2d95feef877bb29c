import { z } from 'zod'
import type { SyncReport } from '#core-model/account/sync-records'
import { createLogger } from '#core-model/logger'
import type { TeamView } from '#contract/api/teams'
import type { VaultWire } from '#contract/api/vaults'
import type { TrustedStatement } from '#crypto/checker/accept'
import type { TeamStatement } from '#crypto/statements/codec'
import { concernsAccount, toVelmarchError } from '../client/errors.ts'
import { openVaultName } from '../client/vault-name.ts'
import { addError } from '../items/report.ts'
import { readNotes, recordHead } from './account-heads.ts'
import { type ChainRead, readChain, withheld } from './chain.ts'
import { chainStateOf, fieldsOf } from './chain-state.ts'
import { localSenders, ownSealed, ownsLocally } from './evidence.ts'
import { decideGates } from './gate.ts'
import { fingerprintOf } from './member-keys.ts'
import { LIST_MAX, type TeamRecord } from './records.ts'
import { type Me, type NamedVault, noFindings, type TrustState } from './state.ts'

const logger = createLogger('core-sync')

const WITHHELD = 'TEAM_STATEMENTS_WITHHELD'

/**
 * Reads every team and decides which vaults are open. Until it is done, and when it fails, what the last refresh found
 * still counts: an access must also end while the server cannot be reached.
 */
export async function refresh(state: TrustState, vaults: readonly VaultWire[], report: SyncReport): Promise<void> {
  await state.load()
  state.keys.refresh()
  const { me } = state
  if (!me) {
    state.findings = noFindings()
    return
  }
  state.recordedHeads = (await readNotes(state)).heads
  const teams = await state.teams.refresh()
  await migrateOnce(state, vaults)

  const found = { withheld: new Set<string>(), unsigned: new Map<string, NamedVault[]>() }
  for (const team of teams) {
    const own = vaults.filter(({ teamId }) => teamId === team.id)
    try {
      const unsigned = await state.exclusive(team.id, () => refreshTeam(state, team, own, me))
      if (unsigned.length > 0) found.unsigned.set(team.id, unsigned)
    } catch (error) {
      const failure = toVelmarchError(error)
      if (concernsAccount(failure)) throw failure
      const { code } = failure
      if (code === WITHHELD) {
        found.withheld.add(team.id)
        await state.update(team.id, ({ problem }) => ({
          problem: problem?.code === code ? problem : { code, at: state.now },
        }))
      }
      addError(report, code)
      logger.warn('team trust refresh failed', { teamId: team.id, code })
    }
  }
  state.findings = await decideGates(state, vaults, found)
  await forgetSettled(state)
}

/** Gives the owner's vaults that the signed list lacks. */
async function refreshTeam(
  state: TrustState,
  team: TeamView,
  vaults: readonly VaultWire[],
  me: Me,
): Promise<NamedVault[]> {
  const { id: teamId } = team
  await settleKeyChange(state, teamId)
  if (!state.record(teamId).keyChange) await readTeam(state, teamId, me)
  const head = state.heads.get(teamId)
  const isOwn = head
    ? head.statement.ownerId === me.userId
    : team.ownerId === me.userId && (await ownsLocally(state, teamId, vaults))
  await state.update(teamId, (record) => ({
    ...withoutPast(record, head?.statement, me.userId),
    ...(isOwn &&
      !record.accepted &&
      !record.keyChange && {
        ...{ accepted: true, ownerChanged: null },
        legacyOwnerId: head ? record.legacyOwnerId : me.userId,
      }),
  }))

  const { accepted, keyChange } = state.record(teamId)
  const isOwnersTurn = isOwn && head !== undefined && accepted && !keyChange
  return isOwnersTurn ? unsignedVaults(state, vaults, head.statement) : []
}

/** The server may show the known key again: then there is nothing left to compare. */
async function settleKeyChange(state: TrustState, teamId: string): Promise<void> {
  const { keyChange } = state.record(teamId)
  if (!keyChange) return
  try {
    const fingerprint = fingerprintOf(await state.keys.fresh(keyChange.userId))
    if (fingerprint === keyChange.pinned) await state.update(teamId, () => ({ keyChange: null }))
  } catch (error) {
    // The question stays as it was put.
    if (concernsAccount(toVelmarchError(error))) throw error
  }
}

async function readTeam(state: TrustState, teamId: string, me: Me): Promise<void> {
  const { now } = state
  const before = state.record(teamId)
  const chain = chainStateOf(before)
  const start = state.heads.get(teamId)
  const taken: Taken = { members: new Set(), offers: [] }
  const read = await readChain(state, teamId, start, {
    ...{ me, chain, refused: before.refused, isStrict: false },
    onTaken: ({ statement: { members, epoch, transferTo } }) => {
      for (const { userId } of members) taken.members.add(userId)
      taken.offers.push({ epoch, transferTo })
    },
  })
  const { head, error } = read
  const isWithheld = error === null && differsFromAccount(state, teamId, read)
  if (head) state.heads.set(teamId, head)
  const isClean = read.isComplete && !read.refused && !read.isBehind && !read.splitView
  if (isClean && !read.isUnsigned) state.atLatest.add(teamId)
  else state.atLatest.delete(teamId)

  await state.update(teamId, (record) => {
    const next = {
      ...record,
      ...(taken.offers.length > 0 && afterStatements(record, taken, read, me)),
      ...fieldsOf(chain, now),
    }
    if (head?.statement.v === 3) Object.assign(next, standingOf(record, read, head))
    if (error) return { ...next, ...afterError(next, error, now) }
    if (isWithheld) return { ...next, problem: { code: WITHHELD, at: now } }
    const isServedAgain = !read.isUnsigned && next.problem?.code === WITHHELD
    return { ...next, ...(isServedAgain && { problem: null }) }
  })
  if (isWithheld) {
    state.unsignedTeams.delete(teamId)
    const message = "The server does not serve this team's signed member list as your other devices saw it"
    throw withheld(message, { epoch: state.recordedHeads[teamId]?.epoch })
  }
  if (head && !error) await recordHead(state, teamId, head)
}

/** Another device of the account has verified more than the server gives this one, or something else. */
function differsFromAccount({ recordedHeads }: TrustState, teamId: string, { head, seen, isUnsigned }: ChainRead) {
  const recorded = recordedHeads[teamId]
  if (!recorded) return false
  if (isUnsigned || !head || head.statement.epoch < recorded.epoch) return true
  const hash = head.statement.epoch === recorded.epoch ? head.hash : seen.get(recorded.epoch)
  return hash !== undefined && hash !== recorded.hash
}

/** What is needed of the statements that were read. There can be hundreds, of half a megabyte each. */
interface Taken {
  members: Set<string>
  offers: Offer[]
}

function afterStatements(
  record: TeamRecord,
  { members, offers }: Taken,
  { head, isHeld, firstSigner }: ChainRead,
  { userId }: Me,
): Partial<TeamRecord> {
  const { restorable, takeOverAccepted } = record
  return {
    ...{ statement: head?.signed ?? null, problem: null },
    takeOverAccepted: offers.every((offer) => isOffered(offer, userId, takeOverAccepted)) ? takeOverAccepted : null,
    ...(restorable && {
      restorable: Object.fromEntries(Object.entries(restorable).filter(([member]) => !members.has(member))),
    }),
    ...(isHeld && firstSigner !== undefined && held(record, firstSigner)),
  }
}

function standingOf(
  { overruled, refused }: TeamRecord,
  read: ChainRead,
  { statement }: TrustedStatement,
): Partial<TeamRecord> {
  const isSettled = read.overruled.some(({ epoch }) => epoch === refused?.epoch)
  const stillRefused = refused && !isSettled && refused.epoch > statement.epoch ? refused : null
  return {
    overruled: [...overruled, ...read.overruled].slice(-LIST_MAX),
    refused: read.refused ?? stillRefused,
    ...{ splitView: read.splitView, behind: read.isBehind },
  }
}

const KeyChange = z.object({
  userId: z.string(),
  pinned: z.string(),
  presented: z.string(),
  hold: z.boolean().default(false),
})

function afterError(
  record: TeamRecord,
  { failure: { code, details }, signed }: NonNullable<ChainRead['error']>,
  now: number,
): Partial<TeamRecord> {
  const change = code === 'MEMBER_KEY_CHANGED' ? KeyChange.safeParse(details).data : undefined
  if (change && !record.rejectedKeys.includes(change.presented))
    return { keyChange: { ...change, statement: signed }, ...(change.hold && held(record, change.userId)) }
  logger.warn('team statement refused', { teamId: record.teamId, epoch: signed.epoch, code })
  return { problem: { code, at: now, epoch: signed.epoch } }
}

/** The person accepts the team once more, under the owner that it has now. */
export function held({ legacyOwnerId }: TeamRecord, signerId: string): Partial<TeamRecord> {
  const isOther = legacyOwnerId !== null && legacyOwnerId !== signerId
  return { accepted: false, ownerChanged: isOther ? { previousOwnerId: legacyOwnerId } : null }
}

type Offer = Pick<TeamStatement, 'epoch' | 'transferTo'>

/** Whether a statement still offers the team to this account as its person accepted that. */
export function isOffered({ epoch, transferTo }: Offer, userId: string, accepted: TeamRecord['takeOverAccepted']) {
  if (!accepted || transferTo?.userId !== userId || epoch < accepted.epoch) return false
  return transferTo.fp === accepted.fp && (transferTo.leave ?? false) === accepted.leave
}

/** Without what the person wanted of a hand-over that is off, or done. */
function withoutPast(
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

function unsignedVaults(state: TrustState, vaults: readonly VaultWire[], statement: TeamStatement): NamedVault[] {
  const listed = new Set(statement.vaults.map(({ vaultId }) => vaultId))
  return vaults.flatMap((vault) => {
    if (listed.has(vault.id)) return []
    const keys = ownSealed(state, vault)
    const name = openVaultName(state.ports.crypto, keys, vault.id, vault.encName) ?? null
    for (const key of keys.values()) key.fill(0)
    return keys.size > 0 ? [{ vaultId: vault.id, name }] : []
  })
}

/**
 * Once, for teams whose vaults were here before teams were signed: one is accepted when this device can tell by itself
 * that its owner sealed the keys.
 */
async function migrateOnce(state: TrustState, vaults: readonly VaultWire[]): Promise<void> {
  const { store } = state.ports
  const flag = `team-trust.migrated:${state.userId}`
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

/** What waited for the person, or for a key, and does so no more. */
async function forgetSettled({ findings, pendingNames, keyMissing, heads, ports }: TrustState): Promise<void> {
  for (const vaultId of pendingNames.keys())
    if (findings.gates.get(vaultId)?.kind !== 'pending') pendingNames.delete(vaultId)
  for (const [vaultId, { teamId, k }] of keyMissing) {
    const statement = heads.get(teamId)?.statement
    const isCurrent = statement?.vaults.some((row) => row.vaultId === vaultId && row.keyVersion === k)
    const isClosed =
      statement?.v === 3 && statement.closedVersions.some((row) => row.vaultId === vaultId && row.k === k)
    const isHeld = (await ports.session.ring(vaultId)).has(k) && !isClosed
    if (!isCurrent || isHeld || findings.gates.get(vaultId)?.kind === 'closed') keyMissing.delete(vaultId)
  }
}
