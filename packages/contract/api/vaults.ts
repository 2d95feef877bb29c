import { z } from 'zod'
import { Id } from '#core-model/base'
import { VaultAccess } from '#core-model/account/team-views'
import { B64U, Email, EpochMs } from './values.ts'

export const VaultMemberView = z.object({
  userId: Id,
  email: Email,
  name: z.string(),
  permission: VaultAccess,
  /** Null or absent: until it is revoked. */
  expiresAt: z.int().nullable().optional(),
})
export type VaultMemberView = z.infer<typeof VaultMemberView>

export const DeletedVaultView = z.object({
  vaultId: Id,
  /** Its name, sealed with its key. */
  encName: B64U,
  keyVersion: z.int().min(0),
  deletedBy: Id,
  deletedAt: EpochMs,
  /** Until then it can be restored. */
  purgeAfter: EpochMs,
})
export type DeletedVaultView = z.infer<typeof DeletedVaultView>
