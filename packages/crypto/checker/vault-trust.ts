import type { TeamStatement } from '../statements/codec.ts'
import { isLive, keyOf } from './compare.ts'

// What a trusted statement says about a vault: whose keys to accept, and what a member may do.

/** Whether the sender may have sealed this version of the vault's key. */
export function envelopeAllowed(
  statement: TeamStatement,
  vaultId: string,
  keyVersion: number,
  senderId: string,
  fingerprint: string,
): boolean {
  const vault = statement.vaults.find((row) => row.vaultId === vaultId)
  if (!vault) return false
  const isOwner = senderId === statement.ownerId && keyOf(statement, senderId) === fingerprint
  if (isOwner && keyVersion <= vault.keyVersion) return true
  const former = statement.formerOwners.find(({ userId, fp }) => userId === senderId && fp === fingerprint)
  return former !== undefined && keyVersion <= (former.upTo.find((row) => row.vaultId === vaultId)?.keyVersion ?? 0)
}

export interface SignedVaultPolicy {
  permission: 'owner' | 'edit' | 'view'
  loggingEnabled: boolean
  recordSessions: boolean
}

export function signedVaultPolicy(
  { ownerId, vaults, recordSessions }: TeamStatement,
  vaultId: string,
  userId: string,
  now: number,
): SignedVaultPolicy | null {
  const vault = vaults.find((row) => row.vaultId === vaultId)
  const access = vault?.access.find((row) => row.userId === userId && isLive(row, now))
  const permission = userId === ownerId ? 'owner' : access?.permission
  return vault && permission ? { permission, loggingEnabled: vault.logging, recordSessions } : null
}
