import { classifyRelaxations } from '#crypto/checker/classify'
import { eq } from '#crypto/checker/compare'
import { holds } from '#crypto/checker/permissions'
import { PURGE_AFTER_MS } from '#crypto/checker/vaults'
import type { TeamStatement } from '#crypto/statements/codec'
import { isPurged } from '#crypto/statements/statement-v3'
import { audit } from '../audit.ts'
import type { ServerContext } from '../handler.ts'
import { setLogging } from '../sync/vaults.ts'
import { noteLatePolicies } from '../teams/policies.ts'
import { applyAccess } from './access-rows.ts'

/** The newest statement is authoritative, so all its content takes effect in one transaction. */
export function applyStatement(
  context: ServerContext,
  teamId: string,
  prev: TeamStatement | undefined,
  next: TeamStatement,
  signerId: string,
): void {
  const { database } = context
  const { epoch, name, recordSessions } = next
  audit(context, teamId, { type: 'team.statement', actorId: signerId, meta: { epoch } })
  database.run(
    'UPDATE teams SET name = ?, record_sessions = ?, owner_priority_until = NULL WHERE id = ?',
    name,
    Number(recordSessions),
    teamId,
  )
  if (!eq(prev?.transferTo ?? null, next.transferTo)) applyOffer(context, teamId, next)
  applyDeletions(context, teamId, prev, next, signerId)
  applyVaults(context, teamId, next)
  endInvites(context, teamId, next)
  if (prev?.v !== 3 || next.v !== 3) return
  noteLatePolicies(context, teamId, prev, next, signerId)
  const keys = classifyRelaxations(prev, next)
  if (keys.length > 0) audit(context, teamId, { type: 'team.policy.relaxed', actorId: signerId, meta: { keys } })
}

export function applyVaults(context: ServerContext, teamId: string, head: TeamStatement): void {
  applyLogging(context, teamId, head)
  applyAccess(context, teamId, head)
}

/** Called only for a new offer: a declined one stays in the statement until the owner's device withdraws it. */
export function applyOffer({ database }: ServerContext, teamId: string, { transferTo }: TeamStatement): void {
  database.run(
    `UPDATE teams SET pending_owner_leaves = ?3,
       pending_owner_id = (SELECT user_id FROM members WHERE team_id = ?1 AND user_id = ?2 AND user_id <> owner_id)
     WHERE id = ?1`,
    teamId,
    transferTo?.userId ?? null,
    Number(transferTo?.leave ?? false),
  )
}

/** From version 3 on, a deleted vault is kept for a while, and a later statement can restore it. */
function applyDeletions(
  context: ServerContext,
  teamId: string,
  prev: TeamStatement | undefined,
  next: TeamStatement,
  signerId: string,
): void {
  if (next.v !== 3) return
  const { database, now } = context
  const deletedBefore = new Set(prev?.v === 3 ? prev.deletedVaults.map(({ vaultId }) => vaultId) : [])
  for (const entry of next.deletedVaults) {
    const { vaultId } = entry
    if (isPurged(entry) || deletedBefore.has(vaultId)) continue
    const isDeleted = database.run(
      `UPDATE vaults SET deleted_at = ?, deleted_by = ?, purge_after = ?
       WHERE id = ? AND team_id = ? AND deleted_at IS NULL`,
      now(),
      signerId,
      now() + PURGE_AFTER_MS,
      vaultId,
      teamId,
    )
    if (isDeleted) audit(context, teamId, { type: 'vault.soft_deleted', actorId: signerId, meta: { vaultId } })
  }
  // If the owner's device rejects a deletion, its statement lists the vault again without a request to restore it.
  for (const { vaultId } of next.vaults)
    if (deletedBefore.has(vaultId)) undeleteVault(context, teamId, vaultId, signerId)
}

/** Does nothing if the vault is not deleted. */
export function undeleteVault(context: ServerContext, teamId: string, vaultId: string, actorId: string): void {
  const isRestored = context.database.run(
    `UPDATE vaults SET deleted_at = NULL, deleted_by = NULL, purge_after = NULL
     WHERE id = ? AND team_id = ? AND deleted_at IS NOT NULL`,
    vaultId,
    teamId,
  )
  if (isRestored) audit(context, teamId, { type: 'vault.restored', actorId, meta: { vaultId } })
}

/** An invitation is valid only as long as its author may invite: nobody else can see or withdraw it. */
function endInvites({ database }: ServerContext, teamId: string, next: TeamStatement): void {
  const authors = database.all<{ userId: string }>(
    `SELECT DISTINCT created_by AS userId FROM invites JOIN teams ON teams.id = team_id
     WHERE team_id = ? AND created_by <> owner_id`,
    teamId,
  )
  for (const { userId } of authors)
    if (next.v !== 3 || !holds(next, userId, 'members.invite'))
      database.run('DELETE FROM invites WHERE team_id = ? AND created_by = ?', teamId, userId)
}

function applyLogging(context: ServerContext, teamId: string, { vaults }: TeamStatement): void {
  const rows = context.database.all<{ id: string; logging: number }>(
    'SELECT id, logging FROM vaults WHERE team_id = ?',
    teamId,
  )
  const stored = new Map(rows.map(({ id, logging }) => [id, logging === 1]))
  for (const { vaultId, logging } of vaults) {
    const before = stored.get(vaultId)
    if (before !== undefined && before !== logging) setLogging(context, vaultId, logging)
  }
}
