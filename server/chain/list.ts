import { type ListTeamStatementsResponse, TEAM_KEYS_PAGE, type TeamStatementWire } from '#contract/api/team-chain'
import type { Database } from '../database.ts'
import type { ServerContext, ServerRequest } from '../handler.ts'
import { refuseClient } from '../refusal.ts'

const PAGE_STATEMENTS = 200
const PAGE_LENGTH = 1_048_576

type Row = { epoch: number; signerId: string; signature: string; body: string | null; patch: string | null }

/**
 * The statements that follow the caller's latest. A device that is far behind starts from the owner's newest statement,
 * and need not verify the ones before it.
 */
export function listStatements(
  { database }: ServerContext,
  { params: { id }, query }: ServerRequest<'teams.statements.list'>,
): ListTeamStatementsResponse {
  const { after = 0, pageBytes = PAGE_LENGTH, patches = false, full = false } = query
  if (full) assertKept(database, id, after)
  const anchor = full ? undefined : readAnchor(database, id, after)

  const statements: ListTeamStatementsResponse['statements'] = []
  let room = pageBytes
  let more = false
  const rows = database.iterate<Row>(
    `SELECT epoch, signer_id AS signerId, signature, CASE WHEN ?3 THEN patch END AS patch,
       CASE WHEN ?3 AND patch IS NOT NULL THEN NULL ELSE body END AS body
     FROM statements WHERE team_id = ?1 AND epoch > ?2 ORDER BY epoch`,
    id,
    anchor?.epoch ?? after,
    Number(patches && !full),
  )
  for (const { body, patch, ...statement } of rows) {
    room -= (patch ?? body ?? '').length
    more = statements.length === PAGE_STATEMENTS || (room < 0 && statements.length > 0)
    if (more) break
    statements.push(patch === null ? { ...statement, body: body ?? '' } : { ...statement, patch })
  }
  return { statements, ...(anchor && { anchor }), more }
}

/** Refuses if the requested statements were deleted because the chain was too long. */
function assertKept(database: Database, teamId: string, after: number): void {
  const { oldest } = database.get<{ oldest: number | null }>(
    'SELECT min(epoch) AS oldest FROM statements WHERE team_id = ?',
    teamId,
  )!
  if (oldest !== null && oldest > after + 1)
    refuseClient('TEAM_HISTORY_PRUNED', 'The server no longer has these statements', { oldest })
}

/** A device that already knows the team can only skip to a statement of version 3 or later. */
function readAnchor(database: Database, teamId: string, after: number): TeamStatementWire | undefined {
  return database.get<{ epoch: number; signerId: string; signature: string; body: string }>(
    `SELECT epoch, signer_id AS signerId, signature, body FROM statements
     WHERE team_id = ?1 AND owner_revision >= ?3 AND epoch > ?2 ORDER BY epoch DESC LIMIT 1`,
    teamId,
    after,
    Number(after > 0),
  )
}

/** The members' public keys, ordered by account id. */
export function listKeys({ database }: ServerContext, { params, query }: ServerRequest<'teams.keys.list'>) {
  const keys = database.all<{ userId: string; boxPk: string; signPk: string }>(
    `SELECT user_id AS userId, box_pk AS boxPk, sign_pk AS signPk FROM members JOIN users ON users.id = user_id
     WHERE team_id = ? AND user_id > ? ORDER BY user_id LIMIT ?`,
    params.id,
    query.after ?? '',
    TEAM_KEYS_PAGE + 1,
  )
  return { keys: keys.slice(0, TEAM_KEYS_PAGE), more: keys.length > TEAM_KEYS_PAGE }
}
