/*
 * Builds the owner's statement that takes a team back to an accepted state. buildSupersedes first
 * settles the vaults that the base lists, then those that only latest lists, then the deleted
 * entries. The maps vaults and deletedVaults carry the result between these steps, and an id must
 * end in just one of them. joined merges two key histories, and settled resolves waiting policy
 * changes.
 */
import { sortedBy } from '../statements/fields.ts'
import { byVault, byVersion } from '../statements/shared-rows.ts'
import {
  byClosedVersion,
  isPurged,
  type KeyHistory,
  type PolicyItem,
  type TeamStatementV3,
} from '../statements/statement-v3.ts'
import { effectiveItem } from './classify.ts'
import { indexBy } from './compare.ts'
import { keepsCommits, keyHistory } from './key-history.ts'
import { deletionOf } from './vaults.ts'

export interface SupersedesInput {
  /** The starting point of the new statement: the last one that this device accepted. */
  base: TeamStatementV3
  /** The last statement that an honest server could have accepted. */
  latest: TeamStatementV3
  ownerId: string
  epoch: number
  prev: string
  issuedAt: number
  signerRev: number
  supersedes: { epoch: number; hash: string }
  seenDeleted: ReadonlySet<string>
  /** The signer who first listed a vault after the base, or "?". */
  madeBy: (vaultId: string) => string
}

/**
 * The content of the base, with later changes that cannot be undone: rule versions, key history, purges and new vaults.
 */
export function buildSupersedes(input: SupersedesInput): {
  draft: TeamStatementV3
  /**
   * Only the vaults that the draft itself deletes, not the deletions it takes over from latest.
   */
  deleted: { vaultId: string; deletedBy: string }[]
} {
  const { base, latest, ownerId, epoch, prev, issuedAt, signerRev, supersedes, seenDeleted, madeBy } = input
  const latestVaults = indexBy(latest.vaults, byVault)
  const latestDeleted = indexBy(latest.deletedVaults, byVault)
  const vaults = indexBy(
    base.vaults.flatMap((vault) => {
      const now = latestVaults.get(vault.vaultId) ?? latestDeleted.get(vault.vaultId)
      if (!now) return vault
      // A purge cannot be undone, so the vault goes. Its tombstone is added from latest below.
      if (isPurged(now)) return []
      // A live vault keeps the logging and access of the base. A deleted one comes back from its
      // record, without access rows.
      return 'access' in now
        ? { ...vault, ...joined(vault, now) }
        : { ...keyHistory(now), logging: now.logging, access: [] }
    }),
    byVault,
  )
  const deletedVaults = indexBy(base.deletedVaults, byVault)
  const deleted: { vaultId: string; deletedBy: string }[] = []
  for (const row of latest.vaults) {
    const { vaultId } = row
    if (vaults.has(vaultId)) continue
    const record = deletedVaults.get(vaultId)
    // The base still holds the record, and the vault came back with its commitments. Such a
    // restore stands even if the device saw the deletion.
    const isRestored = record && !isPurged(record) && keepsCommits(record, row)
    // Must happen before the id is placed again, or it could stay in both maps.
    deletedVaults.delete(vaultId)
    if (seenDeleted.has(vaultId) && !isRestored) {
      deletedVaults.set(vaultId, deletionOf(row, epoch, ownerId, issuedAt))
      deleted.push({ vaultId, deletedBy: madeBy(vaultId) })
    } else {
      vaults.set(vaultId, { ...row, access: [] })
    }
  }
  for (const entry of latest.deletedVaults) if (!vaults.has(entry.vaultId)) deletedVaults.set(entry.vaultId, entry)

  const isClosed = new Set(base.closedVersions.map(byClosedVersion))
  // checkpoint is cleared because a checkpoint must not supersede. closedVersions is a union,
  // since a closed version may not be reopened.
  const draft: TeamStatementV3 = {
    ...base,
    authz: Math.max(base.authz, latest.authz),
    catalogue: Math.max(base.catalogue, latest.catalogue),
    epoch,
    issuedAt,
    signedBy: ownerId,
    signerRev,
    prev,
    checkpoint: undefined,
    supersedes,
    vaults: sortedBy([...vaults.values()], byVault),
    deletedVaults: sortedBy([...deletedVaults.values()], byVault),
    closedVersions: [
      ...base.closedVersions,
      ...latest.closedVersions.filter((pair) => !isClosed.has(byClosedVersion(pair))),
    ],
    policy: { items: base.policy.items.flatMap((item) => settled(item, issuedAt)) },
  }
  return { draft, deleted }
}

function joined(draft: KeyHistory, latest: KeyHistory): Omit<KeyHistory, 'vaultId'> {
  const known = new Map(draft.keyCommits.map(({ k, c }) => [k, c]))
  // Leaves out the pairs that both sides share. If the base commits version 1, and latest the same
  // version 1 and a version 2, only 2 is added.
  const more = latest.keyCommits.filter(({ k, c }) => known.get(k) !== c)
  return {
    keyVersion: Math.max(draft.keyVersion, latest.keyVersion),
    legacyThrough: Math.max(draft.legacyThrough, latest.legacyThrough),
    keyCommits: sortedBy([...draft.keyCommits, ...more], byVersion),
  }
}

/** A statement of the owner has no pending relaxations: they either apply by now, or are withdrawn. */
function settled(item: PolicyItem, at: number): PolicyItem[] {
  if (!item.prior) return [item]
  const state = effectiveItem(item, at)
  // A removal that is due leaves no item, while one that is not yet due gives back the prior
  // value.
  return state.mode === 'unset' ? [] : [{ key: item.key, ...state, reason: item.reason }]
}
