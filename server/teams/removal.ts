import { audit } from '../audit.ts'
import type { ServerContext } from '../handler.ts'
import { notifyTeam } from '../live/notify.ts'

/** Removes a member from a team. Every vault that they could open needs a new key. */
export function removeFromTeam(context: ServerContext, teamId: string, userId: string, actorId: string): void {
  const { database } = context
  // Sent first, so that the member is notified too.
  notifyTeam(context, teamId)
  audit(context, teamId, { type: 'member.removed', actorId, userId })
  database.run(
    `UPDATE vaults SET rotation_required = 1
     WHERE team_id = ? AND id IN (SELECT vault_id FROM envelopes WHERE user_id = ?)`,
    teamId,
    userId,
  )
  for (const table of ['envelopes', 'access'])
    database.run(
      `DELETE FROM ${table} WHERE user_id = ? AND vault_id IN (SELECT id FROM vaults WHERE team_id = ?)`,
      userId,
      teamId,
    )
  // With one of their own, a removed member could come back under another address.
  database.run('DELETE FROM invites WHERE team_id = ? AND created_by = ?', teamId, userId)
  database.run('DELETE FROM members WHERE team_id = ? AND user_id = ?', teamId, userId)
  database.run('UPDATE teams SET pending_owner_id = NULL WHERE id = ? AND pending_owner_id = ?', teamId, userId)
}
