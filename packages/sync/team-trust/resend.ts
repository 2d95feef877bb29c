import { toB64U } from '#core-model/bytes'
import { createLogger } from '#core-model/logger'
import type { NewestStatement, TeamStatementWire } from '#contract/api/team-chain'
import type { TeamView } from '#contract/api/teams'
import type { TrustedStatement } from '#crypto/checker/accept'
import { keyOf } from '#crypto/checker/compare'
import { nextDraft } from '#crypto/checker/drafts'
import { signMembership } from '#crypto/member-keys'
import { concernsAccount, toVelmarchError } from '../client/errors.ts'
import { withheld } from './chain.ts'
import { isOwnerUpToDate, post, signerOf } from './posting.ts'
import type { TrustState } from './state.ts'

const logger = createLogger('core-sync')

export const lostNewest = () => withheld("The server has lost the team's newest signed member list")

/**
 * Sends what teams have signed to a server that was restored from a backup: until it has the newest statement, it serves
 * people whom the team has removed, and nobody who has joined. Also notes which teams are gone.
 */
export async function resendLost(state: TrustState, teams: readonly TeamView[]): Promise<void> {
  for (const { teamId } of state.records) {
    const team = teams.find(({ id }) => id === teamId)
    const isMissing = lacksHead(state, teamId, team)
    // It was asked before, and nothing has changed since.
    const wasRefused = state.status(teamId).isLost
    const send = () => sendHead(state, teamId, team?.newestStatement)
    const isLost = isMissing && (wasRefused || !(await state.exclusive(teamId, send)))
    state.setStatus(teamId, { isLost })
    // Once removed, always removed, until a server lists the team again: an empty one knows nothing of it.
    await state.update(teamId, ({ isGone }) => ({ isGone: !team && (isGone || !isMissing) }))
    await forgetUnverified(state, teamId)
  }
}

/**
 * Whoever is invited to a team again accepts it anew if this device could not verify its list. As long as there are vaults
 * of the team, the person decides when to forget it.
 */
async function forgetUnverified(state: TrustState, teamId: string): Promise<void> {
  const { isGone, problem } = state.record(teamId)
  if (!isGone || !problem) return
  const vaults = await state.ports.store.listVaults()
  if (!vaults.some((vault) => vault.teamId === teamId)) await state.drop(teamId)
}

function lacksHead(state: TrustState, teamId: string, team: TeamView | undefined): boolean {
  const head = state.heads.get(teamId)
  if (!head) return false
  if (team) return team.newestStatement !== undefined && !isCovered(head, team.newestStatement)
  const { accepted, leaving } = state.record(teamId)
  return accepted && !leaving && keyOf(head.statement, state.userId) !== undefined
}

/** Whether the server has this statement, or a newer one, which the next reading will check. */
const isCovered = ({ signed }: TrustedStatement, newest: NewestStatement | null): boolean =>
  newest !== null && (newest.epoch > signed.epoch || newest.signature === signed.signature)

/**
 * Sends this device's head, and what the server needs to check it. Returns whether the server has it now. `newest` is the
 * server's newest statement, if that is known. To be called within `exclusive`.
 */
export async function sendHead(state: TrustState, teamId: string, newest: NewestStatement | null = null) {
  const head = state.heads.get(teamId)
  if (!head) return false
  const { crypto } = state.ports
  const { userId, keys } = await signerOf(state)
  const membership = toB64U(signMembership(crypto, teamId, userId, keys.signSk))
  let known = newest
  const kept = [...state.record(teamId).earlier, { ...head.signed, ownerId: head.statement.ownerId }]
  // A server that has lost the whole team starts with any statement of an owner. It may not know earlier ones.
  const first = state.teams.find(teamId) ? 0 : kept.findLastIndex(({ signerId, ownerId }) => signerId === ownerId)
  await unlessRefused(teamId, async () => {
    for (const { ownerId: _, ...statement } of kept.slice(Math.max(first, 0)))
      if (statement.epoch > (known?.epoch ?? 0)) known = await resend(state, teamId, { statement, membership })
  })
  if (isCovered(head, known)) return true
  return (await unlessRefused(teamId, () => signOver(state, teamId, known?.epoch ?? 0))) ?? false
}

async function resend(
  state: TrustState,
  teamId: string,
  body: { statement: TeamStatementWire; membership: string },
): Promise<NewestStatement> {
  try {
    return await state.ports.api['teams.statements.resend']({ params: { id: teamId }, body })
  } catch (error) {
    // Any other refusal says nothing about this account: the server may not know the signer, or lack a statement.
    if (toVelmarchError(error).code === 'FORBIDDEN') state.note(teamId, () => ({ isGone: true }))
    throw error
  }
}

async function unlessRefused<Result>(teamId: string, task: () => Promise<Result>): Promise<Result | undefined> {
  try {
    return await task()
  } catch (error) {
    const failure = toVelmarchError(error)
    if (concernsAccount(failure)) throw failure
    logger.warn('the server did not take what a team has signed', { teamId, code: failure.code })
    return undefined
  }
}

/**
 * The owner signs the team's state again if the server cannot get there from what it has: this device lacks statements
 * in between, or the server has gone on from the backup with another one. The gap before the new statement makes every
 * device compare it with what that device has verified.
 */
export async function signOver(state: TrustState, teamId: string, latestEpoch: number): Promise<boolean> {
  const head = state.heads.get(teamId)
  if (head?.statement.ownerId !== state.userId || !(await isOwnerUpToDate(state, teamId))) return false
  const draft = nextDraft(head.statement, head.hash, Math.max(state.now, head.statement.issuedAt), state.userId)
  const epoch = Math.max(draft.epoch, latestEpoch + 1) + 1
  return post(state, draft.v === 3 ? { ...draft, epoch, checkpoint: true } : { ...draft, epoch })
}
