import { DAY_MS, HOUR_MS } from '#core-model/expiry'
import { nextDraft } from '#crypto/checker/drafts'
import { isOwnerUpToDate, post, signerOf } from './posting.ts'
import type { Tail } from './records.ts'
import type { TrustState } from './state.ts'

/** Checkpoints keep the number of statements small that a device has to read when it is far behind. */
const DUE_EVERY_MS = 6 * HOUR_MS
const MAX_TAIL = { count: 100, patchBytes: 2 * 1024 * 1024, rebuilt: 24 * 1024 * 1024, ageMs: 7 * DAY_MS }

/**
 * As the owner, signs the team's unchanged state again if others have signed enough statements since. Returns whether
 * the server has stored it.
 */
export async function signCheckpoint(state: TrustState, teamId: string, isForced = false): Promise<boolean> {
  const { userId } = await signerOf(state)
  return state.exclusive(teamId, async () => {
    const head = state.headV3(teamId)
    const { keyChange, splitView, refused, behind, tail, checkpointAfterSupersedes } = state.record(teamId)
    const { isAtLatest, checkpointTriedAt } = state.status(teamId)
    const isStuck = keyChange !== null || splitView || refused !== null || behind || !isAtLatest
    if (head?.statement.ownerId !== userId || isStuck) return false

    const { now } = state
    const isScheduled = checkpointAfterSupersedes !== undefined && checkpointAfterSupersedes <= now
    const dropSchedule = () => state.update(teamId, () => ({ checkpointAfterSupersedes: undefined }))
    if ((tail?.count ?? 0) === 0 && !(isScheduled && head.statement.supersedes)) {
      if (isScheduled) await dropSchedule()
      return false
    }
    if (!(await isOwnerUpToDate(state, teamId))) return false
    const isLong = tail !== undefined && isTailLong(tail, now)
    if (!isForced && !isScheduled && !isLong && now - checkpointTriedAt < DUE_EVERY_MS) return false
    // Set before trying: if the server refuses it now, it will refuse it a minute later too.
    state.setStatus(teamId, { checkpointTriedAt: now })

    const draft = nextDraft(head.statement, head.hash, Math.max(now, head.statement.issuedAt), userId)
    const isKept = await post(state, { ...draft, checkpoint: true })
    if (isKept && checkpointAfterSupersedes !== undefined) await dropSchedule()
    return isKept
  })
}

/** When the next checkpoint is due that a repair has scheduled. */
export function nextCheckpoint({ records }: TrustState): number | null {
  const due = records.flatMap(({ checkpointAfterSupersedes }) => checkpointAfterSupersedes ?? [])
  return due.length > 0 ? Math.min(...due) : null
}

function isTailLong({ count, patchBytes, rebuilt, since }: Tail, now: number): boolean {
  if (count >= MAX_TAIL.count || patchBytes >= MAX_TAIL.patchBytes) return true
  return rebuilt >= MAX_TAIL.rebuilt || now - since >= MAX_TAIL.ageMs
}
