import type { VaultAccess } from '#core-model/account/team-views'
import type { TeamStatement } from '#crypto/statements/codec'
import type { ServerContext } from '../handler.ts'

type AccessRow = { userId: string; permission: VaultAccess; expiresAt: number | null }

/**
 * Updates the access to a team's vaults to match its signed statement. A vault that no statement lists yet keeps its
 * rows. A person who loses access may still know the key, so the vault then needs a new one.
 */
export function applyAccess({ database }: ServerContext, teamId: string, head: TeamStatement): void {
  const others = database.all<{ userId: string }>(
    `SELECT user_id AS userId FROM members JOIN teams ON teams.id = team_id WHERE team_id = ? AND user_id <> owner_id`,
    teamId,
  )
  const signed = signedAccess(head, new Set(others.map(({ userId }) => userId)))
  const vaults = database.all<{ id: string; isDeleted: number }>(
    'SELECT id, deleted_at IS NOT NULL AS isDeleted FROM vaults WHERE team_id = ?',
    teamId,
  )
  for (const { id, isDeleted } of vaults) {
    const rows = isDeleted ? [] : signed.get(id)
    if (!rows) continue
    const wanted = new Map(rows.map((row) => [row.userId, row]))
    const stored = database.all<AccessRow>(
      'SELECT user_id AS userId, permission, expires_at AS expiresAt FROM access WHERE vault_id = ?',
      id,
    )
    for (const { userId, permission, expiresAt } of stored) {
      const row = wanted.get(userId)
      if (row?.permission === permission && row.expiresAt === expiresAt) wanted.delete(userId)
      if (row) continue
      database.run('DELETE FROM access WHERE vault_id = ? AND user_id = ?', id, userId)
      database.run(
        `UPDATE vaults SET rotation_required = 1
         WHERE id = ?1 AND EXISTS (SELECT 1 FROM envelopes WHERE vault_id = ?1 AND user_id = ?2)
           -- The new owner of a team needs no row to keep access.
           AND NOT EXISTS (SELECT 1 FROM teams WHERE teams.id = team_id AND owner_id = ?2)`,
        id,
        userId,
      )
    }
    for (const { userId, permission, expiresAt } of wanted.values())
      database.run('INSERT OR REPLACE INTO access VALUES (?, ?, ?, ?)', id, userId, permission, expiresAt)
  }
}

/**
 * The access that the statement grants, by vault. The owner needs no row. Between the transfer of a team and the new
 * owner's first statement, the latest statement still names the old owner, who keeps the access that the new statement
 * will give.
 */
function signedAccess({ ownerId, vaults }: TeamStatement, others: ReadonlySet<string>): Map<string, AccessRow[]> {
  const oldOwner = { userId: ownerId, permission: 'edit' as const, expiresAt: null }
  return new Map(
    vaults.map(({ vaultId, access }) => {
      const rows = access.map((row) => ({ ...row, expiresAt: row.expiresAt ?? null }))
      return [vaultId, [...rows, oldOwner].filter(({ userId }) => others.has(userId))]
    }),
  )
}
