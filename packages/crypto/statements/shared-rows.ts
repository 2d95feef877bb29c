import {
  integer,
  isFingerprint,
  named,
  nullable,
  once,
  oneOf,
  optional,
  record,
  rows,
  sortedBy,
  type Test,
} from './fields.ts'

// Rows that are the same in all versions of a team statement, except for the format of ids.

export interface Access {
  userId: string
  permission: 'edit' | 'view'
  /** In milliseconds since the Unix epoch. Undefined if the access does not expire. */
  expiresAt?: number
}

export interface TransferOffer {
  userId: string
  /** The key that the new owner must sign with. */
  fp: string
  /** Whether the owner leaves the team after the transfer. */
  leave?: true
}

export interface FormerOwner {
  userId: string
  fp: string
  /** For each vault, the last key version that may have been sealed by this owner. */
  upTo: { vaultId: string; keyVersion: number }[]
}

export const byUser = (row: { userId: string }): string => row.userId
export const byVault = (row: { vaultId: string }): string => row.vaultId
export const byVersion = (row: { k: number }): number => row.k

export function accessRows(isId: Test<string>): Test<Access[]> {
  const expiresAt = named('access end', optional(integer(1)))
  const access = rows('access', { userId: isId, permission: oneOf('edit', 'view'), expiresAt })
  return once('access', byUser, access)
}

export function formerOwnerRows(isId: Test<string>): Test<FormerOwner[]> {
  const keys = rows('former owner keys', { vaultId: isId, keyVersion: integer(0) })
  const upTo = once('former owner vault', byVault, keys)
  return rows('former owner', { userId: isId, fp: isFingerprint, upTo })
}

export function transferOffer(isId: Test<string>): Test<TransferOffer | null> {
  const isOffer = record({ userId: isId, fp: isFingerprint, leave: optional(oneOf(true)) })
  return named('transferTo', nullable(isOffer))
}

export function normalizeAccess(access: Access[]): Access[] {
  return sortedBy(access, byUser).map(({ userId, permission, expiresAt }) => ({ userId, permission, expiresAt }))
}

export function normalizeFormerOwners(owners: FormerOwner[]): FormerOwner[] {
  return sortedBy(owners, byUser).map(({ userId, fp, upTo }) => ({
    userId,
    fp,
    upTo: sortedBy(upTo, byVault).map(({ vaultId, keyVersion }) => ({ vaultId, keyVersion })),
  }))
}

export function normalizeTransfer(offer: TransferOffer | null): TransferOffer | null {
  return offer && { userId: offer.userId, fp: offer.fp, leave: offer.leave || undefined }
}
