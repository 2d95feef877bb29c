/*
 * Reads a team's audit log, either as a short page or as a download of a whole period. A page goes
 * backwards from a cursor by id. An export first records itself in the log, then passes a lazy
 * generator of pages to one of two formatters, which turn each page into one piece of text. Rows
 * are therefore read only as fast as the receiver takes the pieces.
 */
import type { AuditEventView } from '#contract/api/teams'
import { MAX_DATE_MS } from '#contract/api/teams'
import { withoutFormulas } from '#core-model/text/csv'
import { audit } from '../audit.ts'
import type { ServerContext, ServerRequest } from '../handler.ts'

const PAGE = 50
const EXPORT_PAGE = 1000

type Row = { id: number; userId: string | null; actorId: string; type: string; meta: string; at: number }

/** Newest entries first. */
export function listAudit(
  { database }: ServerContext,
  { params: { id: teamId }, query }: ServerRequest<'teams.audit.get'>,
): { events: AuditEventView[] } {
  const events = database.all<Row & { actorName: string | null; userName: string | null }>(
    `SELECT id, user_id AS userId, actor_id AS actorId, type, meta, at, actor_name AS actorName, user_name AS userName
     FROM audit
     WHERE team_id = ? AND id < ? ORDER BY id DESC LIMIT ?`,
    // Without a valid cursor, reading starts with the newest entry.
    teamId,
    Number(query.before) || Number.MAX_SAFE_INTEGER,
    query.limit ?? PAGE,
  )
  return { events: events.map((event) => ({ ...event, id: String(event.id), teamId, meta: JSON.parse(event.meta) })) }
}

/** Oldest entries first. Streamed page by page, because the log may not fit into memory. */
export async function exportAudit(
  context: ServerContext,
  { params: { id: teamId }, query, session }: ServerRequest<'teams.audit.export'>,
): Promise<AsyncIterable<string>> {
  const { format = 'csv' } = query
  const meta = { format, ...(query.types && { types: query.types }) }
  // Recorded before the first page is read, since the generators start only when somebody pulls
  // from them. An export without filters therefore contains its own entry.
  context.database.transaction(() => audit(context, teamId, { type: 'audit.exported', actorId: session.userId, meta }))
  return format === 'csv' ? csv(readEvents(context, teamId, query)) : ndjson(readEvents(context, teamId, query))
}

type ExportedEvent = { at: string; type: string; actor: string; user: string; meta: string }

function* readEvents(
  { database }: ServerContext,
  teamId: string,
  { from = 0, to = MAX_DATE_MS, types = '' }: ServerRequest<'teams.audit.export'>['query'],
): Generator<ExportedEvent[]> {
  // Splitting an empty text gives one empty entry. Dropping it leaves an empty list, which the
  // query takes to mean all types.
  const wanted = types.split(',').filter((type) => type !== '')
  // Each query continues after the last id seen instead of using an offset, so entries added
  // meanwhile do not shift the pages. The start of the period is included, its end is not.
  for (let last = 0; ;) {
    const rows = database.all<Row & { actor: string | null; user: string | null }>(
      `SELECT audit.id, audit.user_id AS userId, actor_id AS actorId, type, meta, at,
         actors.email AS actor, concerned.email AS user
       FROM audit LEFT JOIN users AS actors ON actors.id = actor_id LEFT JOIN users AS concerned ON concerned.id = user_id
       WHERE team_id = ?1 AND audit.id > ?2 AND at >= ?3 AND at < ?4
         AND (?5 = '[]' OR type IN (SELECT value FROM json_each(?5)))
       ORDER BY audit.id LIMIT ?6`,
      teamId,
      last,
      from,
      to,
      JSON.stringify(wanted),
      EXPORT_PAGE,
    )
    // A deleted account no longer has an address.
    yield rows.map(({ at, type, actor, actorId, user, userId, meta }) => ({
      at: new Date(at).toISOString(),
      type,
      meta,
      actor: actor ?? actorId,
      user: user ?? userId ?? '',
    }))
    // A page that is not full is the last one. With 2000 matching rows the pages hold 1000, 1000
    // and 0 entries, and the empty one becomes an empty text. Past this check the page is full, so
    // it has a last row.
    if (rows.length < EXPORT_PAGE) return
    last = rows.at(-1)!.id
  }
}

/**
 * Gives the header and the cells the same order.
 */
const COLUMNS = ['at', 'type', 'actor', 'user', 'meta'] as const

async function* csv(pages: Iterable<ExportedEvent[]>): AsyncGenerator<string> {
  yield `${COLUMNS.join(',')}\r\n`
  for (const events of pages)
    yield events.map((event) => `${COLUMNS.map((column) => cell(event[column])).join(',')}\r\n`).join('')
}

/**
 * Formulas are handled on the raw text, before the quotes are put around it. Quotes inside are
 * doubled, so a"b is written as "a""b", and commas or line breaks stay within their cell.
 */
const cell = (text: string): string => `"${withoutFormulas(text).replaceAll('"', '""')}"`

/**
 * Parses meta again, so that it appears as nested JSON and not as a text that contains JSON.
 */
async function* ndjson(pages: Iterable<ExportedEvent[]>): AsyncGenerator<string> {
  for (const events of pages)
    yield events.map((event) => `${JSON.stringify({ ...event, meta: JSON.parse(event.meta) })}\n`).join('')
}
