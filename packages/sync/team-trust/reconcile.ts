import { errorWithText } from '#core-model/error-text'
import { internalError } from '#core-model/errors'
import type { TeamView } from '#contract/api/teams'
import type { VaultWire } from '#contract/api/vaults'
import { keyOf } from '#crypto/checker/compare'
import type { KeyRing } from '#crypto/envelope'
import type { TeamStatement } from '#crypto/statements/codec'
import { draftNoOffer, draftVault } from './drafts.ts'
import { ownSealed } from './evidence.ts'
import { fingerprintOf } from './member-keys.ts'
import { isOwnerUpToDate, signerOf } from './posting.ts'
import { amend } from './signing.ts'
import type { TrustState } from './state.ts'

/**
 * On the owner's device, signs its own pending changes and required ones. Anything that the server no longer lists is
 * recorded for the person to decide: the server alone cannot change what is signed.
 */
export async function reconcile(state: TrustState, team: TeamView, vaults: readonly VaultWire[]): Promise<void> {
  const { id: teamId } = team
  const { userId, keys } = await signerOf(state)
  const statement = state.heads.get(teamId)?.statement
  if (!statement) return
  noteMissing(state, team, vaults, statement)
  // After a refused statement, no other one can follow.
  if (!state.status(teamId).isAtLatest) return

  const made = await createdHere(state, teamId, vaults, statement)
  const { offered } = state.record(teamId)
  const isWithdrawn = (await isOfferGone(state, team, statement)) || isAccessLeft(state, statement)
  const isKeyNew = keyOf(statement, userId) !== fingerprintOf(keys)
  const isDue = made.length > 0 || isWithdrawn || isKeyNew
  if (isDue && (await isOwnerUpToDate(state, teamId))) {
    await amend(state, teamId, (draft) => {
      for (const { vaultId, ring } of made) draftVault(draft, vaultId, ring, true)
      if (isWithdrawn) draftNoOffer(draft, offered)
    })
    if (isWithdrawn) state.note(teamId, () => ({ offered: {} }))
  }
  forgetSigned(state, teamId)
}

/** On another signer's device, finishes creating vaults if that was interrupted: nobody else can. */
export async function signCreatedVaults(
  state: TrustState,
  teamId: string,
  vaults: readonly VaultWire[],
): Promise<void> {
  const statement = state.heads.get(teamId)?.statement
  if (!statement || !state.status(teamId).isAtLatest) return
  const made = await createdHere(state, teamId, vaults, statement)
  if (made.length > 0)
    await amend(state, teamId, (draft) => {
      for (const { vaultId, ring } of made) draftVault(draft, vaultId, ring, false)
    })
  forgetSigned(state, teamId)
}

function forgetSigned(state: TrustState, teamId: string): void {
  const statement = state.heads.get(teamId)?.statement
  if (!statement) return
  const signed = signedVaults(statement)
  state.note(teamId, ({ createdVaults }) => ({
    createdVaults: createdVaults.filter((vaultId) => !signed.has(vaultId)),
  }))
}

/** Includes deleted vaults, which only the person can bring back. */
function signedVaults(statement: TeamStatement): Set<string> {
  const deleted = statement.v === 3 ? statement.deletedVaults : []
  return new Set([...statement.vaults, ...deleted].map(({ vaultId }) => vaultId))
}

/** The owner confirms a vault that the server lists and the team has not signed. This gives nobody else access. */
export async function signVaultIn(state: TrustState, teamId: string, vaultId: string): Promise<void> {
  await state.load()
  const vaults = await state.ports.api['vaults.list']()
  const vault = vaults.find(({ id, kind }) => id === vaultId && kind === 'team')
  if (vault?.teamId !== teamId) throw errorWithText('NOT_FOUND_record', { id: vaultId })
  const keys = ownSealed(state, vault)
  try {
    if (keys.size === 0) {
      const message = 'Only a vault whose key this account sealed to itself can be added to the signed list'
      throw internalError('FORBIDDEN', message)
    }
    await amend(state, teamId, (draft) => draftVault(draft, vaultId, keys, false))
  } finally {
    for (const key of keys.values()) key.fill(0)
  }
}

function noteMissing(state: TrustState, team: TeamView, vaults: readonly VaultWire[], statement: TeamStatement): void {
  const { userId, now } = state
  const vaultIds = new Set(vaults.map(({ id }) => id))
  const served = new Set(team.members.map((member) => member.userId))
  const members = statement.members.map((member) => member.userId).filter((id) => id !== userId)
  const missingVaults = statement.vaults.map(({ vaultId }) => vaultId).filter((id) => !vaultIds.has(id))
  const missingMembers = members.filter((id) => !served.has(id))
  state.note(team.id, ({ vaultsMissing, membersMissing }) => ({
    vaultsMissing: Object.fromEntries(missingVaults.map((id) => [id, vaultsMissing[id] ?? now])),
    membersMissing: Object.fromEntries(missingMembers.map((id) => [id, membersMissing[id] ?? now])),
  }))
}

/** Vaults that were created on this device, and that the server lists but the team has never signed. */
async function createdHere(
  state: TrustState,
  teamId: string,
  vaults: readonly VaultWire[],
  statement: TeamStatement,
): Promise<{ vaultId: string; ring: KeyRing }[]> {
  const signed = signedVaults(statement)
  const missing = state.record(teamId).createdVaults.filter((id) => vaults.some((vault) => vault.id === id))
  const rings = missing
    .filter((vaultId) => !signed.has(vaultId))
    .map(async (vaultId) => ({ vaultId, ring: await state.ports.session.ring(vaultId) }))
  return (await Promise.all(rings)).filter(({ ring }) => ring.size > 0)
}

/** Whether another device withdrew the offer, which does not know what came with it, or making the offer failed. */
function isAccessLeft(state: TrustState, { teamId, transferTo }: TeamStatement): boolean {
  const isOffered = transferTo !== null || state.status(teamId).isBeingOffered
  return !isOffered && Object.keys(state.record(teamId).offered).length > 0
}

/**
 * Whether the server says that the transfer was declined or cancelled. One that was restored from a backup may not know
 * the next owner as a member yet.
 */
async function isOfferGone({ ports }: TrustState, team: TeamView, { transferTo }: TeamStatement): Promise<boolean> {
  if (!transferTo) return false
  const isOpen = ({ pendingOwnerId, ownerId, members }: TeamView) =>
    [pendingOwnerId, ownerId].includes(transferTo.userId) || !members.some(({ userId }) => userId === transferTo.userId)
  // The offer may be newer than the list of teams.
  return !isOpen(team) && !isOpen(await ports.api['teams.get']({ params: { id: team.id } }))
}
