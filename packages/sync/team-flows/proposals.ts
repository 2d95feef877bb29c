import { setImmediate as nextTurn } from 'node:timers/promises'
import type { ProposalOpInput, TeamProposalView } from '#core-model/account/team-views'
import { toB64U } from '#core-model/bytes'
import { errorWithText } from '#core-model/error-text'
import { internalError, isVelmarchError } from '#core-model/errors'
import { MINUTE_MS } from '#core-model/expiry'
import type { TeamProposalWire } from '#contract/api/team-chain'
import {
  decodeProposal,
  openTeamProposal,
  PROPOSAL_MAX_AGE_MS,
  signTeamProposal,
  type TeamProposal,
} from '#crypto/statements/proposal'
import { safetyNumber } from '#crypto/statements/safety-number'
import type { TeamStatementV3 } from '#crypto/statements/statement-v3'
import { noteResolvedProposal, readNotes } from '../team-trust/account-heads.ts'
import { checkKeys } from '../team-trust/checked-keys.ts'
import { currentStatement } from '../team-trust/signing.ts'
import type { TrustState } from '../team-trust/state.ts'
import { changeLines, isRelaxation, previewProposal, problemOf } from './proposal-preview.ts'

/** How far the proposer's clock may be ahead of this device's. */
const CLOCK_TOLERANCE_MS = 5 * MINUTE_MS

export interface OpenProposal {
  proposal: TeamProposal
  view: TeamProposalView
}

/** Asks the owner for a change that this account may not sign itself. */
export async function proposeChange(
  state: TrustState,
  teamId: string,
  change: ProposalOpInput,
): Promise<{ proposalId: string }> {
  const { me, now, ports } = state
  if (!me) throw errorWithText('LOCKED_account')
  const { epoch: baseEpoch } = await headOf(state, teamId)
  const proposal = decodeProposal({
    v: 1,
    proposalId: toB64U(ports.crypto.randomBytes(16)),
    teamId,
    proposer: me.userId,
    baseEpoch,
    createdAt: now,
    expiresAt: now + PROPOSAL_MAX_AGE_MS,
    ...change,
  })
  const body = signTeamProposal(ports.crypto, proposal, me.keys.signSk)
  return ports.api['teams.proposals.post']({ params: { id: teamId }, body })
}

/** The proposals that wait for the owner, each with the changes that it would make to the current team. */
export async function openProposals(state: TrustState, teamId: string): Promise<OpenProposal[]> {
  const head = await headOf(state, teamId)
  if (head.ownerId !== state.userId) throw errorWithText('FORBIDDEN_teamOwner')
  // Proposers may have new keys since they were last read.
  state.keys.refresh()
  const open: OpenProposal[] = []
  for (const proposal of await signedProposals(state, head)) {
    // Each proposal is applied to a copy of the whole statement.
    await nextTurn()
    const { now } = state
    const next = previewProposal(head, proposal, now)
    const { v: _, teamId: __, proposalId, proposer, baseEpoch, createdAt, expiresAt, ...change } = proposal
    const view = {
      proposalId,
      teamId,
      proposer,
      kind: change.kind,
      change,
      safetyNumber: change.kind === 'members.invite' ? safetyNumber(change.op.fp) : undefined,
      baseEpoch,
      createdAt,
      expiresAt,
      relaxation: isRelaxation(head, proposal, now),
      changes: next ? changeLines(head, next) : [],
      problem: problemOf(head, proposal, now, next),
    }
    open.push({ proposal, view })
  }
  return open
}

/** Finds the teams with proposals for this account's person, so that they can be notified. */
export async function noteProposals(state: TrustState): Promise<void> {
  if (!state.me) return
  for (const { id } of state.teams.list) {
    const head = state.headV3(id)?.statement
    const hasProposals = head?.ownerId === state.userId && (await signedProposals(state, head)).length > 0
    state.setStatus(id, { hasProposals })
  }
}

/** The proposals that are neither closed nor expired. Ignores those with an invalid signature. */
async function signedProposals(state: TrustState, head: TeamStatementV3): Promise<TeamProposal[]> {
  const { resolved } = await readNotes(state)
  const { proposals } = await state.ports.api['teams.proposals.list']({ params: { id: head.teamId } })
  const signed = await Promise.all(proposals.map((listed) => verify(state, head, listed)))
  return signed
    .filter((proposal) => proposal !== undefined)
    .filter((proposal) => !Object.hasOwn(resolved, proposal.proposalId) && isOpen(proposal, head, state.now))
}

/** Closes a proposal, so that none of the owner's devices offers it again. */
export async function closeProposal(
  state: TrustState,
  { teamId, proposalId, createdAt }: TeamProposal,
  outcome: 'accepted' | 'declined',
): Promise<void> {
  const epoch = (await currentStatement(state, teamId))?.epoch
  const body = { outcome, ...(outcome === 'accepted' && epoch !== undefined && { epoch }) }
  try {
    await state.ports.api['teams.proposals.resolve']({ params: { id: teamId, proposalId }, body })
  } catch (error) {
    // Another device closed it first, or it has expired.
    if (!isVelmarchError(error, 'CONFLICT')) throw error
  }
  await noteResolvedProposal(state, proposalId, createdAt)
}

async function headOf(state: TrustState, teamId: string): Promise<TeamStatementV3> {
  const head = await currentStatement(state, teamId)
  if (head?.v !== 3) throw internalError('VALIDATION', "The team's signed member list is not version 3")
  return head
}

async function verify(
  state: TrustState,
  head: TeamStatementV3,
  { proposalId, proposer, ...signed }: TeamProposalWire,
): Promise<TeamProposal | undefined> {
  try {
    const { keys } = await checkKeys(state, head, proposer, await state.keys.of(proposer))
    const proposal = openTeamProposal(state.ports.crypto, signed, keys.signPk)
    if (proposal.proposalId !== proposalId || proposal.proposer !== proposer || proposal.teamId !== head.teamId)
      return undefined
    const first = state.proposals.get(proposalId) ?? signed.body
    state.proposals.set(proposalId, first)
    return signed.body === first ? proposal : undefined
  } catch {
    // The server can list anything, but the owner is only asked about what a member has signed.
    return undefined
  }
}

function isOpen({ createdAt, expiresAt, baseEpoch }: TeamProposal, { epoch }: TeamStatementV3, now: number): boolean {
  return createdAt <= now + CLOCK_TOLERANCE_MS && baseEpoch <= epoch && now < expiresAt
}
