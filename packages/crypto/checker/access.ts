/*
 * Compares the access rows of a vault before and after a change and refuses what a delegated
 * signer may not do. Removing or narrowing a row needs only the right to share, while a new or
 * otherwise changed row must also stay within the signer's own permission and end date and the
 * team's longest term. The signer's rights are taken from the earlier statement, so a statement
 * cannot extend the rights it is judged by.
 */
import { DAY_MS } from '#core-model/expiry'
import { byUser, byVault, type Access } from '../statements/shared-rows.ts'
import type { Vault } from '../statements/statement-v3.ts'
import { ownAccess, requirePermission, type Change } from './change.ts'
import { effectiveItem } from './classify.ts'
import { eq, indexBy, isLive, isNarrower } from './compare.ts'
import { refuse } from './refusal.ts'

/**
 * Checks how a signer other than the owner may change the access to vaults. Data that all vaults share is looked up
 * once.
 */
export function accessRules(change: Change): (prev: Vault, next: Vault) => void {
  const {
    prev: statement,
    next: { closedVersions },
    signerId,
    at,
    signers,
    gone,
  } = change
  const closed = Map.groupBy(closedVersions, byVault)
  const maxDays = effectiveItem(
    statement.policy.items.find(({ key }) => key === 'grants.maxDays'),
    at,
  ).value
  // Counted from the statement's date. Without a value for maxDays there is no limit; with 30, a
  // grant may end exactly 30 days later.
  const latestEnd = at + Number(maxDays ?? Infinity) * DAY_MS

  return (prev, next) => {
    const signer = ownAccess(change, prev)
    const versions = [...next.keyCommits, ...(closed.get(next.vaultId) ?? [])].map(({ k }) => k)
    // The set counts a version once even if it is both committed and closed. With keyVersion 3, a
    // commitment for 3 and closed versions 1 and 2 give 3, which is covered; without closed
    // version 2 the count is 2.
    const isCovered = new Set(versions.filter((k) => k <= next.keyVersion)).size === next.keyVersion
    const pathOf = (userId: string): string => `vaults[${next.vaultId}].access[${userId}]`

    const share = (userId: string): void => {
      const path = pathOf(userId)
      requirePermission(change, 'vaults.share', path, 'R-A1')
      if (!signer) refuse('R-A1', path, 'Changing access needs the signer’s unexpired access')
      if (userId === signerId) refuse('R-A2', path, 'Never the signer’s own entry')
      if (signers.has(userId)) refuse('R-A3', path, 'Never the entry of a signer or the owner')
    }

    const grant = ({ userId, permission, expiresAt = Infinity }: Access): void => {
      const path = pathOf(userId)
      if (permission === 'edit' && signer?.permission !== 'edit') {
        refuse('R-A4', `${path}.permission`, 'A grant above the signer’s own permission')
      }
      const end = `${path}.expiresAt`
      // Needs its own test: if neither the signer's access nor the policy has an end, Infinity
      // would pass both comparisons below.
      if (expiresAt === Infinity) refuse('R-A5', end, 'A non-owner grant has an end')
      if (expiresAt > (signer?.expiresAt ?? Infinity)) refuse('R-A5', end, 'A grant outlives the signer’s own access')
      if (expiresAt > latestEnd) refuse('R-A5', end, 'A grant longer than grants.maxDays')
      if (!isCovered) refuse('R-A6', path, 'No grant while the vault has an uncommitted version not closed')
    }

    const isRotated = next.keyVersion !== prev.keyVersion
    const before = indexBy(prev.access, byUser)
    const after = indexBy(next.access, byUser)
    for (const row of prev.access) {
      const now = after.get(row.userId)
      // Unchanged rows are skipped. A missing row needs no right to share if its member has left
      // the team, or if it had expired and the vault's key was rotated.
      if (now ? eq(row, now) : gone.has(row.userId) || (isRotated && !isLive(row, at))) continue
      share(row.userId)
      if (now && !isNarrower(now, row)) grant(now)
    }
    for (const row of next.access) {
      if (before.has(row.userId)) continue
      share(row.userId)
      grant(row)
    }
  }
}
