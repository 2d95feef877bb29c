import { MINUTE_MS } from '#core-model/expiry'
import type { TrustedStatement } from '#crypto/checker/accept'
import { ownerSigned } from '#crypto/checker/check'
import { classifyRelaxations, effectiveItem, targetOf } from '#crypto/checker/classify'
import { eq, indexBy } from '#crypto/checker/compare'
import { wipedBy } from '#crypto/checker/key-history'
import { PURGE_AFTER_MS } from '#crypto/checker/vaults'
import type { TeamStatement } from '#crypto/statements/codec'
import { byVault } from '#crypto/statements/shared-rows'
import { isPurged, type KeyHistory, type TeamStatementV3 } from '#crypto/statements/statement-v3'
import type { DeletedCopy, EarlierStatement, FirstSeen, Relaxation, Tail, TeamRecord } from './records.ts'

/** Enough for a busy day without the owner, while the record stays small. */
const EARLIER_MAX_CHARACTERS = 512 * 1024

/** Enough to check whether a superseding statement refers to one that was verified here. */
const HASHES_KEPT = 1000

export const UNKNOWN_MAKER = '?'

/** The parts of a team's record that change as statements are added to its chain. */
export interface ChainState {
  earlier: readonly EarlierStatement[]
  hashes: Map<number, string>
  ownerSignerRev: number
  seenDeleted: Map<string, KeyHistory>
  firstSeen: FirstSeen[]
  relaxedBy: Map<string, Relaxation>
  tail: Tail | undefined
  vaultMakers: Map<string, string>
  deletedCopies: Map<string, DeletedCopy>
}

export interface Moment {
  now: number
  /** By `PassedTime`. */
  passed: number
}

/** How a statement reached this device. */
export interface Arrival extends Moment {
  patchBytes: number
  /** The statements between the previous head and this one were not read. */
  isJump: boolean
  userId: string
}

export const chainStateOf = (record: TeamRecord): ChainState => ({
  earlier: record.earlier,
  hashes: new Map(record.hashes),
  ownerSignerRev: record.ownerSignerRev,
  seenDeleted: indexBy(record.seenDeleted, byVault),
  firstSeen: record.firstSeen,
  relaxedBy: new Map(Object.entries(record.relaxedBy)),
  tail: record.tail,
  vaultMakers: new Map(Object.entries(record.vaultMakers)),
  deletedCopies: indexBy(record.deletedCopies, byVault),
})

/** The fields to save in the team's record. */
export const fieldsOf = (chain: ChainState) => ({
  earlier: [...chain.earlier],
  hashes: [...chain.hashes],
  ownerSignerRev: chain.ownerSignerRev,
  seenDeleted: [...chain.seenDeleted.values()],
  // Also those that have taken effect: the next statement repeats them, and they must not wait again.
  firstSeen: chain.firstSeen,
  relaxedBy: Object.fromEntries(chain.relaxedBy),
  tail: chain.tail,
  vaultMakers: Object.fromEntries(chain.vaultMakers),
  deletedCopies: [...chain.deletedCopies.values()],
})

/**
 * When a relaxation takes effect on this device. Dating a statement back does not shorten the delay, and neither does a
 * clock that is ahead for a while.
 */
export function endOf(seen: FirstSeen, { now, passed }: Moment): number {
  const { effectiveAt, firstSeen, delayMs } = seen
  // If it was first seen in the future, the clock was wrong then.
  const end = Math.max(effectiveAt, firstSeen > now ? 0 : firstSeen + delayMs)
  const counted = seen.passed === undefined ? end : now + seen.passed + delayMs - passed
  // No two clocks agree exactly.
  return counted - end < MINUTE_MS ? end : Math.ceil(counted / MINUTE_MS) * MINUTE_MS
}

/** Updates the chain for a new head. Called for every statement, whoever signed it. */
export function noteAccepted(
  chain: ChainState,
  head: TrustedStatement | undefined,
  { statement: next, hash, bytes }: TrustedStatement,
  arrival: Arrival,
): void {
  const { hashes } = chain
  const prev = head?.statement
  chain.earlier = head ? earlierWith(chain.earlier, head, next) : []
  hashes.set(next.epoch, hash)
  for (const epoch of hashes.keys()) {
    if (hashes.size <= HASHES_KEPT) break
    hashes.delete(epoch)
  }
  if (next.v !== 3) return
  chain.tail = tailWith(chain.tail, prev, next, bytes.length, arrival)
  if (ownerSigned(next)) chain.ownerSignerRev = Math.max(chain.ownerSignerRev, next.signerRev)
  if (prev) noteDeletions(chain, prev, next, arrival)
  noteVaults(chain, prev, next, arrival)
  noteRelaxations(chain, prev, next, arrival)
}

/**
 * The statement of an owner needs none of those before it, except for the ones that made them the owner. Before version
 * 3, older versions of the application accept no gap.
 */
function earlierWith(
  earlier: readonly EarlierStatement[],
  { signed, statement: { ownerId } }: TrustedStatement,
  next: TeamStatement,
): readonly EarlierStatement[] {
  const all = [...earlier, { ...signed, ownerId }]
  const lastOfOther = all.findLastIndex((statement) => statement.ownerId !== next.ownerId)
  const isEnough = next.v === 3 && ownerSigned(next) && next.ownerId === ownerId
  const needed = isEnough ? all.slice(0, lastOfOther < 0 ? 0 : lastOfOther + 2) : all
  let characters = 0
  const isTooMuch = ({ body }: EarlierStatement) => (characters += body.length) > EARLIER_MAX_CHARACTERS
  return needed.slice(needed.findLastIndex(isTooMuch) + 1)
}

function tailWith(
  tail: Tail | undefined,
  prev: TeamStatement | undefined,
  next: TeamStatementV3,
  length: number,
  { patchBytes }: Arrival,
): Tail {
  const { epoch, issuedAt } = next
  if (ownerSigned(next)) return { anchorEpoch: epoch, count: 0, rebuilt: 0, patchBytes: 0, since: issuedAt }
  const before = tail ?? { anchorEpoch: prev?.epoch ?? epoch, count: 0, rebuilt: 0, patchBytes: 0, since: issuedAt }
  return {
    anchorEpoch: before.anchorEpoch,
    count: before.count + 1,
    rebuilt: before.rebuilt + length,
    patchBytes: before.patchBytes + patchBytes,
    since: Math.min(before.since, issuedAt),
  }
}

/** On the owner's device, remembers vaults that others delete, because it keeps copies of them. */
function noteDeletions(
  { seenDeleted, deletedCopies }: ChainState,
  prev: TeamStatement,
  next: TeamStatementV3,
  { isJump, userId, now }: Arrival,
): void {
  const listed = new Set(prev.vaults.map(byVault))
  const deletions = indexBy(next.deletedVaults, byVault)
  for (const history of wipedBy(prev, next)) {
    const { vaultId } = history
    seenDeleted.set(vaultId, history)
    if (next.ownerId !== userId || !listed.has(vaultId) || deletedCopies.has(vaultId)) continue
    const deletion = deletions.get(vaultId)
    const deletedBy = deletion?.signedBy ?? (isJump ? UNKNOWN_MAKER : next.signedBy)
    if (deletedBy === userId) continue
    const purgeAfter = deletion && !isPurged(deletion) ? deletion.purgeAfter : 0
    const copy = { vaultId, deletedBy, at: now, purgeAfter: Math.max(purgeAfter, now + PURGE_AFTER_MS), name: null }
    deletedCopies.set(vaultId, copy)
  }
}

function noteVaults(
  { seenDeleted, deletedCopies, vaultMakers }: ChainState,
  prev: TeamStatement | undefined,
  next: TeamStatementV3,
  { isJump }: Arrival,
): void {
  const isGap = isJump || !prev
  const listed = new Set(prev?.vaults.map(byVault))
  const deleted = new Set(prev?.v === 3 ? prev.deletedVaults.map(byVault) : [])
  for (const { vaultId } of next.vaults) {
    seenDeleted.delete(vaultId)
    deletedCopies.delete(vaultId)
    if (listed.has(vaultId)) continue
    if (!isGap && !deleted.has(vaultId)) vaultMakers.set(vaultId, next.signedBy)
    if (isGap && !vaultMakers.has(vaultId)) vaultMakers.set(vaultId, UNKNOWN_MAKER)
  }
}

function noteRelaxations(
  chain: ChainState,
  prev: TeamStatement | undefined,
  next: TeamStatementV3,
  { isJump, now, passed }: Arrival,
): void {
  const { epoch, issuedAt, signedBy } = next
  const items = indexBy(next.policy.items, ({ key }) => key)
  for (const [key, { to }] of chain.relaxedBy) if (!eq(targetOf(items.get(key)), to)) chain.relaxedBy.delete(key)
  if (prev?.v === 3 && !isJump && !ownerSigned(next)) {
    const before = indexBy(prev.policy.items, ({ key }) => key)
    for (const key of classifyRelaxations(prev, next)) {
      const item = before.get(key)
      chain.relaxedBy.set(key, {
        userId: signedBy,
        epoch,
        at: issuedAt,
        from: effectiveItem(item, issuedAt),
        ...(item?.reason !== undefined && { fromReason: item.reason }),
        to: targetOf(items.get(key)),
      })
    }
  }

  const delayMs = next.governance.relaxDelayMinutes * MINUTE_MS
  const isSeen = (key: string, effectiveAt: number) =>
    chain.firstSeen.some((seen) => seen.key === key && seen.effectiveAt === effectiveAt)
  const fresh = next.policy.items.flatMap((item): FirstSeen[] => {
    const { key, prior, effectiveAt } = item
    if (!prior || effectiveAt === undefined || isSeen(key, effectiveAt)) return []
    return [{ key, effectiveAt, firstSeen: now, passed, delayMs, prior, to: targetOf(item) }]
  })
  chain.firstSeen = [...chain.firstSeen, ...fresh].filter(({ key, effectiveAt, to }) => {
    const item = items.get(key)
    return eq(targetOf(item), to) && (item?.effectiveAt ?? effectiveAt) === effectiveAt
  })
}
