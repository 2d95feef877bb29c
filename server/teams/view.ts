/*
 * Builds the picture of a team that clients see, from the database rows and the team's signed
 * statement. The general view is the same for everybody, and other handlers also use it to read
 * the name, members and settings before they act. The list and the single lookup add what concerns
 * only the asking session: the policy that closes the vaults to it and the person's own declined
 * proposals.
 */
import type { TeamMemberView, TeamView } from '#contract/api/teams'
import type { ServerContext, ServerRequest, Session } from '../handler.ts'
import { refuseWithText } from '../refusal.ts'
import { policyOf, unmetPolicy } from './policies.ts'

export function listTeams(context: ServerContext, { session }: ServerRequest<'teams.list'>): TeamView[] {
  const teams = context.database.all<{ id: string }>(
    'SELECT team_id AS id FROM members WHERE user_id = ?',
    session.userId,
  )
  return teams.map(({ id }) => viewTeamFor(context, session, id))
}

export const getTeam = (context: ServerContext, { params, session }: ServerRequest<'teams.get'>): TeamView =>
  viewTeamFor(context, session, params.id)

/** Only the server knows what was proven in this session, so it says which policy closes the vaults. */
function viewTeamFor(context: ServerContext, session: Session, id: string): TeamView {
  const team = viewTeam(context, id)
  // The policies do not close the vaults to the owner, so for them this stays undefined.
  const closedBy = team.ownerId === session.userId ? undefined : unmetPolicy(context, session, id)
  // Limited to proposals that this person made; those of others are not shown.
  const declined = context.database.all<{ id: string }>(
    "SELECT id FROM proposals WHERE team_id = ? AND proposer_id = ? AND outcome = 'declined'",
    id,
    session.userId,
  )
  return { ...team, closedBy, declinedProposals: declined.map((proposal) => proposal.id) }
}

export function viewTeam(context: ServerContext, id: string): TeamView {
  const { database, heads } = context
  const team = database.get<{
    name: string
    ownerId: string
    pendingOwnerId: string | null
    isPendingToLeave: number
    require2fa: number
    recordSessions: number
  }>(
    `SELECT name, owner_id AS ownerId, pending_owner_id AS pendingOwnerId, pending_owner_leaves AS isPendingToLeave,
       require_2fa AS require2fa, record_sessions AS recordSessions
     FROM teams WHERE id = ?`,
    id,
  )
  // A team that does not exist is refused like one without rights, so callers never have to handle
  // a missing view.
  if (!team) refuseWithText('FORBIDDEN_rights')
  const { name, ownerId, pendingOwnerId, isPendingToLeave, require2fa, recordSessions } = team
  const head = heads.of(id)
  // A team without a statement has statementVersion 0 and newestStatement null. For version 3,
  // require2fa comes from the signed policy and the database column is ignored; for the rest the
  // column counts. pendingOwnerLeaves needs both an offer and the stored flag, so a leftover flag
  // alone shows as false.
  return {
    id,
    name,
    ownerId,
    pendingOwnerId,
    pendingOwnerLeaves: pendingOwnerId !== null && isPendingToLeave === 1,
    // The signed value, even while members still have time to comply.
    require2fa: head?.v === 3 ? policyOf(context, head, 'auth.require2fa').value === true : require2fa === 1,
    recordSessions: recordSessions === 1,
    members: membersOf(context, id, ownerId),
    statementVersion: head?.v ?? 0,
    newestStatement: heads.newest(id) ?? null,
  }
}

function membersOf({ database }: ServerContext, teamId: string, ownerId: string): TeamMemberView[] {
  // The secret itself stays in the database, and only whether there is one is selected. An account
  // without an inviting team has a null invited_by, which coalesce turns into 0. People who joined
  // at the same moment are sorted by id, which keeps the order stable between calls.
  const rows = database.all<{
    userId: string
    email: string
    name: string
    handle: string | null
    hasTotp: number
    isVerified: number
    isInvited: number
  }>(
    `SELECT users.id AS userId, email, name, handle, totp_secret IS NOT NULL AS hasTotp, email_verified AS isVerified,
       coalesce(invited_by = team_id, 0) AS isInvited
     FROM members JOIN users ON users.id = user_id WHERE team_id = ? ORDER BY joined_at, users.id`,
    teamId,
  )
  // The 0 or 1 columns are taken out of the row and returned as booleans under their public names.
  // The role is not stored but follows from owner_id, so a transfer changes two roles with one
  // update. isDeletable is true only for accounts that this very team invited: a member with
  // isInvited 0 is shown as not deletable.
  return rows.map(({ hasTotp, isVerified, isInvited, ...row }) => ({
    ...row,
    role: row.userId === ownerId ? 'owner' : 'member',
    totpEnabled: hasTotp === 1,
    emailVerified: isVerified === 1,
    isDeletable: isInvited === 1,
  }))
}
