/*
 * Keeps signed requests by members for a change to their team until somebody resolves them or they
 * expire. The three handlers share the proposals table and one definition of an open row: no
 * outcome yet, and an expiry in the future. Posting checks the signature before anything is read
 * or written, then clears the way for the new row by deleting what it replaces. An expired row
 * therefore disappears from lists and limits without any update.
 */
import { isDeepStrictEqual } from 'node:util'
import { fromB64U, fromUtf8 } from '#core-model/bytes'
import type { TeamProposalWire } from '#contract/api/team-chain'
import { decodeProposal, openTeamProposal, PROPOSAL_MAX_AGE_MS, type TeamProposal } from '#crypto/statements/proposal'
import { audit } from '../audit.ts'
import type { ServerContext, ServerRequest } from '../handler.ts'
import { notifyTeam, notifyVaults } from '../live/notify.ts'
import { refuseClient, refuseWithText } from '../refusal.ts'
import { ownerOf } from '../teams/membership.ts'
import { openSigned } from './signed-documents.ts'

/** The number of open proposals per member. */
const MAX_OPEN = 20

export function postProposal(
  context: ServerContext,
  { params: { id }, body, session }: ServerRequest<'teams.proposals.post'>,
): { proposalId: string } {
  const { database, now } = context
  const { userId } = session
  const proposal = openSigned(context, userId, (crypto, signPk) => openTeamProposal(crypto, body, signPk))
  const { proposalId, teamId, proposer, expiresAt } = proposal
  // The signature proves only who signed. The comparison with the route and the session keeps a
  // proposal signed for one team from being posted to another. An expiry equal to the current time
  // counts as past, as in the queries.
  if (teamId !== id || proposer !== userId || expiresAt <= now())
    refuseClient('VALIDATION', 'This proposal is not for this team, not from this account, or has expired')
  const open = database.all<{ id: string; body: string }>(
    'SELECT id, body FROM proposals WHERE team_id = ? AND proposer_id = ? AND outcome IS NULL AND expires_at > ?',
    id,
    userId,
    now(),
  )
  // Whoever asks again for the same wants one answer, to what they asked last.
  const subject = subjectOf(proposal)
  // Replaced ones do not count towards the limit: with 20 open, a repeat of one of them leaves 19
  // and passes, while a new subject is refused.
  const replaced = open.filter((earlier) => isDeepStrictEqual(subjectOf(stored(earlier.body)), subject))
  if (open.length - replaced.length >= MAX_OPEN) refuseWithText('RATE_LIMITED_proposals')
  for (const earlier of replaced) database.run('DELETE FROM proposals WHERE team_id = ? AND id = ?', id, earlier.id)
  const isNew = database.run(
    `INSERT INTO proposals (team_id, id, proposer_id, body, signature, received_at, expires_at)
     VALUES (?, ?, ?, ?, ?, ?, ?) ON CONFLICT DO NOTHING`,
    // Limited, because a date far in the future would keep the proposal forever.
    id,
    proposalId,
    userId,
    body.body,
    body.signature,
    now(),
    Math.min(expiresAt, now() + PROPOSAL_MAX_AGE_MS),
  )
  // An id that is still taken, for example by a resolved proposal, inserts no row and leaves the
  // existing one as it was.
  if (!isNew) refuseClient('CONFLICT', 'There is such a proposal already')
  audit(context, id, { type: 'team.proposal.created', actorId: userId })
  notifyVaults(context, [ownerOf(context, id) ?? ''], session)
  return { proposalId }
}

export function listProposals(
  { database, now }: ServerContext,
  { params }: ServerRequest<'teams.proposals.list'>,
): { proposals: TeamProposalWire[] } {
  const proposals = database.all<TeamProposalWire & Record<string, string | number>>(
    `SELECT id AS proposalId, proposer_id AS proposer, body, signature, received_at AS receivedAt
     FROM proposals WHERE team_id = ? AND outcome IS NULL AND expires_at > ? ORDER BY received_at`,
    params.id,
    now(),
  )
  return { proposals }
}

export function resolveProposal(
  context: ServerContext,
  { params: { id, proposalId }, body: { outcome }, session }: ServerRequest<'teams.proposals.resolve'>,
): {} {
  // Checking and writing in one UPDATE lets only the first answer count. A second one, like one
  // for an expired or unknown proposal, changes no row and is refused.
  const isResolved = context.database.run(
    'UPDATE proposals SET outcome = ? WHERE team_id = ? AND id = ? AND outcome IS NULL AND expires_at > ?',
    outcome,
    id,
    proposalId,
    context.now(),
  )
  if (!isResolved) refuseWithText('CONFLICT_proposal')
  audit(context, id, { type: 'team.proposal.resolved', actorId: session.userId, meta: { outcome } })
  notifyTeam(context, id, session)
  return {}
}

/**
 * Needs no signature check, because postProposal verified the text before storing it.
 */
const stored = (body: string): TeamProposal => decodeProposal(JSON.parse(fromUtf8(fromB64U(body))))

/** What would change, but not how. */
function subjectOf({ kind, op }: TeamProposal) {
  // The wider type allows reading fields that some kinds lack. They become undefined on both sides
  // and so compare as equal.
  const { userId, fp, vaultId, key }: { userId?: string; fp?: string; vaultId?: string; key?: string } = op
  return { kind, userId, fp, vaultId, key }
}
