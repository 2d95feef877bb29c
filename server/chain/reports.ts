/*
 * Collects what the server's tables hold about one team into a single answer, and notes in the
 * audit log that a report was exported. The queries are independent of each other, each limited to
 * the team's id. Their raw rows are reshaped only at the end, where numbers become booleans,
 * client strings become versions and text lengths become byte counts.
 */
import type { TeamReportData } from '#contract/api/team-chain'
import type { SignInFactor } from '#contract/api/session'
import { DAY_MS } from '#core-model/expiry'
import { audit } from '../audit.ts'
import type { ServerContext, ServerRequest } from '../handler.ts'
import { versionOf } from '../version.ts'
import { bytesOf } from './tail.ts'

const AUDIT_DAYS = 30

/** The server's data about a team, which a device compares with the signed statements. */
export function getReportData(
  { database, lastSeen, now }: ServerContext,
  { params: { id } }: ServerRequest<'teams.reportData.get'>,
): TeamReportData {
  // Has to run before the query on devices, so that the last_seen_at values read there include
  // what it writes.
  lastSeen.write()
  // A rolling window, not whole calendar days. The answer repeats its start, so that a reader
  // knows which period the counts cover.
  const auditSince = now() - AUDIT_DAYS * DAY_MS
  const members = database.all<{
    userId: string
    email: string
    name: string
    hasTotp: number
    passkeys: number
    /**
     * Comes from the newest session that has not ended, and is null for a member without one.
     */
    signInFactor: SignInFactor | null
  }>(
    `SELECT users.id AS userId, email, name, totp_secret IS NOT NULL AS hasTotp,
       (SELECT count(*) FROM passkeys WHERE passkeys.user_id = users.id) AS passkeys,
       (SELECT factor FROM sessions WHERE sessions.user_id = users.id AND ended IS NULL
        ORDER BY created_at DESC LIMIT 1) AS signInFactor
     FROM members JOIN users ON users.id = members.user_id WHERE team_id = ? ORDER BY users.id`,
    id,
  )
  const devices = database.all<{
    userId: string
    deviceId: string
    name: string
    platform: string
    client: string | null
    lastSeenAt: number
  }>(
    `SELECT user_id AS userId, id AS deviceId, name, platform, app_version AS client, last_seen_at AS lastSeenAt
     FROM devices JOIN members USING (user_id) WHERE team_id = ? AND revoked_at IS NULL ORDER BY user_id, id`,
    id,
  )
  // Expiry is not checked here: access that has run out is still listed, with its expiresAt.
  const access = database.all<TeamReportData['access'][number]>(
    `SELECT vault_id AS vaultId, access.user_id AS userId, permission, expires_at AS expiresAt
     FROM access JOIN vaults ON vaults.id = vault_id WHERE team_id = ? AND deleted_at IS NULL`,
    id,
  )
  // Reads the length of the stored text instead of the text. A body of 1,000 Base64url characters
  // is reported as 750 bytes.
  const statements = database.all<{ epoch: number; signerId: string; receivedAt: number; length: number }>(
    `SELECT epoch, signer_id AS signerId, received_at AS receivedAt, octet_length(body) AS length
     FROM statements WHERE team_id = ? ORDER BY epoch`,
    id,
  )
  // A type without events in the window has no row at all, rather than a count of 0.
  const events = database.all<TeamReportData['audit'][number]>(
    `SELECT type, count(*) AS count, max(at) AS lastAt FROM audit WHERE team_id = ? AND at >= ? GROUP BY type`,
    id,
    auditSince,
  )
  const team = database.get<{ prunedBefore: number | null }>(
    'SELECT pruned_before AS prunedBefore FROM teams WHERE id = ?',
    id,
  )
  // Taking hasTotp, client and length out before spreading the rest keeps the raw columns out of
  // the answer.
  return {
    generatedAt: now(),
    members: members.map(({ hasTotp, ...member }) => ({ ...member, totpEnabled: hasTotp === 1 })),
    devices: devices.map(({ client, ...device }) => ({ ...device, appVersion: versionOf(client) })),
    access,
    statements: statements.map(({ length, ...statement }) => ({ ...statement, bytes: bytesOf(length) })),
    audit: events,
    auditSince,
    historyPrunedBefore: team?.prunedBefore ?? null,
  }
}

export function noteReportExport(
  context: ServerContext,
  { params, body, session }: ServerRequest<'teams.reports.exported'>,
): {} {
  audit(context, params.id, { type: 'report.exported', actorId: session.userId, meta: body })
  return {}
}
