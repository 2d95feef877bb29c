/*
 * Serves the vaults that are open to a user, with that user's own keys, and changes a vault's name
 * and logging choice. Both readers start from what the access module reports as open, and withKeys
 * turns such a vault into its wire form. The list also leaves out vaults that a policy closes for
 * the session, a filter that viewVault does not apply. An update writes first, then notifies the
 * readers, and then reads the vault again for its answer.
 */
import type { VaultKeyWire, VaultWire } from '#contract/api/vaults'
import { type OpenVault, openVault, openVaults, readersOf } from '../access.ts'
import type { ServerContext, ServerRequest } from '../handler.ts'
import { notifyVaults } from '../live/notify.ts'
import { refuseClient } from '../refusal.ts'
import { closedByPolicies } from '../teams/policies.ts'

export function listVaults(context: ServerContext, { session }: ServerRequest<'vaults.list'>): VaultWire[] {
  const vaults = openVaults(context, session.userId)
  const closed = closedByPolicies(context, session, vaults)
  return vaults.filter(({ id }) => !closed.has(id)).map((vault) => withKeys(context, session.userId, vault))
}

/** A vault with the account's own key and permission. */
export function viewVault(context: ServerContext, userId: string, vaultId: string): VaultWire {
  const vault = openVault(context, userId, vaultId)
  return vault ? withKeys(context, userId, vault) : refuseClient('FORBIDDEN', 'This vault is not open to you')
}

export function updateVault(
  context: ServerContext,
  { params: { id }, body: { encName, loggingEnabled }, session }: ServerRequest<'vaults.update'>,
): VaultWire {
  const { database, heads } = context
  if (encName !== undefined) database.run('UPDATE vaults SET enc_name = ? WHERE id = ?', encName, id)
  if (loggingEnabled !== undefined) {
    const { teamId } = viewVault(context, session.userId, id)
    // Without a team, a statement or an entry for this vault there is nothing to compare, and the
    // requested choice is stored. Otherwise the statement decides: if it has logging on, a request
    // for true passes and one for false is refused.
    const signed = teamId && heads.of(teamId)?.vaults.find(({ vaultId }) => vaultId === id)
    if (signed && signed.logging !== loggingEnabled)
      refuseClient('TEAM_POLICY_SIGNED', 'The team has signed another choice for this vault')
    setLogging(context, id, loggingEnabled)
  }
  notifyVaults(context, readersOf(context, id), session)
  return viewVault(context, session.userId, id)
}

/** Turning logging off also deletes the existing logs. */
export function setLogging({ database }: ServerContext, vaultId: string, isOn: boolean): void {
  database.run('UPDATE vaults SET logging = ? WHERE id = ?', Number(isOn), vaultId)
  if (!isOn) database.run('DELETE FROM log_chunks WHERE vault_id = ?', vaultId)
}

function withKeys(context: ServerContext, userId: string, vault: OpenVault): VaultWire {
  const { database } = context
  const { id, teamId, encName, keyVersion, permission, logging, rotationRequired, recordSessions } = vault
  // One envelope for each key version that the user holds, oldest first. Somebody who has received
  // no key yet still gets the vault, with an empty list.
  const keys = database.all<VaultKeyWire & Record<string, number | string | null>>(
    `SELECT key_version AS keyVersion, wrapped, sender_id AS senderUserId, signature
     FROM envelopes WHERE vault_id = ? AND user_id = ? ORDER BY key_version`,
    id,
    userId,
  )
  // Only the owner of a team vault causes this query. For everybody else the list is empty, and
  // the field is left out of the answer.
  const awaitingKeys = teamId !== null && permission === 'owner' ? membersWithoutKey(context, vault, userId) : []
  return {
    id,
    teamId,
    encName,
    keyVersion,
    permission,
    keys,
    ...(awaitingKeys.length > 0 && { awaitingKeys }),
    kind: teamId === null ? 'personal' : 'team',
    loggingEnabled: logging === 1,
    rotationRequired: rotationRequired === 1,
    ...(recordSessions !== null && { recordSessions: recordSessions === 1 }),
  }
}

/**
 * Members with access who lack a key that the owner has: they returned to the team, or have reset their account. A
 * rotation gives them only the new one.
 */
function membersWithoutKey(
  { database, now }: ServerContext,
  { id, teamId, keyVersion }: OpenVault,
  ownerId: string,
): string[] {
  // The inner query takes the current version and the owner's versions, then subtracts the
  // member's. If the vault is at 3, the owner holds 1, 2 and 3 and the member only 3, then 1 and 2
  // remain and the member is listed. Outdated envelopes count on neither side, and expired access
  // is skipped.
  const rows = database.all<{ userId: string }>(
    `SELECT access.user_id AS userId FROM access
       JOIN members ON members.team_id = ?2 AND members.user_id = access.user_id
     WHERE access.vault_id = ?1 AND (expires_at IS NULL OR expires_at > ?4) AND EXISTS (
       SELECT ?5 UNION SELECT key_version FROM envelopes WHERE vault_id = ?1 AND user_id = ?3 AND NOT is_outdated
       EXCEPT
       SELECT key_version FROM envelopes WHERE vault_id = ?1 AND user_id = access.user_id AND NOT is_outdated)
     LIMIT 100`,
    id,
    teamId,
    ownerId,
    now(),
    keyVersion,
  )
  return rows.map(({ userId }) => userId)
}
