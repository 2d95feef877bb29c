/*
 * Enforces the life cycle of vaults between two statements: listed, deleted to a record, then
 * restored or purged to a tombstone for good. checkVaults sends each vault of the predecessor to
 * checkCommitments if it is still listed and to checkDeletion if not, and then looks at the old
 * deleted entries and at new ids. A violation throws through refuse, so the first one found
 * decides the result.
 */
import {
  byClosedVersion,
  isPurged,
  type DeletionRecord,
  type Tombstone,
  type TeamStatementV3,
  type Vault,
} from '../statements/statement-v3.ts'
import { editAccess, requirePermission, type Change } from './change.ts'
import { eq } from './compare.ts'
import { keyHistory } from './key-history.ts'
import { refuse } from './refusal.ts'

/** How long a deleted vault can be restored. */
export const PURGE_AFTER_MS = 30 * 24 * 60 * 60 * 1000

/** The record that replaces a vault when it is deleted. */
export function deletionOf(vault: Vault, epoch: number, signedBy: string, issuedAt: number): DeletionRecord {
  const purgeAfter = issuedAt + PURGE_AFTER_MS
  return { ...keyHistory(vault), logging: vault.logging, epoch, signedBy, purgeAfter }
}

/** The entry that permanently replaces that record. */
export function tombstoneOf({ vaultId, epoch, signedBy }: DeletionRecord, purgedAt: number): Tombstone {
  return { vaultId, epoch, signedBy, purgedAt }
}

/** The rules for closed versions, roles, vaults and key commitments that also apply to the owner. */
export function checkVaults(change: Change): void {
  checkRolesAndVersions(change)
  const { prev, next, before, after, context } = change
  for (const vault of prev.vaults) {
    const kept = after.vaults.get(vault.vaultId)
    if (kept) checkCommitments(change, vault, kept)
    else checkDeletion(change, vault)
  }
  checkPurges(change)
  checkRestores(change)

  const isIn = ({ vaults, deletedVaults }: Change['before'], vaultId: string): boolean =>
    vaults.has(vaultId) || deletedVaults.has(vaultId)
  // An entry may leave deletedVaults only for the vault list, as a restore that checkRestores has
  // already accepted.
  const lost = prev.deletedVaults.find(({ vaultId }) => !isIn(after, vaultId))
  if (lost) refuse('R-V3', `deletedVaults[${lost.vaultId}]`, 'A deleted vault entry is never removed')
  // An id that was in neither list has no vault that could have been deleted.
  const made = next.deletedVaults.find(({ vaultId }) => !isIn(before, vaultId))
  if (made) refuse('R-V3', `deletedVaults[${made.vaultId}]`, 'A deletion record without a deletion')

  for (const { vaultId, keyVersion, legacyThrough, keyCommits } of next.vaults) {
    if (isIn(before, vaultId)) continue
    const path = `vaults[${vaultId}]`
    if (context.seenDeleted?.has(vaultId)) refuse('R-V1', path, 'A vault id this device saw deleted is reused')
    // With keyVersion 4 and legacyThrough 2, there must be two commitments above 2, for versions 3
    // and 4.
    if (keyCommits.filter(({ k }) => k > legacyThrough).length !== keyVersion - legacyThrough) {
      refuse('R-V1', `${path}.keyCommits`, 'A new vault commits every version above legacyThrough')
    }
  }
}

function checkRolesAndVersions({ prev, next }: Change): void {
  const closed = new Set(next.closedVersions.map(byClosedVersion))
  const reopened = prev.closedVersions.map(byClosedVersion).find((version) => !closed.has(version))
  if (reopened) refuse('R-C4', `closedVersions[${reopened}]`, 'A closed version is never reopened')

  // Otherwise a member would hold the new role at once, through an id that is already on the row.
  const created = heldOnlyIn(next, prev, prev)
  if (created) refuse('L5', `roles[${created}]`, 'A role is created while a member row carries its id')
  // Looks at the new members, so a role can be deleted in the same change that clears its id from
  // their rows.
  const deleted = heldOnlyIn(prev, next, next)
  if (deleted) refuse('L5', `roles[${deleted}]`, "A deleted role's holders keep its id")
}

/** A role that only `has` contains, and that a member of `held` has. */
function heldOnlyIn(has: TeamStatementV3, lacks: TeamStatementV3, held: TeamStatementV3): string | undefined {
  const known = new Set(lacks.roles.map(({ roleId }) => roleId))
  const carried = new Set(held.members.map(({ roleId }) => roleId))
  return has.roles.map(({ roleId }) => roleId).find((roleId) => !known.has(roleId) && carried.has(roleId))
}

/**
 * Devices accept a vault key if it matches its commitment, whoever delivers it. If a commitment could be changed, or
 * added without a rotation, a signer could substitute another key.
 */
function checkCommitments({ isOwnerish }: Change, prev: Vault, next: Vault): void {
  const path = `vaults[${prev.vaultId}]`
  const before = new Set(prev.keyCommits.map(({ k }) => k))
  const after = new Map(next.keyCommits.map(({ k, c }) => [k, c]))
  // A commitment that is missing afterwards gives undefined, so this also finds removals.
  const changed = prev.keyCommits.find(({ k, c }) => after.get(k) !== c)
  if (changed) refuse('R-V4', `${path}.keyCommits[${changed.k}]`, 'A commitment changes or goes')
  const isRotated = next.keyVersion === prev.keyVersion + 1
  if (!isRotated && next.keyVersion !== prev.keyVersion) {
    refuse('R-V2', `${path}.keyVersion`, 'keyVersion rises by exactly 1, with a rotation')
  }
  if (next.legacyThrough < prev.legacyThrough) {
    refuse('R-V4', `${path}.legacyThrough`, 'legacyThrough never lowers')
  }
  if (isRotated && !after.has(next.keyVersion)) {
    refuse('R-V2', `${path}.keyCommits`, 'A rotation adds the commitment for the new version')
  }
  for (const { k } of next.keyCommits) {
    // Old commitments were compared above, and a rotation may add exactly its own version.
    if (before.has(k) || (isRotated && k === next.keyVersion)) continue
    // What remains fills a gap in the past. Only an ownerish signer may do so, and only for
    // versions up to legacyThrough.
    if (!isOwnerish || k > next.legacyThrough) {
      refuse('R-V4', `${path}.keyCommits[${k}]`, 'A commitment is added outside a rotation')
    }
  }
}

function checkDeletion(change: Change, vault: Vault): void {
  const { prev, next, signerId, at, isOwnerish, before, after } = change
  const entry = after.deletedVaults.get(vault.vaultId)
  // Calls refuse directly, because TypeScript narrows entry after a function declared to return
  // never, but not after the local arrow function no.
  if (!entry) {
    refuse('R-V3', `vaults[${vault.vaultId}]`, 'A vault leaves the list only by moving to deletedVaults')
  }
  const no = (message: string): never => refuse('R-V3', `deletedVaults[${vault.vaultId}]`, message)
  if (before.deletedVaults.has(vault.vaultId)) no('A vault is listed twice')
  if (isPurged(entry)) no('A vault is deleted to a record, never straight to a tombstone')
  // Recomputes the whole record, so a changed field, another epoch or signer, or a purge date off
  // by one millisecond is refused.
  if (!eq(entry, deletionOf(vault, next.epoch, signerId, at))) {
    no('A deletion record keeps the row as it was, signed now, purged after 30 days')
  }
  // An ownerish signer needs neither the permission nor edit access, but the rules above hold for
  // that signer too.
  if (isOwnerish) return
  requirePermission(change, 'vaults.delete', `deletedVaults[${vault.vaultId}]`, 'R-V3')
  if (!editAccess(change, vault)) no('Deleting needs unexpired edit access')
  // Read from prev, so a change cannot relax governance and use the relaxed rule at once.
  const { adminsMayDeleteVaults, deleteApproval } = prev.governance
  if (!adminsMayDeleteVaults || deleteApproval) no('Governance does not let admins delete vaults directly')
}

function checkPurges({ prev, at, after }: Change): void {
  for (const entry of prev.deletedVaults) {
    const now = after.deletedVaults.get(entry.vaultId)
    // A restored entry is left to checkRestores, and one that vanished to the search for lost
    // entries in checkVaults.
    if (!now || eq(entry, now)) continue
    const path = `deletedVaults[${entry.vaultId}]`
    if (isPurged(entry) || !isPurged(now)) {
      refuse('unchanged', path, 'A deleted vault entry changes, other than by its purge')
    }
    // A purge at exactly purgeAfter is allowed.
    if (at < entry.purgeAfter) refuse('R-V3', path, 'A deletion record is purged before purgeAfter')
    if (!eq(now, tombstoneOf(entry, at))) {
      refuse('R-V3', path, "A purge keeps the deletion's epoch and signer, dated by the purge")
    }
  }
}

function checkRestores({ prev, isOwnerish, after }: Change): void {
  for (const entry of prev.deletedVaults) {
    const vault = after.vaults.get(entry.vaultId)
    if (!vault) continue
    const path = `vaults[${entry.vaultId}]`
    // Comes before the owner check, because not even the owner can bring back a purged vault.
    if (isPurged(entry)) refuse('R-V1', path, 'A purged vault id is never listed again')
    if (!isOwnerish) refuse('R-C4', `deletedVaults[${entry.vaultId}]`, 'Only the owner restores a vault')
    const { keyVersion, legacyThrough, keyCommits } = vault
    // Puts the restored values over the record, which must leave it equal. The logging flag is not
    // compared.
    if (!eq({ ...entry, keyVersion, legacyThrough, keyCommits }, entry) || vault.access.length > 0) {
      refuse('restore', path, 'A restore keeps the commitments, keyVersion and legacyThrough, with no access')
    }
  }
}
