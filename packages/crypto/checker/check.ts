import type { TeamStatement } from '../statements/codec.ts'
import type { TeamStatementV3 } from '../statements/statement-v3.ts'
import { describeChange, type Change, type CheckContext } from './change.ts'
import { catalogue } from './classify.ts'
import { eq } from './compare.ts'
import { checkDelegated } from './delegated.ts'
import { checkDelegatedPolicy, checkPolicy } from './policy.ts'
import { refusalOf, refuse, type Refusal } from './refusal.ts'
import { mustHaveShape } from './shape.ts'
import { checkSize } from './size.ts'
import { checkVaults } from './vaults.ts'

/** With version 1 only the owner signs; with version 2 others may too, according to their permissions. */
export const KNOWN_AUTHZ: readonly number[] = [1, 2]
export const FUTURE_MAX_MS = 24 * 60 * 60 * 1000

/**
 * Checks whether a statement may follow the previous one, on the account server and on devices alike. The caller has
 * already accepted the first one, and verified the second's signature and its link to the first. Returns the first rule
 * that is violated, in a fixed order that screens rely on.
 */
export function authorizeChange(
  prev: TeamStatementV3,
  next: TeamStatementV3,
  signerId: string,
  context: CheckContext = {},
): Refusal | null {
  return refusalOf(() => {
    mustHaveShape(next)
    const change = describeChange(prev, next, signerId, context)
    checkVersions(change)
    checkChain(change)
    checkVaults(change)
    checkPolicy(change)
    if (!change.isOwnerish) {
      if (next.authz === 1 || prev.authz === 1) refuse('authz-1', 'signedBy', 'Under authz 1 only the owner signs')
      checkDelegated(change)
      checkDelegatedPolicy(change)
    }
    checkSize(change)
  })
}

/**
 * Whether a statement is older than the one that it follows. The upgrade from version 2 may be: a clock that was ahead
 * may have dated that one, and none of its rules depends on the date.
 */
export const isDatedBefore = (next: TeamStatement, prev: TeamStatement): boolean =>
  next.issuedAt < prev.issuedAt && (next.v !== 3 || prev.v === 3)

export function ownerSigned({ signedBy, ownerId }: TeamStatementV3): boolean {
  return signedBy === ownerId
}

function checkVersions({ prev, next }: Change): void {
  const { v, authz, catalogue: number } = next
  if (!KNOWN_AUTHZ.includes(authz)) refuse('unknown-version', 'authz', `Unknown authz ${authz}`)
  if (!catalogue(number)) refuse('unknown-version', 'catalogue', `Unknown catalogue ${number}`)
  if (v !== 3) refuse('R-C3', 'v', 'The version never decreases')
  if (authz < prev.authz) refuse('R-C3', 'authz', 'authz never decreases')
  if (number < prev.catalogue) refuse('R-C3', 'catalogue', 'The catalogue never decreases')
}

function checkChain(change: Change): void {
  const { prev, next, signerId, context, isTakeOver, isOwnerish, before, signers } = change
  const { now = Infinity, signerFp, ownerSignerRev = 0 } = context
  if (next.teamId !== prev.teamId) refuse('unchanged', 'teamId', 'It is for another team')
  if (next.epoch !== prev.epoch + 1) refuse('epoch', 'epoch', 'It skips or repeats an epoch')
  if (next.signedBy !== signerId) refuse('R-C1', 'signedBy', 'signedBy is not the signer')
  if (next.issuedAt < prev.issuedAt) refuse('R-C2', 'issuedAt', 'It is dated before the statement before it')
  if (next.issuedAt > now + FUTURE_MAX_MS) refuse('R-C2', 'issuedAt', 'It is dated more than 24 h ahead')

  if (isTakeOver && signerFp !== prev.transferTo?.fp) {
    refuse('R-C1', 'signedBy', 'The take-over is signed with the key transferTo names')
  }
  if (!isOwnerish && !signers.has(signerId)) {
    refuse('R-C1', 'signedBy', 'The signer is not a signer in the statement before')
  }
  if (!isOwnerish && signerFp !== before.members.get(signerId)?.fp) {
    refuse('R-C1', 'signedBy', "The signer's key is not the one its row lists")
  }

  if (next.ownerId !== prev.ownerId) {
    if (!isTakeOver) refuse('R-C4', 'ownerId', 'ownerId changes only through the hand-over')
    if (next.transferTo) refuse('R-C4', 'transferTo', 'The take-over ends the offer')
    const fp = before.members.get(prev.ownerId)?.fp
    if (!next.formerOwners.some((former) => former.userId === prev.ownerId && former.fp === fp)) {
      refuse('R-C4', 'formerOwners', 'The old owner becomes a former owner')
    }
  }

  const highest = Math.max(ownerSignerRev, ownerSigned(prev) ? prev.signerRev : 0)
  if ((isOwnerish || ownerSigned(next)) && next.signerRev < highest) {
    refuse('R-C5', 'signerRev', 'An owner statement lowers signerRev')
  }
  if (next.checkpoint) {
    if (!isOwnerish) refuse('R-C4', 'checkpoint', 'Only the owner signs a checkpoint')
    if (next.supersedes || !eq(content(next), content(prev))) {
      refuse('checkpoint', 'checkpoint', 'A checkpoint changes nothing but the chain fields')
    }
  }
  if (next.supersedes && !isOwnerish) refuse('R-C4', 'supersedes', 'Only the owner signs supersedes')
}

/** The statement without the fields that describe its place in the chain. */
function content(statement: TeamStatementV3): object {
  const chain = { epoch: 0, prev: 0, issuedAt: 0, signedBy: 0, signerRev: 0, checkpoint: 0, supersedes: 0 }
  return { ...statement, ...chain }
}
