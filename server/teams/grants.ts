/*
 * Hands out, withdraws and replaces the keys of team vaults. The team's signed statement says who
 * has access and which key version counts; the server only brings its envelopes and access rows
 * into line with it and refuses whatever differs. A client therefore has the statement signed
 * first and calls these routes afterwards. Granting and revoking share one lookup of the
 * statement, while a rotation compares its key version directly.
 */
import type { VaultMemberView, VaultWire } from '#contract/api/vaults'
import { openVault } from '../access.ts'
import { audit } from '../audit.ts'
import type { ServerContext, ServerRequest } from '../handler.ts'
import { notifyTeam } from '../live/notify.ts'
import { refuseClient } from '../refusal.ts'
import { viewVault } from '../sync/vaults.ts'
import { isMember, ownerOf } from './membership.ts'
import { putEnvelope, readTeamVault } from './vaults.ts'

/** The owner is not listed, although they have access. */
export function listVaultMembers(
  { database }: ServerContext,
  { params }: ServerRequest<'vaults.members.list'>,
): VaultMemberView[] {
  // An envelope for the vault's current key version yields its outdated mark, 0 or 1, and a
  // missing envelope yields 1. A member who holds only version 2 of a vault at version 3 is thus
  // shown as lacking the key. People who have left the team drop out through the join with
  // members.
  const rows = database.all<Omit<VaultMemberView, 'lacksKey'> & { lacksKey: number }>(
    `SELECT users.id AS userId, email, name, permission, expires_at AS expiresAt, coalesce(is_outdated, 1) AS lacksKey
     FROM access JOIN vaults ON vaults.id = access.vault_id
       JOIN members ON members.team_id = vaults.team_id AND members.user_id = access.user_id
       JOIN users ON users.id = access.user_id
       LEFT JOIN envelopes ON envelopes.vault_id = vaults.id AND envelopes.user_id = users.id
         AND envelopes.key_version = vaults.key_version
     WHERE access.vault_id = ? ORDER BY users.id`,
    params.id,
  )
  // A 0 spreads to nothing, so the field is absent for members who have the key, and not false.
  return rows.map(({ lacksKey, ...member }) => ({ ...member, ...(lacksKey && { lacksKey: true }) }))
}

/** Stores the vault's keys for a member to whom the signed statement gives access. */
export function grantAccess(
  context: ServerContext,
  { params: { id, userId }, body, session }: ServerRequest<'vaults.members.grant'>,
): {} {
  const { database } = context
  const { permission, keys, expiresAt = null } = body
  const { teamId, row, signed, isOwner } = readSigned(context, id, userId)
  if (!isMember(context, teamId, userId)) refuseClient('CONFLICT', 'They have not joined the team')
  // The owner has access without an entry. For others both permission and expiry must equal the
  // signed ones, where a missing expiry counts as null: a signed access that ends does not cover a
  // request for one without an end.
  const isAgreed = isOwner || (row?.permission === permission && (row.expiresAt ?? null) === expiresAt)
  if (!signed || !isAgreed) refuseClient('TEAM_POLICY_SIGNED', 'The team has not signed this access')

  // Only the team's owner may overwrite an envelope through this route; rotateVault allows it for
  // every envelope it stores.
  const mayReplace = ownerOf(context, teamId) === session.userId
  // Keys that are only sealed anew give no access.
  const hadKeys = database.get('SELECT 1 FROM envelopes WHERE vault_id = ? AND user_id = ? AND is_outdated', id, userId)
  for (const key of keys) {
    // Older versions may come along, so that a member can read with earlier keys. With a signed
    // version of 3, keys 1 to 3 pass and 4 is refused.
    if (key.keyVersion > signed.keyVersion) refuseClient('CONFLICT', 'The vault does not have that key yet')
    putEnvelope(context, id, userId, key, mayReplace)
  }
  // A member who joined after the statement was signed has no access row yet.
  if (!isOwner) database.run('INSERT OR REPLACE INTO access VALUES (?, ?, ?, ?)', id, userId, permission, expiresAt)
  // The lookup for outdated envelopes had to come before the loop, which may replace them. If it
  // found one, the member is only getting keys again, and no new sharing is recorded.
  if (!hadKeys) audit(context, teamId, { type: 'vault.shared', actorId: session.userId, userId, meta: { vaultId: id } })
  notifyTeam(context, teamId, session)
  return {}
}

export function revokeAccess(
  context: ServerContext,
  { params: { id, userId }, session }: ServerRequest<'vaults.members.revoke'>,
): {} {
  const { teamId, row, isOwner } = readSigned(context, id, userId)
  // The statement must drop the member before the server does. Without a statement for the vault
  // there is no entry either, and revoking goes ahead.
  if (row || isOwner) refuseClient('TEAM_POLICY_SIGNED', 'The team has signed that they have access')
  const { database } = context
  const hadKeys = database.run('DELETE FROM envelopes WHERE vault_id = ? AND user_id = ?', id, userId)
  const hadAccess = database.run('DELETE FROM access WHERE vault_id = ? AND user_id = ?', id, userId)
  // Revoking twice succeeds, but leaves no second entry in the log.
  if (hadKeys + hadAccess === 0) return {}
  // Deleting rows cannot take back a key that somebody has already fetched, so the vault is marked
  // until rotateVault gives it a new one.
  if (hadAccess) database.run('UPDATE vaults SET rotation_required = 1 WHERE id = ?', id)
  audit(context, teamId, { type: 'vault.unshared', actorId: session.userId, userId, meta: { vaultId: id } })
  notifyTeam(context, teamId, session)
  return {}
}

/** What the signed statement says about a member's access to a vault. */
function readSigned(context: ServerContext, vaultId: string, userId: string) {
  const { teamId } = readTeamVault(context, vaultId)
  const signed = context.heads.of(teamId)?.vaults.find((vault) => vault.vaultId === vaultId)
  const row = signed?.access.find((entry) => entry.userId === userId)
  return { teamId, signed, row, isOwner: ownerOf(context, teamId) === userId }
}

/**
 * Replaces a vault's key, after the statement with the new key version was signed. The request must contain the new key
 * for everybody who keeps access.
 */
export function rotateVault(
  context: ServerContext,
  { params: { id }, body, session }: ServerRequest<'vaults.rotate'>,
): VaultWire {
  const { database } = context
  const { newKeyVersion, keys } = body
  // A vault that is not open to the caller counts as view only, and is refused in the same way.
  const permission = openVault(context, session.userId, id)?.permission ?? 'view'
  if (permission === 'view') refuseClient('FORBIDDEN', 'Only those who may edit a vault rotate its key')
  const { teamId, keyVersion } = readTeamVault(context, id)
  const signed = context.heads.of(teamId)?.vaults.find(({ vaultId }) => vaultId === id)
  if (signed?.keyVersion !== newKeyVersion)
    refuseClient('TEAM_POLICY_SIGNED', 'The team has signed another key version')
  // The key was already replaced, perhaps by the same request sent twice. The stored envelopes
  // stay as they are, because a second new key under the same version would not match them.
  if (keyVersion === newKeyVersion) return viewVault(context, session.userId, id)

  // Keys for other versions are ignored, and of two keys for the same person the last one counts.
  const envelopes = new Map(keys.filter((key) => key.keyVersion === newKeyVersion).map((key) => [key.userId, key]))
  // Goes through the people the server knows to have access, not through the keys sent. A missing
  // key is noticed, and a key for somebody without access is not stored.
  for (const userId of peopleWithAccess(context, id)) {
    const envelope = envelopes.get(userId)
    if (!envelope) refuseClient('CONFLICT', 'Somebody who keeps access would be left without the new key')
    putEnvelope(context, id, userId, envelope, true)
  }
  // Comes after the loop, so the version changes only once everybody who keeps access has an
  // envelope for it.
  database.run('UPDATE vaults SET key_version = ?, rotation_required = 0 WHERE id = ?', newKeyVersion, id)
  audit(context, teamId, { type: 'vault.rotated', actorId: session.userId, meta: { vaultId: id } })
  notifyTeam(context, teamId, session)
  return viewVault(context, session.userId, id)
}

/** Includes people who have not received the vault's first key yet. */
function peopleWithAccess({ database, now }: ServerContext, vaultId: string): string[] {
  // The owner is added from the team, as they need no access row, and UNION removes duplicates.
  // People whose access has expired or who have left the team get no new key.
  const rows = database.all<{ userId: string }>(
    `SELECT owner_id AS userId FROM vaults JOIN teams ON teams.id = team_id WHERE vaults.id = ?1
     UNION
     SELECT access.user_id FROM access JOIN vaults ON vaults.id = vault_id
       JOIN members ON members.team_id = vaults.team_id AND members.user_id = access.user_id
     WHERE vault_id = ?1 AND (expires_at IS NULL OR expires_at > ?2)`,
    vaultId,
    now(),
  )
  return rows.map(({ userId }) => userId)
}
