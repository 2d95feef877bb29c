import { nameWithAddress } from '#core-model/account/member-name'
import type { ServerContext } from './handler.ts'

interface AuditEvent {
  type: string
  actorId: string
  /** The account that the event is about. */
  userId?: string | null
  meta?: Record<string, unknown>
}

/** Adds an event to a team's audit log. */
export function audit({ database, now }: ServerContext, teamId: string, event: AuditEvent): void {
  const { type, actorId, userId = null, meta = {} } = event
  database.run(
    `INSERT INTO audit (team_id, user_id, actor_id, type, meta, at, actor_name, user_name)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?)`,
    teamId,
    userId,
    actorId,
    type,
    JSON.stringify(meta),
    now(),
    nameNow({ database }, actorId),
    userId === null ? null : nameNow({ database }, userId),
  )
}

/** What an account is called now, with its address. Null for one that was purged. */
export function nameNow({ database }: Pick<ServerContext, 'database'>, userId: string): string | null {
  const user = database.get<{ name: string; email: string | null }>(
    'SELECT name, email FROM users WHERE id = ?',
    userId,
  )
  return user?.email ? nameWithAddress({ name: user.name, email: user.email }) : null
}

interface ItemChange {
  vaultId: string
  itemType: string
  action: 'created' | 'updated' | 'deleted'
}

/** Adds the change of an item to the audit log of its vault's team, if it has one. */
export function auditItem(context: ServerContext, actorId: string, { vaultId, itemType, action }: ItemChange): void {
  const vault = context.database.get<{ teamId: string | null }>(
    'SELECT team_id AS teamId FROM vaults WHERE id = ?',
    vaultId,
  )
  if (vault?.teamId)
    audit(context, vault.teamId, { type: 'item.changed', actorId, meta: { action, itemType, vaultId } })
}

/** Adds an event about somebody's own account to the audit log of each of their teams. */
export function auditAccount(
  context: ServerContext,
  userId: string,
  type: string,
  meta?: Record<string, unknown>,
): void {
  const teams = context.database.all<{ teamId: string }>(
    'SELECT team_id AS teamId FROM members WHERE user_id = ?',
    userId,
  )
  for (const { teamId } of teams) audit(context, teamId, { type, actorId: userId, userId, ...(meta && { meta }) })
}
