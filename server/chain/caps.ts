import { isSafetyOnly } from '#crypto/checker/safety-only'
import { signersOf } from '#crypto/checker/permissions'
import type { TeamStatementV3 } from '#crypto/statements/statement-v3'
import { audit } from '../audit.ts'
import type { ServerContext } from '../handler.ts'
import { refuseClient } from '../refusal.ts'
import { fits, readTail, sum, costOf } from './tail.ts'

/** If there are several signers besides the owner, none of them may use up the whole limit. */
export const sharesTail = (head: TeamStatementV3): boolean =>
  signersOf(head).difference(new Set([head.ownerId])).size > 1

/**
 * Refuses a statement that would make the chain too long before the owner signs again. Changes that only make the team
 * safer may use the same limit a second time; returns true if this one does.
 */
export function assertRoom(
  context: ServerContext,
  teamId: string,
  prev: TeamStatementV3,
  next: TeamStatementV3,
  bytes: { body: number; patch: number },
): boolean {
  const more = costOf(bytes.body, bytes.patch)
  const entries = readTail(context.database, teamId)
  const tail = entries.filter(({ isInBand }) => !isInBand)
  const own = tail.filter(({ signerId }) => signerId === next.signedBy)
  const isFull = !fits(sum(tail), more)
  if (!isFull && (!sharesTail(prev) || fits(sum(own), more, 1 / 2))) return false

  const band = entries.filter(({ isInBand }) => isInBand)
  if (isSafetyOnly(prev, next) && fits(sum(band), more)) return true
  const note = (type: string) =>
    context.database.afterEnd(() => audit(context, teamId, { type, actorId: next.signedBy }))
  if (isFull) {
    note('team.checkpoint_needed')
    refuseClient('TEAM_CHECKPOINT_NEEDED', "The owner's device has to check the team's changes first")
  }
  note('team.signer.tail_share')
  refuseClient('TEAM_SIGNER_TAIL_SHARE', "You made half of the changes that wait for the owner's device")
}
