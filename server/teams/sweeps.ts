/*
 * Regular clean-up of what the server stores for teams, as a list of functions that take the
 * server context. Two steps defined here act on single teams: one withdraws keys when access has
 * expired, the other deletes old audit entries and session logs by the team's signed policies.
 * Proposals go by their own expiry time, whatever the team.
 */
import { DAY_MS } from '#core-model/expiry'
import { audit } from '../audit.ts'
import { pruneChains } from '../chain/prune.ts'
import type { ServerContext } from '../handler.ts'
import { notifyTeam } from '../live/notify.ts'
import { sendDigests } from './digest.ts'
import { forgetInvites } from './members.ts'
import { policyOf } from './policies.ts'
import { forgetDeletedTeams } from './teams.ts'
import { purgeVaults } from './vaults.ts'

/** Access ends at its expiry time by itself. This deletes the member's keys, and marks the vault for a new key. */
function endExpiredAccess(context: ServerContext): void {
  const { database, now } = context
  // The join with envelopes finds only members who still hold keys. Once these are deleted the
  // pair no longer matches, so the next sweep neither logs nor notifies again. DISTINCT matters
  // because a member can hold several keys of one vault. Access without an expiry time never
  // matches, since a comparison with NULL is not true.
  const ended = database.all<{ vaultId: string; userId: string; teamId: string; ownerId: string }>(
    `SELECT DISTINCT access.vault_id AS vaultId, access.user_id AS userId, team_id AS teamId, owner_id AS ownerId
     FROM access JOIN vaults ON vaults.id = access.vault_id JOIN teams ON teams.id = team_id
       JOIN envelopes ON envelopes.vault_id = access.vault_id AND envelopes.user_id = access.user_id
     WHERE expires_at <= ?`,
    now(),
  )
  for (const { vaultId, userId, teamId, ownerId } of ended) {
    database.run('DELETE FROM envelopes WHERE vault_id = ? AND user_id = ?', vaultId, userId)
    database.run('UPDATE vaults SET rotation_required = 1 WHERE id = ?', vaultId)
    // Nobody acts when time runs out, so the entry names the team's owner as the actor.
    audit(context, teamId, { type: 'vault.access_expired', actorId: ownerId, userId, meta: { vaultId } })
    notifyTeam(context, teamId)
  }
}

/** Without a policy, nothing is deleted. */
function applyRetention(context: ServerContext): void {
  const { database, heads, settledNow } = context
  const now = settledNow()
  for (const { id } of database.all<{ id: string }>('SELECT id FROM teams')) {
    const head = heads.of(id)
    // A missing, non-numeric, zero or negative value gives 0, which the checks below take as "keep
    // everything". With 30 days, the result is the time 30 days ago, and older rows go.
    const before = (days: unknown) => (typeof days === 'number' && days > 0 ? now - days * DAY_MS : 0)
    const auditBefore = before(policyOf(context, head, 'audit.retentionDays').value)
    // Whoever has left may still be signed as a member. Only this log keeps them from joining again.
    if (auditBefore > 0)
      database.run(
        `DELETE FROM audit WHERE team_id = ? AND at < ?
           AND NOT (type = 'member.removed' AND user_id IN (SELECT value FROM json_each(?)))`,
        id,
        auditBefore,
        JSON.stringify(head?.members.map(({ userId }) => userId) ?? []),
      )
    const logsBefore = before(policyOf(context, head, 'retention.sessionLogsMaxDays').value)
    if (logsBefore > 0)
      database.run(
        'DELETE FROM log_chunks WHERE stored_at < ? AND vault_id IN (SELECT id FROM vaults WHERE team_id = ?)',
        logsBefore,
        id,
      )
  }
}

function forgetProposals({ database, settledNow }: ServerContext): void {
  database.run('DELETE FROM proposals WHERE expires_at <= ?', settledNow())
}

export const TEAM_SWEEPS = [
  forgetInvites,
  forgetDeletedTeams,
  forgetProposals,
  purgeVaults,
  endExpiredAccess,
  applyRetention,
  pruneChains,
  sendDigests,
]
