import type { TeamStatementWire } from '#contract/api/team-chain'
import { DisplayName } from '#contract/api/values'
import { fromB64U, toB64U } from '#core-model/bytes'
import { isVelmarchError } from '#core-model/errors'
import { compareSemver } from '#core-model/semver'
import { checkStatement, type TrustedStatement } from '#crypto/checker/accept'
import { keyOf } from '#crypto/checker/compare'
import { decodePublicKeys } from '#crypto/member-keys'
import { decodeAnyTeamStatement, type TeamStatement, teamStatementHash } from '#crypto/statements/codec'
import type { ServerContext, ServerRequest, Session } from '../handler.ts'
import { notifyTeam, notifyVaults } from '../live/notify.ts'
import { refuseClient, refuseWithText } from '../refusal.ts'
import { isMember } from '../teams/membership.ts'
import { removeFromTeam } from '../teams/removal.ts'
import { versionOf } from '../version.ts'
import { applyStatement } from './apply.ts'
import { assertRoom } from './caps.ts'
import { makeTeamPatch } from './make-patch.ts'
import { assertPace, assertConfirmed } from './pace.ts'
import { bytesOf } from './tail.ts'

/** After a conflict the owner's device signs again at once; until then other signers have to wait. */
const OWNER_PRIORITY_MS = 60_000

/** Stores a team's next statement, if every device of the team will accept it. */
export async function postStatement(
  context: ServerContext,
  { params: { id: teamId }, body: wire, session }: ServerRequest<'teams.statements.post'>,
): Promise<{}> {
  const { database } = context
  const prev = database.transaction(() => {
    assertNext(context, teamId, wire, session)
    return readHead(context, teamId)
  })
  const next = await checkNext(context, teamId, prev, wire)
  database.transaction(() => {
    // Another statement may have been stored in the meantime.
    assertNext(context, teamId, wire, session)
    if (!isStillHead(context, teamId, prev)) refuseClient('TEAM_STATEMENT_EPOCH', 'The team has changed meanwhile')
    storeNext(context, prev, next, session, skips(prev, wire))
    notifyTeam(context, teamId, session)
  })
  return {}
}

export function readHead({ database, heads }: ServerContext, teamId: string): TrustedStatement | null {
  const statement = heads.of(teamId)
  if (!statement) return null
  const signed = database.get<TeamStatementWire & Record<string, string | number>>(
    'SELECT epoch, signer_id AS signerId, body, signature FROM statements WHERE team_id = ? AND epoch = ?',
    teamId,
    statement.epoch,
  )!
  const bytes = fromB64U(signed.body)
  return { signed, statement, bytes, hash: teamStatementHash(bytes) }
}

export const isStillHead = ({ heads }: ServerContext, teamId: string, head: TrustedStatement | null): boolean =>
  heads.of(teamId)?.epoch === head?.statement.epoch

/** Whether there were statements in between, which the server has lost because it was restored from a backup. */
const skips = (prev: TrustedStatement | null, { epoch }: TeamStatementWire): boolean =>
  epoch > (prev?.statement.epoch ?? 0) + 1

function assertNext(
  { database, heads, now }: ServerContext,
  teamId: string,
  { epoch, signerId, body }: TeamStatementWire,
  { userId }: Session,
): void {
  if (signerId !== userId) refuseClient('FORBIDDEN', 'Only their own account signs for a member')
  const team = database.get<{ ownerId: string; priorityUntil: number | null }>(
    'SELECT owner_id AS ownerId, owner_priority_until AS priorityUntil FROM teams WHERE id = ?',
    teamId,
  )
  if (!team) refuseWithText('FORBIDDEN_rights')
  const isOwner = team.ownerId === userId
  const latest = heads.of(teamId)?.epoch ?? 0
  if (isOwner ? epoch <= latest : epoch !== latest + 1) {
    if (isOwner && !isCheckpoint(body))
      database.afterEnd(() =>
        database.run('UPDATE teams SET owner_priority_until = ? WHERE id = ?', now() + OWNER_PRIORITY_MS, teamId),
      )
    refuseClient('TEAM_STATEMENT_EPOCH', 'The team has changed meanwhile')
  }
  if (!isOwner && (team.priorityUntil ?? 0) > now())
    refuseClient('TEAM_OWNER_PRIORITY', 'The owner is changing the team right now')
}

/** The owner's devices sign checkpoints automatically and do not retry, so no priority is reserved for them. */
function isCheckpoint(body: string): boolean {
  try {
    const statement = decodeAnyTeamStatement(fromB64U(body))
    return statement.v === 3 && statement.checkpoint === true
  } catch {
    return false
  }
}

/** Applies the same rules as every device. */
export async function checkNext(
  context: ServerContext,
  teamId: string,
  prev: TrustedStatement | null,
  wire: TeamStatementWire,
): Promise<TrustedStatement> {
  const { database, crypto, now } = context
  const { signerId } = wire
  const stored = database.get<{ boxPk: string; signPk: string }>(
    'SELECT box_pk AS boxPk, sign_pk AS signPk FROM users WHERE id = ?',
    signerId,
  )
  if (!stored) refuseClient('TEAM_CHANGE_NOT_ALLOWED', 'The signer has no account here')
  const keys = decodePublicKeys(stored)
  // The revision never decreases, so the newest is the highest.
  const anchor = database.get<{ revision: number }>(
    `SELECT owner_revision AS revision FROM statements
     WHERE team_id = ? AND owner_revision IS NOT NULL ORDER BY epoch DESC LIMIT 1`,
    teamId,
  )
  const maxReportedVersion = highestVersion(context, teamId, signerId)
  let next: TrustedStatement
  try {
    next = await checkStatement(
      crypto,
      teamId,
      prev,
      wire,
      async () => keys,
      { userId: signerId, keys },
      {
        side: 'server',
        now: now(),
        ownerSignerRev: anchor?.revision ?? 0,
        ...(maxReportedVersion !== undefined && { maxReportedVersion }),
      },
    )
  } catch (error) {
    if (!isVelmarchError(error)) throw error
    if (error.code === 'CLOCK_AHEAD') refuseClient(error.code, error.message)
    if (skips(prev, wire)) refuseClient('TEAM_STATEMENT_EPOCH', 'The server lacks the statements before it')
    const { rule = 'shape', path = 'body' }: { rule?: unknown; path?: unknown } = Object(error.details)
    refuseClient('TEAM_CHANGE_NOT_ALLOWED', error.message, { rule, path })
  }
  // Every member's device shows the name in the list of teams.
  if (!DisplayName.safeParse(next.statement.name).success)
    refuseClient('TEAM_CHANGE_NOT_ALLOWED', 'A team name has 1 to 256 characters', { rule: 'shape', path: 'name' })
  return next
}

/** The newest version among the other devices: a signer may not require one that nobody has. */
function highestVersion({ database }: ServerContext, teamId: string, signerId: string): string | undefined {
  const devices = database.all<{ client: string }>(
    `SELECT DISTINCT app_version AS client FROM devices JOIN members ON members.user_id = devices.user_id
     WHERE team_id = ? AND devices.user_id <> ? AND revoked_at IS NULL AND app_version IS NOT NULL`,
    teamId,
    signerId,
  )
  const versions = devices.map(({ client }) => versionOf(client)).filter((version) => version !== null)
  return versions.toSorted(compareSemver).at(-1)
}

/** Stores a checked statement, and makes it take effect. With `isLost`, it contains changes that the server once had. */
export function storeNext(
  context: ServerContext,
  prev: TrustedStatement | null,
  { signed, statement, bytes }: TrustedStatement,
  session: Session,
  isLost: boolean,
): void {
  const { database, now } = context
  const { epoch, signerId, body, signature } = signed
  const { teamId, ownerId } = statement
  const isOwner = ownerId === signerId
  // Who signed a change has confirmed it then, and was within the limits. But only the owner's word is enough for that.
  const isConfirmed = isLost && (isOwner || ownerId === session.userId)
  if (isOwner && !database.get('SELECT 1 FROM teams WHERE id = ? AND owner_id = ?', teamId, signerId))
    refuseClient('FORBIDDEN', 'The team has another owner')

  const made = prev && makeTeamPatch(prev.bytes, bytes)
  const patch = made && made.length < bytes.length ? toB64U(made) : null
  let isInBand = false
  if (!isConfirmed && !isOwner && prev?.statement.v === 3 && statement.v === 3) {
    const length = bytesOf((patch ?? body).length)
    isInBand = assertRoom(context, teamId, prev.statement, statement, { body: bytes.length, patch: length })
    assertPace(context, teamId, prev.statement, statement)
  }
  if (!isConfirmed && prev) assertConfirmed(context, teamId, prev.statement, statement, session)
  const ownerRevision = statement.v === 3 ? statement.signerRev : 0
  database.run(
    `INSERT INTO statements (team_id, epoch, signer_id, signature, received_at, owner_revision, in_band, patch, body)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)`,
    teamId,
    epoch,
    signerId,
    signature,
    now(),
    isOwner ? ownerRevision : null,
    Number(isInBand),
    patch,
    body,
  )
  if (skips(prev, signed)) database.run('UPDATE teams SET pruned_before = ? WHERE id = ?', now(), teamId)
  applyStatement(context, teamId, prev?.statement, statement, signerId)
  if (!isLost) return
  if (prev) removeAgain(context, prev.statement, statement)
  // Whoever has joined since the backup is no member yet, and asks again.
  notifyVaults(
    context,
    statement.members.map(({ userId }) => userId),
  )
}

/** Removes everybody whom the team has removed since. Who has only joined is in neither statement. */
function removeAgain(context: ServerContext, prev: TeamStatement, next: TeamStatement): void {
  const before = new Set(removedFrom(prev))
  const gone = [...prev.members.map(({ userId }) => userId), ...removedFrom(next).filter((id) => !before.has(id))]
  for (const userId of new Set(gone))
    if (keyOf(next, userId) === undefined && isMember(context, next.teamId, userId))
      removeFromTeam(context, next.teamId, userId, next.ownerId)
}

const removedFrom = (statement: TeamStatement): string[] =>
  statement.v === 3 ? statement.removed.map(({ userId }) => userId) : []
