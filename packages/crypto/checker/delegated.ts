/*
 * Holds a signer who is not the owner to the changes that their permissions allow. Fields reserved
 * for the owner are compared first, then members and tombstones, then the vaults with their
 * access. Permissions and existing rows are looked up through the `Change`, which describes both
 * statements. The first `refuse` ends the whole check, so the order of the steps decides which
 * message is shown.
 */
import { byUser } from '../statements/shared-rows.ts'
import { accessRules } from './access.ts'
import { editAccess, requirePermission, type Change } from './change.ts'
import { eq, indexBy, isLive } from './compare.ts'
import { isPlainMember } from './permissions.ts'
import { refuse } from './refusal.ts'
import { NON_OWNER_COMMIT_MAX, OWNER_FIELDS } from './safety-only.ts'

/** Checks how signers other than the owner may change members, vaults and access. */
export function checkDelegated(change: Change): void {
  const { prev, next } = change
  const field = OWNER_FIELDS.find((name) => !eq(prev[name], next[name]))
  if (field) refuse('R-C4', field, `Only the owner changes ${field}`)
  // `checkVersions` stops a decrease for everybody; here an increase is refused too.
  if (next.authz !== prev.authz) refuse('R-C3', 'authz', 'Only the owner changes authz')
  if (next.catalogue !== prev.catalogue) refuse('R-C3', 'catalogue', 'Only the owner changes the catalogue')
  checkMembers(change)
  checkVaultRows(change)
}

/**
 * Goes through the next rows for additions and edits, then through the removed members, and
 * finally compares the tombstones in both directions.
 */
function checkMembers(change: Change): void {
  const { prev, next, signerId, before, gone } = change
  const removedBefore = indexBy(prev.removed, byUser)
  const formerOwners = indexBy(prev.formerOwners, byUser)
  for (const row of next.members) {
    const { userId, fp, role, roleId, confirmedBy } = row
    const path = `members[${userId}]`
    const old = before.members.get(userId)
    if (old) {
      if (eq(old, row)) continue
      // The rows differ, so if none of these three fields does, `confirmedBy` is the one to
      // report.
      const field = (['fp', 'role', 'roleId'] as const).find((name) => old[name] !== row[name]) ?? 'confirmedBy'
      const rule = field === 'fp' ? 'R-M3' : 'R-M4'
      refuse(rule, `${path}.${field}`, `Only the owner changes a member's ${field}`)
    }
    requirePermission(change, 'members.invite', path, 'R-M1')
    if (role !== 'member' || roleId !== undefined) refuse('R-M1', `${path}.role`, 'A non-owner adds plain members only')
    if (confirmedBy !== signerId) refuse('R-M1', `${path}.confirmedBy`, 'confirmedBy is the signer')
    // Somebody who left is bound to the key they had, also as a former owner. For a user in
    // neither list any key is accepted.
    const known = removedBefore.get(userId) ?? formerOwners.get(userId)
    if (known && known.fp !== fp) {
      refuse('R-M1', `${path}.fp`, 'A removed member comes back only with the key it had')
    }
  }

  const removed = indexBy(next.removed, byUser)
  for (const row of gone.values()) {
    const { userId, fp } = row
    requirePermission(change, 'members.remove', `members[${userId}]`, 'R-M2')
    if (!isPlainMember(row)) refuse('R-M2', `members[${userId}]`, 'A non-owner removes plain members only')
    // A missing tombstone gives undefined and is refused as well.
    if (removed.get(userId)?.fp !== fp) {
      refuse('R-M2', `removed[${userId}]`, 'A removal leaves a tombstone with the removed key')
    }
  }
  for (const { userId, fp } of prev.removed) {
    const kept = removed.get(userId)
    if (!kept) refuse('R-C4', `removed[${userId}]`, 'Only the owner deletes a tombstone')
    // A member who had come back and is removed again may get a new key in the old tombstone; the
    // loop above has already matched it to the removed row.
    if (kept.fp !== fp && !gone.has(userId)) {
      refuse('R-M3', `removed[${userId}].fp`, "Only the owner changes a tombstone's key")
    }
  }
  // A tombstone decides with which key a user can come back, so it may appear only together with
  // the removal.
  const made = next.removed.find(({ userId }) => !removedBefore.has(userId) && !gone.has(userId))
  if (made) refuse('R-M2', `removed[${made.userId}]`, 'A tombstone appears without a removal')
}

function checkVaultRows(change: Change): void {
  const { next, signerId, at, before } = change
  // Built once for the whole change, then applied to each vault that existed before.
  const checkAccess = accessRules(change)
  for (const vault of next.vaults) {
    const { vaultId, keyVersion, legacyThrough, keyCommits, logging, access } = vault
    const path = `vaults[${vaultId}]`
    const old = before.vaults.get(vaultId)
    if (!old) {
      requirePermission(change, 'vaults.create', path, 'R-V1')
      const [commit] = keyCommits
      // The commitment is copied from the vault itself, so its value is free while everything else
      // is fixed. With no commitment at all the lists differ in length and the vault is refused.
      const start = { vaultId, keyVersion: 1, legacyThrough: 0, keyCommits: [{ k: 1, c: commit?.c }], logging: false }
      if (!eq(vault, { ...start, access: [{ userId: signerId, permission: 'edit' }] })) {
        refuse('R-V1', path, 'A new vault: version 1, one commitment, the signer with edit, logging off')
      }
      continue
    }
    if (logging !== old.logging) refuse('R-C4', `${path}.logging`, 'Only the owner changes session logging')
    if (legacyThrough !== old.legacyThrough) {
      refuse('R-C4', `${path}.legacyThrough`, 'Only the owner changes legacyThrough')
    }
    const isRotated = keyVersion !== old.keyVersion
    if (isRotated) {
      requirePermission(change, 'vaults.rotate', `${path}.keyVersion`, 'R-V2')
      // Looks at the old row, so a statement cannot grant the signer the access that its own
      // rotation needs.
      if (!editAccess(change, old)) {
        refuse('R-V2', `${path}.keyVersion`, 'Rotating needs unexpired edit access')
      }
      // Counts the commitments before the rotation: 49 may become 50, but 50 is the end for a
      // non-owner.
      if (old.keyCommits.length >= NON_OWNER_COMMIT_MAX) {
        refuse('R-V2', `${path}.keyCommits`, `The vault has ${NON_OWNER_COMMIT_MAX} commitments`)
      }
      if (!access.every((row) => isLive(row, at))) {
        refuse('R-V2', `${path}.access`, 'A rotation drops every expired entry')
      }
    }
    // Runs with or without a rotation, so rotating does not excuse a change of access.
    checkAccess(old, vault)
  }
}
