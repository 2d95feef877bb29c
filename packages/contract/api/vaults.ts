import { z } from 'zod'
import { ACCESS_END_MAX } from '#core-model/expiry'
import { VaultAccess } from '#core-model/account/team-views'
import { VaultPermission } from '#core-model/records/entities'
import type { RouteTable } from './route.ts'
import { B64U, Email, Empty, EpochMs, Id, OneId } from './values.ts'

// Without these limits, whoever shares vaults with somebody could make the list of their vaults too long to be read,
// which ends the sync of all of them.
const SealedKey = B64U.max(1024)
/** For a new name. */
export const SealedName = B64U.max(8192)

/** One version of a vault's key, sealed for one account. */
export const VaultKeyWire = z.object({
  keyVersion: z.int().min(0),
  wrapped: SealedKey,
  /** The account that sealed the key, and its signature. Devices require both for the keys of team vaults. */
  senderUserId: Id.nullable().optional(),
  signature: SealedKey.nullable().optional(),
})
export type VaultKeyWire = z.infer<typeof VaultKeyWire>

export const NewVaultKeyForUser = VaultKeyWire.extend({ userId: Id, keyVersion: z.literal(1) })
export type NewVaultKeyForUser = z.infer<typeof NewVaultKeyForUser>
const RotatedVaultKeyWire = VaultKeyWire.extend({ userId: Id })
export type RotatedVaultKeyWire = z.infer<typeof RotatedVaultKeyWire>

/** A vault as the server lists it for the current account. */
export const VaultWire = z.object({
  id: Id,
  kind: z.enum(['personal', 'team']),
  teamId: Id.nullable(),
  /** The name, encrypted with the vault's key. */
  encName: B64U,
  keyVersion: z.int().min(0),
  permission: VaultPermission,
  /** Whether session logs are uploaded to the account. */
  loggingEnabled: z.boolean(),
  rotationRequired: z.boolean(),
  recordSessions: z.boolean().optional(),
  keys: z.array(VaultKeyWire),
  /** For the team's owner: members with access for whom there is no key that they can open. */
  awaitingKeys: z.array(Id).optional(),
})
export type VaultWire = z.infer<typeof VaultWire>

export const VaultMemberView = z.object({
  userId: Id,
  email: Email,
  name: z.string(),
  permission: VaultAccess,
  /** Null or undefined means until it is revoked. */
  expiresAt: z.int().nullable().optional(),
  /** The vault's current key is not sealed for them yet, so they cannot open it. */
  lacksKey: z.boolean().optional(),
})
export type VaultMemberView = z.infer<typeof VaultMemberView>

export const DeletedVaultView = z.object({
  vaultId: Id,
  encName: B64U,
  keyVersion: z.int().min(0),
  deletedBy: Id,
  deletedAt: EpochMs,
  /** The vault can be restored until this time. */
  purgeAfter: EpochMs,
})
export type DeletedVaultView = z.infer<typeof DeletedVaultView>

const OneMember = z.object({ id: Id, userId: Id })

export const vaultRoutes = {
  'vaults.list': { method: 'GET', path: '/vaults', auth: 'user', response: z.array(VaultWire) },
  /** Creates a vault of a team. The personal vault is created with the account. */
  'vaults.create': {
    method: 'POST',
    path: '/vaults',
    auth: 'user',
    body: z.object({
      id: Id,
      teamId: Id,
      encName: SealedName,
      keys: z.array(NewVaultKeyForUser),
      /** For a vault that the server had before it was restored from a backup. */
      rotationRequired: z.boolean().optional(),
    }),
    response: VaultWire,
  },
  'vaults.update': {
    method: 'PATCH',
    path: '/vaults/:id',
    auth: 'user',
    params: OneId,
    body: z.object({ encName: SealedName.optional(), loggingEnabled: z.boolean().optional() }),
    response: VaultWire,
  },
  'vaults.delete': {
    method: 'DELETE',
    path: '/vaults/:id',
    auth: 'user',
    params: OneId,
    response: z.object({ purgeAfter: EpochMs.optional() }),
  },
  'vaults.members.list': {
    method: 'GET',
    path: '/vaults/:id/members',
    auth: 'user',
    params: OneId,
    response: z.array(VaultMemberView),
  },
  'vaults.members.grant': {
    method: 'PUT',
    path: '/vaults/:id/members/:userId',
    auth: 'user',
    params: OneMember,
    body: z.object({
      permission: VaultAccess,
      keys: z.array(VaultKeyWire),
      /** Undefined means until it is revoked. */
      expiresAt: z.int().min(1).max(ACCESS_END_MAX).optional(),
    }),
    response: Empty,
  },
  'vaults.members.revoke': {
    method: 'DELETE',
    path: '/vaults/:id/members/:userId',
    auth: 'user',
    params: OneMember,
    response: Empty,
  },
  /** The next key, sealed for everybody who keeps access. */
  'vaults.rotate': {
    method: 'POST',
    path: '/vaults/:id/rotate',
    auth: 'user',
    params: OneId,
    body: z.object({ newKeyVersion: z.int().min(1), keys: z.array(RotatedVaultKeyWire) }),
    response: VaultWire,
  },
  'vaults.restore': {
    method: 'POST',
    path: '/vaults/:id/restore',
    auth: 'user',
    params: OneId,
    body: Empty,
    response: VaultWire,
  },
} as const satisfies RouteTable
