/*
 * Stores the latest signed policy attestation of each member's device, and lists a team's
 * attestations. A post is opened with the signer's key, matched against the session, compared with
 * the stored one for the audit log, and then replaces it; body and signature are kept as they were
 * sent.
 */
import type { TeamAttestationWire } from '#contract/api/team-chain'
import { fromB64U, fromUtf8 } from '#core-model/bytes'
import { eq } from '#crypto/checker/compare'
import { decodeAttestation, openPolicyAttestation, type PolicyAttestation } from '#crypto/statements/attestation'
import { audit } from '../audit.ts'
import type { ServerContext, ServerRequest } from '../handler.ts'
import { refuseClient } from '../refusal.ts'
import { openSigned } from './signed-documents.ts'

/** Only the newest attestation of each device is kept. */
export function postAttestation(
  context: ServerContext,
  { params: { id }, body, session: { userId, deviceId } }: ServerRequest<'teams.attestations.post'>,
): {} {
  const { database, now } = context
  const attestation = openSigned(context, userId, (crypto, signPk) => openPolicyAttestation(crypto, body, signPk))
  // The signature does not show where the document was sent, so its team, user and device must
  // match the route and the session.
  if (attestation.teamId !== id || attestation.userId !== userId || attestation.deviceId !== deviceId)
    refuseClient('VALIDATION', 'This attestation is not for this team, or not from this device')
  const { overruled } = attestation
  // Reads the earlier row before the insert below replaces it. Repeating the same overruled value
  // adds no second audit entry.
  if (overruled && !eq(overruled, readLast(context, id, userId, deviceId)?.overruled))
    audit(context, id, { type: 'team.attestation.overruled', actorId: userId, userId })
  database.run(
    `INSERT OR REPLACE INTO attestations (team_id, user_id, device_id, body, signature, received_at)
     VALUES (?, ?, ?, ?, ?, ?)`,
    id,
    userId,
    deviceId,
    body.body,
    body.signature,
    now(),
  )
  return {}
}

function readLast(
  { database }: ServerContext,
  teamId: string,
  userId: string,
  deviceId: string,
): PolicyAttestation | undefined {
  const last = database.get<{ body: string }>(
    'SELECT body FROM attestations WHERE team_id = ? AND user_id = ? AND device_id = ?',
    teamId,
    userId,
    deviceId,
  )
  // Decodes without checking the signature again, because postAttestation opened this body before
  // storing it.
  return last && decodeAttestation(JSON.parse(fromUtf8(fromB64U(last.body))))
}

export function listAttestations(
  { database }: ServerContext,
  { params }: ServerRequest<'teams.attestations.list'>,
): { attestations: TeamAttestationWire[] } {
  // The join leaves out attestations of users who are no longer members.
  const attestations = database.all<TeamAttestationWire & Record<string, string | number>>(
    `SELECT user_id AS userId, device_id AS deviceId, body, signature, received_at AS receivedAt
     FROM attestations JOIN members USING (team_id, user_id) WHERE team_id = ? ORDER BY user_id, device_id`,
    params.id,
  )
  return { attestations }
}
