/*
 * Creates, changes and deletes teams, and keeps a row for each member of a deleted team so that
 * they can be told for 90 days. A new team gets its owner as first member and its first vault in
 * one go. Changes are checked against the team's signed statement before they reach the database.
 * Deletion copies what it needs from the team before the rows go, and a separate job later clears
 * the notices.
 */
import type { DeletedTeamView, TeamView } from '#contract/api/teams'
import { DAY_MS } from '#core-model/expiry'
import { newId } from '#core-model/ids'
import { audit } from '../audit.ts'
import type { ServerContext, ServerRequest } from '../handler.ts'
import { notifyTeam } from '../live/notify.ts'
import { refuseClient } from '../refusal.ts'
import { createTeamVault, forgetVaults } from './vaults.ts'
import { viewTeam } from './view.ts'

/** How long members can see that a team was deleted. */
const SHOW_DELETED_MS = 90 * DAY_MS

export function createTeam(context: ServerContext, { body, session }: ServerRequest<'teams.create'>): TeamView {
  const { database, now } = context
  const [id, { userId }] = [newId(), session]
  database.run('INSERT INTO teams (id, name, owner_id, created_at) VALUES (?, ?, ?, ?)', id, body.name, userId, now())
  database.run('INSERT INTO members VALUES (?, ?, ?)', id, userId, now())
  audit(context, id, { type: 'team.created', actorId: userId })
  // The team row must exist by now, because the vault code looks up the team's owner. Creator and
  // owner are the same person here, so one sealed key for them is enough.
  createTeamVault(context, id, body.vault, userId)
  notifyTeam(context, id, session)
  return viewTeam(context, id)
}

/** Name and settings that the team has signed can only be set to the signed values. */
export function updateTeam(
  context: ServerContext,
  { params: { id }, body, session }: ServerRequest<'teams.update'>,
): TeamView {
  const { database, heads } = context
  const { name, require2fa, recordSessions } = body
  const head = heads.of(id)
  const current = viewTeam(context, id)
  // An omitted field falls back to the signed value and so passes. With "Ops" signed, { name:
  // "Ops" } or {} is accepted and { name: "Dev" } is refused. require2fa is compared only under
  // version 3, where the view takes it from the signed policy. A team without a statement accepts
  // any values.
  const isSigned =
    !head ||
    ((name ?? head.name) === head.name &&
      (recordSessions ?? head.recordSessions) === head.recordSessions &&
      (head.v !== 3 || (require2fa ?? current.require2fa) === current.require2fa))
  if (!isSigned) refuseClient('TEAM_POLICY_SIGNED', 'The team has signed something else')
  database.run(
    `UPDATE teams SET name = coalesce(?, name), require_2fa = coalesce(?, require_2fa),
       record_sessions = coalesce(?, record_sessions)
     WHERE id = ?`,
    name ?? null,
    numberOf(require2fa),
    numberOf(recordSessions),
    id,
  )
  audit(context, id, { type: 'team.updated', actorId: session.userId, meta: { name, require2fa, recordSessions } })
  notifyTeam(context, id, session)
  return viewTeam(context, id)
}

/**
 * undefined becomes null, so that coalesce keeps the stored column, while false becomes 0 and is
 * written.
 */
const numberOf = (is: boolean | undefined): number | null => (is === undefined ? null : Number(is))

/** Deletes the team with all its data. */
export function deleteTeam(
  context: ServerContext,
  { params: { id }, body, session }: ServerRequest<'teams.delete'>,
): {} {
  const { database, now } = context
  const { name, members } = viewTeam(context, id)
  if (body.name !== name) refuseClient('VALIDATION', "This is not the team's name")
  // Sent while the team and its members are still in the database, unlike the other handlers here,
  // which notify after their writes.
  notifyTeam(context, id, session)
  // The members were read before anything is deleted. The owner gets a row too, the only one with
  // by_user = 1.
  for (const { userId, role } of members)
    database.run(
      'INSERT OR REPLACE INTO deleted_teams (user_id, team_id, name, deleted_at, by_user) VALUES (?, ?, ?, ?, ?)',
      userId,
      id,
      name,
      now(),
      Number(role === 'owner'),
    )
  // This records the vault ids as spent by reading them from the vault rows, so it has to run
  // while those rows exist.
  forgetVaults(context, 'team_id = ?', id)
  database.run('DELETE FROM teams WHERE id = ?', id)
  return {}
}

export function listDeletedTeams(
  { database }: ServerContext,
  { session }: ServerRequest<'teams.deleted'>,
): { teams: DeletedTeamView[] } {
  const teams = database.all<{ id: string; name: string; deletedAt: number; byYou: number }>(
    `SELECT team_id AS id, name, deleted_at AS deletedAt, by_user AS byYou
     FROM deleted_teams WHERE user_id = ? ORDER BY deleted_at DESC`,
    session.userId,
  )
  return { teams: teams.map((team) => ({ ...team, byYou: team.byYou === 1 })) }
}

export function forgetDeletedTeams({ database, settledNow }: ServerContext): void {
  // The comparison is strict: a row exactly 90 days old stays until a later run.
  database.run('DELETE FROM deleted_teams WHERE deleted_at < ?', settledNow() - SHOW_DELETED_MS)
}
