/*
 * Keeps how often a team's owner wants a summary of changes, and mails the summaries. A run picks
 * the teams whose period has passed, reads their changes from the audit log and leaves the mails
 * until after the commit. The time of the last mail ties the runs together: it decides when a team
 * is due and where its next summary starts, and it moves on only after a successful mail.
 */
import type { DigestFrequency, TeamDigestView } from '#contract/api/teams'
import { messageOf } from '#core-model/errors'
import { DAY_MS } from '#core-model/expiry'
import { createLogger } from '#core-model/logger'
import { audit } from '../audit.ts'
import type { ServerContext, ServerRequest } from '../handler.ts'
import { nameInMail } from '../mail/mailer.ts'

const logger = createLogger('server.teams')

export function getDigest(
  { database }: ServerContext,
  { params }: Pick<ServerRequest<'teams.digest.get'>, 'params'>,
): TeamDigestView {
  return database.get<{ frequency: DigestFrequency; lastSentAt: number | null }>(
    'SELECT digest_frequency AS frequency, digest_sent_at AS lastSentAt FROM teams WHERE id = ?',
    params.id,
  )!
}

export function setDigest(
  context: ServerContext,
  { params, body: { frequency }, session }: ServerRequest<'teams.digest.put'>,
): TeamDigestView {
  context.database.run('UPDATE teams SET digest_frequency = ? WHERE id = ?', frequency, params.id)
  audit(context, params.id, { type: 'team.digest.updated', actorId: session.userId, meta: { frequency } })
  return getDigest(context, { params })
}

type DueDigest = { teamId: string; name: string; ownerId: string; email: string; since: number }
type Activity = { day: string; name: string; itemType: string; action: string; count: number }

/**
 * Mails each owner who has turned it on a summary of the changes in the team's vaults. A team without changes gets
 * none.
 */
export function sendDigests(context: ServerContext): void {
  const { database, mailer, now } = context
  if (!mailer.isOn) return
  // A daily team last mailed 25 hours ago reads from that moment, one mailed three days ago from
  // two days back, and one never mailed from one day back. A missing time counts as 0 in the last
  // condition, so a new digest is due at once.
  const due = database.all<DueDigest>(
    `SELECT teams.id AS teamId, teams.name, owner_id AS ownerId, email,
       -- Covers two periods at most: enough after a failed mail, and not months of events after a long pause.
       max(coalesce(digest_sent_at, ?1 - period), ?1 - 2 * period) AS since
     FROM (SELECT *, CASE digest_frequency WHEN 'daily' THEN ?2 ELSE 7 * ?2 END AS period FROM teams) AS teams
       JOIN users ON users.id = owner_id
     WHERE digest_frequency <> 'off' AND coalesce(digest_sent_at, 0) + period <= ?1`,
    now(),
    DAY_MS,
  )
  for (const digest of due) {
    const activity = readActivity(context, digest)
    // No transaction stays open while the mail server answers. Nobody awaits the result, which is
    // why sendDigest catches a failed mail itself.
    if (activity.length > 0) database.afterCommit(() => void sendDigest(context, digest, activity))
  }
}

function readActivity({ database }: ServerContext, { teamId, since }: DueDigest): Activity[] {
  // One row is one person's count of the same action on the same type of item on one UTC day. The
  // grouping uses the account id, because names need not be unique. Dates in this form sort
  // correctly as text.
  return database.all<Activity>(
    `SELECT date(at / 1000, 'unixepoch') AS day, name, meta ->> 'itemType' AS itemType, meta ->> 'action' AS action,
       count(*) AS count
     FROM audit JOIN users ON users.id = actor_id
     WHERE team_id = ? AND type = 'item.changed' AND at > ?
     GROUP BY day, actor_id, itemType, action ORDER BY day, name, itemType, action`,
    teamId,
    since,
  )
}

async function sendDigest(
  { database, mailer, now }: ServerContext,
  { teamId, name, ownerId, email }: DueDigest,
  activity: Activity[],
): Promise<void> {
  // Taken before the mail is sent, so that changes made while it is on its way fall into the next
  // summary.
  const until = now()
  // The map keeps the order in which keys first appear, so the lines stay sorted by day and then
  // by name as the query returned them.
  const byPerson = Map.groupBy(activity, (row) => `${row.day}, ${nameInMail(row.name)}`)
  const lines = [...byPerson].map(([who, rows]) => `${who}: ${rows.map(describe).join(', ')}`)
  const text = [`Who changed what in the vaults of "${nameInMail(name)}" (days in UTC):`, '', ...lines].join('\n')
  try {
    await mailer.send(ownerId, { to: email, subject: 'Activity of your team', text })
    database.run('UPDATE teams SET digest_sent_at = ? WHERE id = ?', until, teamId)
  } catch (error) {
    // The next hourly run tries again.
    logger.warn('a digest was not mailed', { reason: messageOf(error) })
  }
}

/**
 * For example, type secure_note with action added and count 3 reads "secure note added (3)". A
 * count of 1 is not shown.
 */
const describe = ({ itemType, action, count }: Activity): string =>
  `${itemType.replaceAll('_', ' ')} ${action}${count > 1 ? ` (${count})` : ''}`
