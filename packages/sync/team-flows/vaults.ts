import { canonicalJson } from '#core-model/canonical-json'
import { internalError, isVelmarchError } from '#core-model/errors'
import { newId } from '#core-model/ids'
import { createLogger } from '#core-model/logger'
import type { TeamView } from '#contract/api/teams'
import { createVaultKey } from '#crypto/keys'
import type { TeamStatement } from '#crypto/statements/codec'
import type { StoredRecord } from '#store/types'
import { toVelmarchError } from '../client/errors.ts'
import { sealVaultName } from '../client/vault-name.ts'
import type { SyncEngine } from '../items/context.ts'
import { quarantined, SYNC_ROLLBACK } from '../items/quarantine.ts'
import { draftRestoreVault, draftVault } from '../team-trust/drafts.ts'
import { noteCreated, noteVaultCreated } from '../team-trust/notes.ts'
import { signerOf } from '../team-trust/posting.ts'
import { amend, currentStatement, ensureSigned } from '../team-trust/signing.ts'
import type { TrustState } from '../team-trust/state.ts'
import { teamOfVault } from './changes.ts'
import { FIRST_VERSION, sealFirstKey } from './sealing.ts'
import { copyItems } from './vault-copy.ts'

const logger = createLogger('core-sync')

/** Creates a team with its first vault. */
export async function createTeam(
  engine: SyncEngine,
  name: string,
  vaultName = name,
): Promise<{ team: TeamView; vaultId: string }> {
  const { trust: state } = engine
  const { userId } = await signerOf(state)
  const wanted = canonicalJson([name, vaultName])
  const { body } = await newVault(state, wanted, vaultName, null)
  const teamId = await unlessCreated(state, wanted, body.id, async () => {
    const team = await state.ports.api['teams.create']({ body: { name, vault: body } })
    return team.id
  })
  // Creating a team accepts it, so the server must not return somebody else's.
  const { ownerId = userId } = state.heads.get(teamId)?.statement ?? {}
  if (ownerId !== userId) throw internalError('SYNC_ERROR', 'The server says that the new team belongs to others')
  await noteCreated(state, teamId)
  try {
    await ensureSigned(state, teamId)
  } catch (error) {
    // It would stay without a signed member list until the clock is right.
    if (isVelmarchError(error, 'CLOCK_AHEAD')) {
      await deleteTeam(engine, teamId, name)
      state.vaults.unfinished.delete(wanted)
    }
    throw error
  }
  const team = await state.ports.api['teams.get']({ params: { id: teamId } })
  await finish(engine, wanted)
  return { team, vaultId: body.id }
}

/** Returns the new vault's id. */
export async function createTeamVault(engine: SyncEngine, teamId: string, name: string): Promise<string> {
  const { trust: state } = engine
  const wanted = canonicalJson([teamId, name])
  const { body, ring } = await newVault(state, wanted, name, await currentStatement(state, teamId))
  // If it cannot be signed now, the owner's device signs it once the server lists the vault.
  await noteVaultCreated(state, teamId, body.id)
  await unlessCreated(state, wanted, body.id, async () => {
    await state.ports.api['vaults.create']({ body: { ...body, teamId } })
    return teamId
  })
  await amend(state, teamId, (draft) => draftVault(draft, body.id, ring, true))
  await finish(engine, wanted)
  return body.id
}

/** Until this device has the vault, it is missing in every list, and whoever then creates it again gets the same one. */
async function finish(engine: SyncEngine, wanted: string): Promise<void> {
  engine.markVaultsStale()
  await engine.refreshVaults()
  engine.trust.vaults.unfinished.delete(wanted)
}

/**
 * Stores the key before the server knows the vault, so that the key cannot get lost. Whoever tries again after an error
 * gets the same vault, since the server may have it already.
 */
async function newVault(state: TrustState, wanted: string, name: string, statement: TeamStatement | null) {
  const { crypto, session } = state.ports
  const vault = state.vaults.unfinished.get(wanted) ?? { id: newId(), key: createVaultKey(crypto) }
  state.vaults.unfinished.set(wanted, vault)
  const { id: vaultId, key: vaultKey } = vault
  await session.putVaultKey(vaultId, FIRST_VERSION, vaultKey)
  const keys = await sealFirstKey(state, statement, vaultId, vaultKey)
  const encName = sealVaultName(crypto, vaultKey, FIRST_VERSION, vaultId, name)
  return { body: { id: vaultId, encName, keys }, ring: new Map([[FIRST_VERSION, vaultKey]]) }
}

/** Returns the vault's team. An earlier attempt may have created it, and its answer was lost. */
async function unlessCreated(
  state: TrustState,
  wanted: string,
  vaultId: string,
  create: () => Promise<string>,
): Promise<string> {
  try {
    return await create()
  } catch (error) {
    if (!isVelmarchError(error, 'CONFLICT')) throw error
    const teamId = await teamOfVault(state, vaultId)
    if (teamId !== null) return teamId
    // It was deleted since, and no other vault may have its id.
    state.vaults.unfinished.delete(wanted)
    throw error
  }
}

/** Needs no signature: the server asks for the team's name as a confirmation. */
export async function deleteTeam(engine: SyncEngine, teamId: string, name: string): Promise<void> {
  const { teams, ports } = engine.trust
  const remove = () => ports.api['teams.delete']({ params: { id: teamId }, body: { name } })
  await teams.changeOnce(remove, unlessListed(teamId))
  await engine.removeTeamLocally(teamId, false)
  await readAgain(engine)
}

/** For `TeamList.changeOnce`: the account has deleted or left the team. */
export const unlessListed = (teamId: string) => (teams: readonly TeamView[]) =>
  teams.some(({ id }) => id === teamId) ? undefined : {}

/** Only the owner has access until the vault is shared again. */
export async function restoreDeletedVault(engine: SyncEngine, teamId: string, vaultId: string): Promise<void> {
  const { trust: state } = engine
  const { store, api } = state.ports
  const copy = await store.listItems({ vaultId })
  // If this was interrupted before, the earlier steps succeed again without effect.
  await api['vaults.restore']({ params: { id: vaultId }, body: {} })
  const statement = await currentStatement(state, teamId)
  if (!statement?.vaults.some((vault) => vault.vaultId === vaultId))
    await amend(state, teamId, (draft) => draftRestoreVault(draft, vaultId))
  engine.markVaultsStale()
  await engine.syncNow()
  const lost = await lostItems(state, copy)
  if (lost.length === 0) return
  await store.putItems(lost.map((entity) => ({ entity })))
  await engine.syncNow()
}

/** Items that were newer on this device than on the server. Items that others deleted on purpose stay deleted. */
async function lostItems({ ports: { store } }: TrustState, copy: readonly StoredRecord[]): Promise<StoredRecord[]> {
  const entries = await quarantined(store)
  const rolledBack = new Set(entries.filter(({ error }) => error === SYNC_ROLLBACK).map(({ wire }) => wire.id))
  const lost = []
  for (const item of copy) {
    const now = await store.getItem(item.id)
    const isLost = now ? isNewer(item, now) : item.revision === 0 || item.dirty
    if (isLost || rolledBack.has(item.id)) lost.push(item)
  }
  return lost
}

function isNewer(one: StoredRecord, other: StoredRecord): boolean {
  const ahead = (one.seq ?? 0) - (other.seq ?? 0)
  return ahead > 0 || (ahead === 0 && one.updatedAt > other.updatedAt)
}

/** Creates a new vault from the copy that this device kept of a deleted one. Returns the new vault's id. */
export async function restoreVaultFromCopy(
  engine: SyncEngine,
  teamId: string,
  vaultId: string,
  name: string,
): Promise<string> {
  const { store } = engine.trust.ports
  // Read first, before anything can remove the copy.
  const items = await store.listItems({ vaultId })
  const target = await createTeamVault(engine, teamId, name)
  await copyItems(store, items, target)
  await engine.syncNow()
  return target
}

/** Refreshes the vaults after a change. Errors are ignored: the change is done, and the next run tries again. */
export async function readAgain(engine: SyncEngine): Promise<void> {
  engine.markVaultsStale()
  await engine.refreshVaults().catch((error: unknown) => {
    logger.warn('the vaults were not read again yet', { code: toVelmarchError(error).code })
  })
}
