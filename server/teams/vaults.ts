/*
 * Creates, deletes, restores and purges the vaults of teams, and stores the sealed keys that open
 * them. The team's signed statement has the last word: a vault it lists cannot be deleted here,
 * and one it has purged cannot come back. A vault deleted by a version 3 statement stays in the
 * database with a purge date until the periodic purge removes it. Whichever way a vault finally
 * goes, its id is first recorded as spent, and creation checks that record.
 */
import type { DeletedVaultView, NewVaultKeyForUser, VaultKeyWire, VaultWire } from '#contract/api/vaults'
import { isPurged } from '#crypto/statements/statement-v3'
import { audit } from '../audit.ts'
import { applyVaults, undeleteVault } from '../chain/apply.ts'
import type { ServerContext, ServerRequest } from '../handler.ts'
import { notifyTeam } from '../live/notify.ts'
import { refuseClient, refuseWithText } from '../refusal.ts'
import { viewVault } from '../sync/vaults.ts'
import { ownerOf } from './membership.ts'

interface NewVault {
  id: string
  encName: string
  keys: NewVaultKeyForUser[]
  rotationRequired?: boolean | undefined
}

export function createVault(context: ServerContext, { body, session }: ServerRequest<'vaults.create'>): VaultWire {
  createTeamVault(context, body.teamId, body, session.userId)
  notifyTeam(context, body.teamId, session)
  return viewVault(context, session.userId, body.id)
}

/** Until a statement lists the vault, it is open only to its creator and the team's owner. */
export function createTeamVault(context: ServerContext, teamId: string, vault: NewVault, makerId: string): void {
  const { database } = context
  const { id, encName, keys, rotationRequired = false } = vault
  // The number of inserted rows: 0 if the id is spent or belongs to an existing vault, in which
  // case nothing is written and both get the same answer.
  const isNew = database.run(
    `INSERT INTO vaults (id, team_id, enc_name, key_version, logging)
     SELECT ?1, ?2, ?3, 1, 0 WHERE NOT EXISTS (SELECT 1 FROM spent_vault_ids WHERE id = ?1) ON CONFLICT DO NOTHING`,
    id,
    teamId,
    encName,
  )
  if (!isNew) refuseClient('CONFLICT', 'There is a vault with this id already')
  const ownerId = ownerOf(context, teamId)
  // If the maker is the owner, one key satisfies both checks. Extra keys for others do not cause a
  // refusal.
  if (![makerId, ownerId].every((userId) => keys.some((key) => key.userId === userId)))
    refuseClient('VALIDATION', "The vault's key must come sealed for its maker and for the team's owner")
  // The owner gets no access row. Any other maker needs one, or they could not edit the vault they
  // just made.
  if (makerId !== ownerId) database.run("INSERT INTO access VALUES (?, ?, 'edit', NULL)", id, makerId)
  // Keys for anybody else are dropped silently. They can be sent again once a statement gives
  // those people access.
  for (const key of keys)
    if (key.userId === makerId || key.userId === ownerId) putEnvelope(context, id, key.userId, key, false)
  audit(context, teamId, { type: 'vault.created', actorId: makerId, meta: { vaultId: id } })
  const head = context.heads.of(teamId)
  // A new vault is usually not in the statement yet, and then the work ends here.
  if (!head?.vaults.some(({ vaultId }) => vaultId === id)) return
  // The server had the vault before it was restored from a backup. Its items have revisions that are lost since then.
  database.run(
    'UPDATE vaults SET revision = (SELECT max(next_revision) FROM starts), rotation_required = ? WHERE id = ?',
    Number(rotationRequired),
    id,
  )
  // The statement already says who has access, so it is applied at once instead of waiting for the
  // next one.
  applyVaults(context, teamId, head)
}

/**
 * `replaces` overwrites an existing key, which only the owner may do. One that the member can no longer open is always
 * replaced.
 */
export function putEnvelope(
  { database }: ServerContext,
  vaultId: string,
  userId: string,
  { keyVersion, wrapped, senderUserId = null, signature = null }: VaultKeyWire,
  replaces: boolean,
): void {
  // A first key is inserted. An existing one is overwritten if it is marked outdated, which also
  // clears the mark, or if `replaces` is set. Otherwise the stored key stays and no error is
  // raised, so a caller cannot tell from this that its key was ignored.
  database.run(
    `INSERT INTO envelopes (vault_id, user_id, key_version, wrapped, sender_id, signature)
     VALUES (?1, ?2, ?3, ?4, ?5, ?6)
     ON CONFLICT DO UPDATE SET wrapped = ?4, sender_id = ?5, signature = ?6, is_outdated = 0 WHERE is_outdated OR ?7`,
    vaultId,
    userId,
    keyVersion,
    wrapped,
    senderUserId,
    signature,
    Number(replaces),
  )
}

/** From version 3 on, the statement has already deleted the vault, and a later one can restore it for a while. */
export function deleteVault(
  context: ServerContext,
  { params: { id }, session }: ServerRequest<'vaults.delete'>,
): { purgeAfter?: number } {
  const { teamId, purgeAfter } = readTeamVault(context, id)
  const head = context.heads.of(teamId)
  const isOwner = ownerOf(context, teamId) === session.userId
  // Only version 3 has a list of deleted vaults. Being on it lets a member who is not the owner
  // make this call, because the decision is already signed.
  const isSignedOut = head?.v === 3 && head.deletedVaults.some(({ vaultId }) => vaultId === id)
  if (!isOwner && !isSignedOut) refuseClient('TEAM_PROPOSAL_REQUIRED', 'Propose it to the owner')
  // This holds for the owner as well: the statement has to drop the vault first.
  if (head?.vaults.some(({ vaultId }) => vaultId === id))
    refuseClient('TEAM_POLICY_SIGNED', 'The team has signed that it keeps this vault')
  // A purge date means that the vault is already deleted and still restorable. Removing the rows
  // now would cut that time short, so the date is returned. Only a vault without one is removed at
  // once.
  if (purgeAfter !== null) return { purgeAfter }
  notifyTeam(context, teamId, session)
  forgetVaults(context, 'id = ?', id)
  audit(context, teamId, { type: 'vault.deleted', actorId: session.userId, meta: { vaultId: id } })
  return {}
}

/** Restores the vault before the statement does, which the owner's device signs next. */
export function restoreVault(
  context: ServerContext,
  { params: { id }, session }: ServerRequest<'vaults.restore'>,
): VaultWire {
  const { teamId } = readTeamVault(context, id)
  const head = context.heads.of(teamId)
  // A signed deletion alone does not stand in the way. Only an entry that is marked as purged
  // does, since the statement then holds the vault to be gone for good.
  const isGone = head?.v === 3 && head.deletedVaults.some((entry) => entry.vaultId === id && isPurged(entry))
  if (isGone) refuseClient('CONFLICT', 'The team has signed that this vault is gone for good')
  undeleteVault(context, teamId, id, session.userId)
  notifyTeam(context, teamId, session)
  return viewVault(context, session.userId, id)
}

/**
 * Lists vaults that can still be restored, the latest deletion first. Purged vaults have no row
 * any more and so do not appear.
 */
export function listDeletedVaults({ database }: ServerContext, { params }: ServerRequest<'teams.vaults.deleted'>) {
  const vaults = database.all<DeletedVaultView & Record<string, string | number>>(
    `SELECT id AS vaultId, enc_name AS encName, key_version AS keyVersion, deleted_by AS deletedBy,
       deleted_at AS deletedAt, purge_after AS purgeAfter
     FROM vaults WHERE team_id = ? AND deleted_at IS NOT NULL ORDER BY deleted_at DESC`,
    params.id,
  )
  return { vaults }
}

export function purgeVaults(context: ServerContext): void {
  // Vaults that are not deleted have a null purge_after, which no comparison in SQL matches, so
  // they are never due.
  const due = context.database.all<{ id: string; teamId: string; deletedBy: string }>(
    'SELECT id, team_id AS teamId, deleted_by AS deletedBy FROM vaults WHERE purge_after <= ?',
    context.settledNow(),
  )
  for (const { id, teamId, deletedBy } of due) {
    // There is no session in a periodic job, so the entry names the person who deleted the vault.
    audit(context, teamId, { type: 'vault.purged', actorId: deletedBy, meta: { vaultId: id } })
    forgetVaults(context, 'id = ?', id)
  }
}

/** Deletes vaults with everything in them. Their ids can never be used again. */
export function forgetVaults({ database }: ServerContext, which: 'id = ?' | 'team_id = ?', id: string): void {
  // The ids are copied from the vault rows and must be stored before those rows go. Otherwise
  // createTeamVault would accept them again. The condition becomes part of the SQL text, which is
  // why its type allows just two fixed strings, while the id is bound as a value.
  database.run(`INSERT OR IGNORE INTO spent_vault_ids SELECT id FROM vaults WHERE ${which}`, id)
  database.run(`DELETE FROM vaults WHERE ${which}`, id)
}

/** Also finds deleted vaults. */
export function readTeamVault({ database }: ServerContext, id: string) {
  const vault = database.get<{ teamId: string | null; keyVersion: number; purgeAfter: number | null }>(
    'SELECT team_id AS teamId, key_version AS keyVersion, purge_after AS purgeAfter FROM vaults WHERE id = ?',
    id,
  )
  // An unknown id and a vault that belongs to no team get the same refusal.
  if (!vault?.teamId) refuseWithText('FORBIDDEN_rights')
  // Sets teamId again so that the returned type no longer includes null.
  return { ...vault, teamId: vault.teamId }
}
