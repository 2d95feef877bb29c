import type { RouteResponse } from '#contract/api/routes'
import type { TeamStatement } from '#crypto/statements/codec'
import type { ServerContext, ServerRequest, Session } from '../handler.ts'
import { notifyTeam } from '../live/notify.ts'
import { refuseClient, refuseWithText } from '../refusal.ts'
import { isMember, isProvenMember, joinTeam, ownerOf, ownsKeys } from '../teams/membership.ts'
import { applyOffer } from './apply.ts'
import { checkNext, isStillHead, readHead, storeNext } from './post.ts'

// A server that was restored from a backup lacks what teams have signed since. Each statement proves by itself who
// signed it, so any device may send it again. What hung on it on the server follows from it: who owns the team, who has
// left it, and who has joined.

export async function resendStatement(
  context: ServerContext,
  { params: { id: teamId }, body, session }: ServerRequest<'teams.statements.resend'>,
): Promise<RouteResponse<'teams.statements.resend'>> {
  const { database } = context
  const { statement: wire, membership } = body
  const prev = readHead(context, teamId)
  const isNew = wire.epoch > (prev?.statement.epoch ?? 0)
  if (isNew) {
    // If statements in between are missing, others send them once they hear that the account is back.
    database.transaction(() => joinAgain(context, teamId, session, membership))
    const next = await checkNext(context, teamId, prev, wire)
    database.transaction(() => {
      // Another device may have been faster.
      if (!isStillHead(context, teamId, prev)) return
      if (!prev) createAgain(context, next.statement, session, membership)
      else if (next.statement.ownerId !== prev.statement.ownerId) acceptAgain(context, next.statement)
      // The backup undid a handover, and the former owner has changed the team since.
      if (wire.signerId === next.statement.ownerId && ownerOf(context, teamId) !== wire.signerId)
        refuseClient('TEAM_CHANGE_NOT_ALLOWED', 'The team has another owner')
      storeNext(context, prev, next, session, true)
    })
  }
  return database.transaction(() => {
    const newest = context.heads.newest(teamId)
    // Only a later statement may list somebody who has joined since.
    const isKnown = joinAgain(context, teamId, session, membership) || isNew
    if (newest && isKnown) return newest
    // Takes the team's hosts from the person. Strangers do not learn whether the team exists.
    if (!ownsKeys(context, teamId, accountOf(context, session.userId), membership)) refuseWithText('FORBIDDEN_rights')
    if (wasRemoved(context, teamId, session.userId)) refuseWithText('FORBIDDEN_rights')
    refuseClient('TEAM_CHANGE_NOT_ALLOWED', 'The team went on from the backup without this account')
  })
}

/**
 * For a team that the server has lost as a whole. One that was deleted never returns. On an empty server, anybody can
 * sign up with the owner's id and public keys, so the owner has to prove that the keys are their own.
 */
function createAgain(context: ServerContext, head: TeamStatement, { userId }: Session, membership: string): void {
  const { database, now } = context
  const { teamId, name, ownerId, vaults } = head
  const isDeleted = database.get(
    `SELECT 1 FROM deleted_teams WHERE team_id = ?
     UNION SELECT 1 FROM spent_vault_ids WHERE id IN (SELECT value FROM json_each(?))`,
    teamId,
    JSON.stringify(vaults.map(({ vaultId }) => vaultId)),
  )
  if (isDeleted) refuseWithText('FORBIDDEN_rights')
  if (userId !== ownerId || !isProvenMember(context, head, accountOf(context, userId), membership))
    refuseClient('TEAM_CHANGE_NOT_ALLOWED', 'Only its owner brings back a team')
  database.run(
    'INSERT OR IGNORE INTO teams (id, name, owner_id, created_at) VALUES (?, ?, ?, ?)',
    teamId,
    name,
    ownerId,
    now(),
  )
  database.run('INSERT OR IGNORE INTO members VALUES (?, ?, ?)', teamId, ownerId, now())
}

/** The next owner has accepted the offer that the team had signed. */
function acceptAgain({ database }: ServerContext, { teamId, ownerId }: TeamStatement): void {
  database.run(
    `UPDATE teams SET owner_id = ?2, pending_owner_id = NULL, pending_owner_leaves = 0
     WHERE id = ?1 AND pending_owner_id = ?2`,
    teamId,
    ownerId,
  )
}

/** Returns whether the caller is a member. Whoever has left a team that still lists them needs an invitation. */
function joinAgain(context: ServerContext, teamId: string, { userId }: Session, membership: string): boolean {
  if (isMember(context, teamId, userId)) return true
  const head = context.heads.of(teamId)
  const hasLeft = removerOf(context, teamId, userId) === userId
  if (!head || hasLeft || !isProvenMember(context, head, accountOf(context, userId), membership)) return false
  joinTeam(context, teamId, userId)
  if (head.transferTo?.userId === userId) applyOffer(context, teamId, head)
  notifyTeam(context, teamId)
  return true
}

const accountOf = ({ database }: ServerContext, userId: string) =>
  database.get<{ userId: string; boxPk: string; signPk: string }>(
    'SELECT id AS userId, box_pk AS boxPk, sign_pk AS signPk FROM users WHERE id = ?',
    userId,
  )!

/** Who has removed the account from the team, unless it was added again. People who leave remove themselves. */
function removerOf({ database }: ServerContext, teamId: string, userId: string): string | undefined {
  const last = database.get<{ type: string; actorId: string }>(
    `SELECT type, actor_id AS actorId FROM audit
     WHERE team_id = ? AND user_id = ? AND type IN ('member.added', 'member.removed') ORDER BY id DESC LIMIT 1`,
    teamId,
    userId,
  )
  return last?.type === 'member.removed' ? last.actorId : undefined
}

/** Older statements do not say whom the team has removed. */
function wasRemoved(context: ServerContext, teamId: string, userId: string): boolean {
  const head = context.heads.of(teamId)
  const isSigned = head?.v !== 3 || head.removed.some((member) => member.userId === userId)
  return isSigned || removerOf(context, teamId, userId) !== undefined
}
