import type { TeamTrustView } from '#core-model/account/team-views'

export interface DeletedVaultRow {
  vaultId: string
  /** The last name that this device knew. */
  name: string | null
  deletedBy: string
  /** When this device noticed the deletion and made its copy. */
  at: number | null
  /** Whether the signed list still lets the owner restore it. */
  hasRecord: boolean
  keptUntil: number | null
  hasCopy: boolean
}

/** The deleted vaults of a team that can still be restored. */
export function deletedRows({ deletedVaults = [], deletedCopies = [], vaults = [] }: TeamTrustView): DeletedVaultRow[] {
  const rows = new Map<string, DeletedVaultRow>()
  for (const { vaultId, signedBy, name = null, purgeAfter } of deletedVaults)
    rows.set(vaultId, {
      vaultId,
      name,
      deletedBy: signedBy,
      at: null,
      hasCopy: false,
      hasRecord: purgeAfter !== undefined,
      keptUntil: purgeAfter ?? null,
    })
  for (const { vaultId, name, deletedBy, at, purgeAfter } of deletedCopies) {
    if (vaults.some((vault) => vault.vaultId === vaultId)) continue
    const hasRecord = rows.get(vaultId)?.hasRecord ?? false
    rows.set(vaultId, { vaultId, name, deletedBy, at, hasRecord, keptUntil: purgeAfter, hasCopy: true })
  }
  return [...rows.values()].filter(({ hasRecord, hasCopy }) => hasRecord || hasCopy)
}
