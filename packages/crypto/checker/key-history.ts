/*
 * Reduces vault rows and deletion records to the key history they have in common, and compares
 * those histories across statements. entriesOf gives one lookup by vault id for old and new
 * statement versions, and wipedBy uses it to find what a device has to remove.
 */
import type { TeamStatement } from '../statements/codec.ts'
import { byVault } from '../statements/shared-rows.ts'
import {
  isPurged,
  type DeletionRecord,
  type KeyHistory,
  type TeamStatementV3,
  type Tombstone,
} from '../statements/statement-v3.ts'
import { indexBy } from './compare.ts'

export function keyHistory({ vaultId, keyVersion, legacyThrough, keyCommits }: KeyHistory): KeyHistory {
  return { vaultId, keyVersion, legacyThrough, keyCommits }
}

/**
 * One-directional: now may add versions, but dropping or altering a kept commitment fails. An
 * empty kept list passes.
 */
export function keepsCommits(kept: KeyHistory, now: KeyHistory): boolean {
  const commits = new Map(now.keyCommits.map(({ k, c }) => [k, c]))
  return kept.keyCommits.every(({ k, c }) => commits.get(k) === c)
}

/** For each vault of a statement, its row, the record of its deletion, or its tombstone. */
export function entriesOf(statement: TeamStatement): Map<string, KeyHistory | DeletionRecord | Tombstone> {
  if (statement.v === 3) return indexBy([...statement.vaults, ...statement.deletedVaults], byVault)
  // Old rows have no commitments, so every version counts as legacy: keyVersion 3 gives
  // legacyThrough 3.
  const histories = statement.vaults.map(({ vaultId, keyVersion }) => {
    return { vaultId, keyVersion, legacyThrough: keyVersion, keyCommits: [] }
  })
  return indexBy(histories, byVault)
}

/** The vaults that an accepted statement removes from this device, with the commitments to their keys. */
export function wipedBy(head: TeamStatement, c: TeamStatementV3): KeyHistory[] {
  const listed = indexBy(c.vaults, byVault)
  const known = entriesOf(head)
  const wiped = new Map<string, KeyHistory>()
  // The head's vaults go first, so its own history wins over the one in c's deletion record.
  for (const { vaultId } of head.vaults) {
    const history = known.get(vaultId)
    if (history && !isPurged(history) && !listed.has(vaultId)) wiped.set(vaultId, keyHistory(history))
  }
  // A tombstone has no history, so one the head doesn't know is reported with zeros, and a known
  // one is skipped.
  for (const entry of c.deletedVaults) {
    const { vaultId } = entry
    if (wiped.has(vaultId)) continue
    if (!isPurged(entry)) wiped.set(vaultId, keyHistory(entry))
    else if (!known.has(vaultId)) wiped.set(vaultId, { vaultId, keyVersion: 0, legacyThrough: 0, keyCommits: [] })
  }
  return [...wiped.values()]
}
