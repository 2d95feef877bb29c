/*
 * Hands a team over to another member in two steps, an offer and its acceptance. The signed
 * statement decides who is offered the team, and the pending columns of the team row only mirror
 * that offer for the views. Cancelling, declining and accepting all clear those columns through
 * the same helper. Acceptance checks the statement again instead of relying on the columns, then
 * changes the owner and, if agreed, removes the old one.
 */
import type { TeamView } from '#contract/api/teams'
import { publicKeyFingerprint, decodePublicKeys } from '#crypto/member-keys'
import { audit } from '../audit.ts'
import { applyAccess } from '../chain/access-rows.ts'
import type { ServerContext, ServerRequest } from '../handler.ts'
import { notifyTeam } from '../live/notify.ts'
import { refuseClient } from '../refusal.ts'
import { removeFromTeam } from './removal.ts'
import { ownerOf } from './membership.ts'
import { viewTeam } from './view.ts'

/** Offers the team to the next owner whom the signed statement names. */
export function offerTeam(
  context: ServerContext,
  { params: { id }, body, session }: ServerRequest<'teams.transfer'>,
): {} {
  const { toUserId, leaveAfterTransfer = false } = body
  const offer = context.heads.of(id)?.transferTo
  // Both parts must match, and a missing leave counts as false. If the statement names u2 without
  // leave, a request for u2 with leaveAfterTransfer set to true is refused. Without a statement
  // there is no offer to match.
  if (offer?.userId !== toUserId || (offer.leave ?? false) !== leaveAfterTransfer)
    refuseClient('TEAM_POLICY_SIGNED', 'The team has not signed this offer')
  // Asking for the role "member" also rules out the present owner, who is in the list with the
  // role "owner".
  if (!viewTeam(context, id).members.some(({ userId, role }) => userId === toUserId && role === 'member'))
    refuseClient('CONFLICT', 'They are not in the team')
  context.database.run(
    'UPDATE teams SET pending_owner_id = ?, pending_owner_leaves = ? WHERE id = ?',
    toUserId,
    Number(leaveAfterTransfer),
    id,
  )
  audit(context, id, { type: 'team.transfer.started', actorId: session.userId, userId: toUserId })
  notifyTeam(context, id, session)
  return {}
}

export function cancelOffer(
  context: ServerContext,
  { params: { id }, session }: ServerRequest<'teams.transfer.cancel'>,
): TeamView {
  // Cancelling when no offer stands is not an error: nothing is logged, and the caller still gets
  // the current view.
  if (endOffer(context, id)) audit(context, id, { type: 'team.transfer.cancelled', actorId: session.userId })
  notifyTeam(context, id, session)
  return viewTeam(context, id)
}

export function declineOffer(
  context: ServerContext,
  { params: { id }, session }: ServerRequest<'teams.transfer.decline'>,
): {} {
  const { userId } = session
  endOffer(context, id)
  audit(context, id, { type: 'team.transfer.declined', actorId: userId, userId })
  notifyTeam(context, id, session)
  return {}
}

/**
 * The team gets its new owner before their device signs the next statement. The account must still have the key that
 * the team was offered to.
 */
export function acceptOffer(
  context: ServerContext,
  { params: { id }, session }: ServerRequest<'teams.transfer.accept'>,
): TeamView {
  const { database, heads } = context
  const { userId } = session
  const head = heads.of(id)
  // Read before the update below overwrites owner_id, since the removal at the end needs it.
  const oldOwner = ownerOf(context, id)
  const keys = database.get<{ boxPk: string; signPk: string }>(
    'SELECT box_pk AS boxPk, sign_pk AS signPk FROM users WHERE id = ?',
    userId,
  )!
  const { boxPk, signPk } = decodePublicKeys(keys)
  const offer = head?.transferTo
  // The fingerprint is computed from the keys stored now. If the account got new keys after the
  // offer was signed, it differs from offer.fp and the transfer is refused, even though the user
  // id still matches.
  if (!head || !oldOwner || offer?.userId !== userId || offer.fp !== publicKeyFingerprint(boxPk, signPk))
    refuseClient('TEAM_POLICY_SIGNED', 'The team is not offered to the key that this account has now')
  endOffer(context, id)
  database.run('UPDATE teams SET owner_id = ?, owner_priority_until = NULL WHERE id = ?', userId, id)
  applyAccess(context, id, head)
  audit(context, id, { type: 'team.transfer.accepted', actorId: userId, userId })
  notifyTeam(context, id, session)
  // The old owner can leave only after owner_id names the new one. Done earlier, this would remove
  // the person who still owns the team.
  if (offer.leave) removeFromTeam(context, id, oldOwner, oldOwner)
  return viewTeam(context, id)
}

/**
 * Returns the number of changed rows. The condition on pending_owner_id makes that 0 when no offer
 * stood, which is how cancelOffer knows whether to log.
 */
function endOffer({ database }: ServerContext, teamId: string): number {
  return database.run(
    'UPDATE teams SET pending_owner_id = NULL, pending_owner_leaves = 0 WHERE id = ? AND pending_owner_id IS NOT NULL',
    teamId,
  )
}
