/*
 * Lets a team's owner replace the end of its chain with one new statement. `supersede` checks the
 * owner and picks the epoch and hash to go back to; `signRepair` reads the server's tail, builds
 * the draft, checks it, posts it and records what it deleted. All of this is one task in the
 * team's `exclusive` queue, so no other queued task of this device reads or signs the chain in
 * between.
 */
import { errorWithText } from '#core-model/error-text'
import { MINUTE_MS } from '#core-model/expiry'
import { internalError } from '#core-model/errors'
import type { TrustedStatement } from '#crypto/checker/accept'
import { canonicalDraft, verifierRev } from '#crypto/checker/drafts'
import { supersedesRefusal } from '#crypto/checker/owner-link'
import { buildSupersedes } from '#crypto/checker/supersedes'
import { PURGE_AFTER_MS } from '#crypto/checker/vaults'
import type { TeamStatementV3 } from '#crypto/statements/statement-v3'
import { chainStateOf, UNKNOWN_MAKER } from './chain-state.ts'
import { fingerprintOf } from './member-keys.ts'
import { authorizeOwn, EPOCH_TAKEN, mustBeUpToDate, notAllowed, post, signerOf } from './posting.ts'
import { signOver } from './resend.ts'
import { readServerTail } from './server-tail.ts'
import type { Me, TrustState } from './state.ts'

const MAX_AHEAD_MS = 5 * MINUTE_MS
/** By then the team's devices have followed the repair, and can start from a checkpoint. */
const CHECKPOINT_AFTER_MS = 15 * MINUTE_MS

type Head = TrustedStatement & { statement: TeamStatementV3 }

/**
 * The owner's repair of a team whose newest statements some devices refuse. It replaces all statements after a verified
 * one, which is the one with `epoch` or else the owner's newest.
 */
export async function supersede(state: TrustState, teamId: string, epoch?: number): Promise<void> {
  const me = await signerOf(state)
  await state.exclusive(teamId, async () => {
    const head = state.headV3(teamId)
    // Also throws if there is no verified version 3 head, since the owner is then undefined.
    if (head?.statement.ownerId !== me.userId) throw errorWithText('FORBIDDEN_teamOwner')
    await mustBeUpToDate(state, teamId)
    const { tail, hashes } = state.record(teamId)
    const anchorEpoch = tail?.anchorEpoch ?? head.statement.epoch
    if (epoch !== undefined && epoch < anchorEpoch) {
      const message = 'Supersede from the newest owner-signed statement or later'
      throw internalError('VALIDATION', message, { e0: epoch, anchorEpoch })
    }
    // With the anchor at epoch 7 and the head at 9, leaving out `epoch` gives 7, while 8 works
    // only if its hash was recorded and 6 was refused above.
    const from = epoch ?? anchorEpoch
    const hash = from === head.statement.epoch ? head.hash : new Map(hashes).get(from)
    if (hash === undefined) throw internalError('VALIDATION', 'This device has no hash of that statement')
    await signRepair(state, head, me, { epoch: from, hash })
  })
}

async function signRepair(
  state: TrustState,
  head: Head,
  me: Me,
  supersedes: { epoch: number; hash: string },
): Promise<void> {
  const { now } = state
  const { teamId } = head.statement
  const { base, honest, newest, isHonest, followsHead, datedAt, makers } = await readServerTail(state, head, me)
  const changedMeanwhile = () => internalError(EPOCH_TAKEN, "The team's member list changed meanwhile; try again")
  if (!followsHead) {
    if (await signOver(state, teamId, newest.epoch)) return
    throw changedMeanwhile()
  }
  if (base.statement.v !== 3 || honest.statement.v !== 3)
    throw notAllowed('repair', "the team's member list is not version 3")
  // Never earlier than the statements it follows. At 12:00, a tail dated 12:04 gives 12:04 and
  // passes, but 12:06 is over the five minutes and throws.
  const issuedAt = Math.max(now, head.statement.issuedAt, datedAt)
  if (issuedAt > now + MAX_AHEAD_MS) {
    const message =
      "The server's latest statement is dated ahead of this device's clock; check the clock, then try again"
    throw internalError('VALIDATION', message)
  }
  const { hashes, seenDeleted, ownerSignerRev } = chainStateOf(state.record(teamId))
  // The content comes from `base` and `honest`, but the link goes to the server's newest
  // statement. If that is epoch 9 and the repair goes back to 7, the new statement is epoch 10 and
  // follows 9.
  const { draft, deleted } = buildSupersedes({
    base: base.statement,
    latest: honest.statement,
    ownerId: me.userId,
    supersedes,
    epoch: newest.epoch + 1,
    prev: newest.hash,
    issuedAt,
    signerRev: verifierRev,
    seenDeleted: new Set(seenDeleted.keys()),
    madeBy: (vaultId) => makers.get(vaultId) ?? UNKNOWN_MAKER,
  })

  const { next } = canonicalDraft(draft)
  if (next.v !== 3) return
  // The chosen hash may come from the head instead of `hashes`, so it is added for the check to
  // find.
  const known = new Map([...hashes, [supersedes.epoch, supersedes.hash]])
  const context = { presentedFp: fingerprintOf(me.keys), ownerSignerRev, seenDeleted, now }
  // Checked against the verified head before posting, so that a repair refused here never reaches
  // the server.
  const refusal = supersedesRefusal(head.statement, next, known, context)
  if (refusal !== null) throw notAllowed('repair', refusal)
  if (isHonest) await authorizeOwn(state, { ...honest, statement: honest.statement }, draft)
  // Not retried as in `signNext`, because the draft was built from a tail that is now out of date.
  if (!(await post(state, draft))) throw changedMeanwhile()
  await state.update(teamId, ({ deletedCopies, checkpointAfterSupersedes }) => {
    // A vault that already has a copy keeps it, along with its original purge time.
    const kept = new Set(deletedCopies.map(({ vaultId }) => vaultId))
    const copies = deleted
      .filter(({ vaultId }) => !kept.has(vaultId))
      .map((deletion) => ({ ...deletion, at: now, purgeAfter: now + PURGE_AFTER_MS, name: null }))
    // A second repair does not postpone the checkpoint: one at 12:00 sets 12:15, and another at
    // 12:10 leaves it there.
    return {
      deletedCopies: [...deletedCopies, ...copies],
      checkpointAfterSupersedes: checkpointAfterSupersedes ?? now + CHECKPOINT_AFTER_MS,
    }
  })
}
