import { z } from 'zod'
import { AppliedPolicyMode, PolicyItemView, PolicyValue } from '../policy/policy-catalogue.ts'

/** Whether this device has verified the member's current key, none of their keys, or a different one. */
export const VerifiedState = z.enum(['yes', 'no', 'changed'])
export type VerifiedState = z.infer<typeof VerifiedState>

export const VaultAccess = z.enum(['edit', 'view'])
export type VaultAccess = z.infer<typeof VaultAccess>

const NamedVault = z.object({ vaultId: z.string(), name: z.string().nullable() })
const VaultKeyVersion = z.object({ vaultId: z.string(), k: z.int() })
const KeyIdentity = z.object({ safetyNumber: z.string(), fingerprint: z.string() })

export const TeamTrustMemberView = z.object({
  userId: z.string(),
  role: z.enum(['owner', 'admin', 'member']),
  /** Whether the member is in the signed statement. */
  confirmed: z.boolean(),
  confirmedBy: z.string().optional(),
  fingerprint: z.string().nullable(),
  safetyNumber: z.string().nullable(),
  verified: VerifiedState,
  /**
   * The server returns a different key than the signed one. Nothing is encrypted for the member until the new key is
   * verified.
   */
  keyChanged: KeyIdentity.optional(),
  roleId: z.string().optional(),
})
export type TeamTrustMemberView = z.infer<typeof TeamTrustMemberView>

export const TeamRoleView = z.object({ roleId: z.string(), name: z.string(), perms: z.array(z.string()) })
export type TeamRoleView = z.infer<typeof TeamRoleView>

export const TeamGovernanceView = z.object({
  adminsMayDeleteVaults: z.boolean(),
  /** Whether the owner must approve the deletion of vaults, and the relaxation of policies. */
  deleteApproval: z.boolean(),
  relaxApproval: z.boolean(),
  relaxDelayMinutes: z.int().min(0),
})
export type TeamGovernanceView = z.infer<typeof TeamGovernanceView>

const TeamSignedVaultView = z.object({
  vaultId: z.string(),
  keyVersion: z.int(),
  /** How many of its key versions the statement commits to. */
  commitments: z.int(),
  access: z.array(z.object({ userId: z.string(), permission: VaultAccess, expiresAt: z.int().optional() })),
  logging: z.boolean(),
  createdBy: z.string().optional(),
})
export type TeamSignedVaultView = z.infer<typeof TeamSignedVaultView>

const TeamDeletedVaultView = z.object({
  vaultId: z.string(),
  epoch: z.int(),
  signedBy: z.string(),
  /** Known on the device that deleted it. */
  name: z.string().optional(),
  /** Until this time, the owner can restore the vault. */
  purgeAfter: z.int().optional(),
  purgedAt: z.int().optional(),
})
export type TeamDeletedVaultView = z.infer<typeof TeamDeletedVaultView>

/** Fields for the owner of a team that the server lists. */
const ownerFields = {
  /**
   * Vaults that are on the server and this device, but not in the signed statement. They stay closed until they are
   * added.
   */
  unsignedVaults: z.array(NamedVault).optional(),
  /** The number of members whose access was left out by a migration and can be restored. */
  restorable: z.int().optional(),
  /** Vaults whose key is still known to somebody without access. */
  rotationDue: z.array(z.string()).optional(),
  /** Whether some signed access has an expiry time, which old versions of the application do not support. */
  endsSigned: z.boolean().optional(),
  /** Vaults in the signed statement that the server no longer lists. */
  missingVaults: z.array(z.object({ vaultId: z.string(), since: z.number() })).optional(),
  missingMembers: z
    .array(TeamTrustMemberView.extend({ since: z.number(), name: z.string().nullable().optional() }))
    .optional(),
}

/** Fields of teams with version 3 statements. */
const signedStateFields = {
  version: z.int().optional(),
  /** The version of the rules for allowed changes. */
  authz: z.int().optional(),
  catalogue: z.int().optional(),
  /** Whether this account may sign changes. */
  signer: z.boolean().optional(),
  /** Another device of the owner has signed with newer rules than this one knows, so this device cannot sign. */
  updateRequired: z.boolean().optional(),
  /** Statements that this device refused and a later one replaced. */
  overruled: z.array(z.object({ epoch: z.int(), signerId: z.string(), code: z.string() })).optional(),
  badEnvelopes: z.array(VaultKeyVersion.extend({ senderId: z.string() })).optional(),
  keyMissing: z.array(VaultKeyVersion).optional(),
  /** The server's statements do not lead to the one on this device. */
  splitView: z.boolean().optional(),
  /**
   * Whether this device meets each security requirement, by policy key. If one is false, the team's vaults stay closed.
   */
  deviceGates: z.record(z.string(), z.boolean()).optional(),
  serverMismatch: z.boolean().optional(),
  behind: z.boolean().optional(),
  /** Vaults that an admin deleted, and that the owner can restore from this device. */
  deletedCopies: z
    .array(NamedVault.extend({ deletedBy: z.string(), at: z.number(), purgeAfter: z.number() }))
    .optional(),
  myPerms: z.array(z.string()).optional(),
  roles: z.array(TeamRoleView).optional(),
  governance: TeamGovernanceView.optional(),
  policy: z.array(PolicyItemView).optional(),
  vaults: z.array(TeamSignedVaultView).optional(),
  deletedVaults: z.array(TeamDeletedVaultView).optional(),
  /** The signed state is close to the size at which nothing more can be signed. */
  sizeWarning: z.object({ percent: z.int(), bytes: z.int(), cause: z.literal('deletedVaults').nullable() }).optional(),
}

/** A team, with what this device trusts about it. */
export const TeamTrustView = z.object({
  teamId: z.string(),
  state: z.enum(['pending', 'trusted', 'legacy', 'blocked']),
  /** Whether this device has a verified statement. */
  secured: z.boolean(),
  /** Accepted automatically, because the team was in use before teams had statements. */
  migrated: z.boolean(),
  epoch: z.int().nullable(),
  name: z.string().nullable(),
  ownerId: z.string(),
  owner: TeamTrustMemberView.nullable(),
  members: z.array(TeamTrustMemberView),
  /** The names of people who are no longer in the team, by user id. */
  formerNames: z.record(z.string(), z.string()).optional(),
  pendingVaults: z.array(NamedVault),
  /** The latest reason for refusing the team's data. */
  problem: z.object({ code: z.string(), at: z.number(), epoch: z.int().optional() }).nullable(),
  /** The owner has signed with a new key. */
  keyChange: KeyIdentity.extend({ userId: z.string(), previousSafetyNumber: z.string() }).nullable(),
  ownerChanged: z.object({ previousOwnerId: z.string() }).nullable(),
  /** Vaults that the server gives this account, but the signed statement does not yet. */
  awaitingAccess: z.array(NamedVault).optional(),
  /** The new key that the person has rejected. */
  keptOldKey: KeyIdentity.optional(),
  mine: z.boolean(),
  /** The server no longer lists the team. */
  gone: z.boolean().optional(),
  /** For a team that is gone: the server has only lost it, and its vaults stay in use. */
  lost: z.boolean().optional(),
  /** For a team that is gone: its vaults on this device that may be saved in a backup. */
  savableVaults: z.array(z.string()).optional(),
  ...ownerFields,
  ...signedStateFields,
})
export type TeamTrustView = z.infer<typeof TeamTrustView>

/** A preview of what moving a team to version 3 statements would sign. */
export const TeamUpgradePreflightView = z.object({
  /** Key versions that nobody can decrypt any more. */
  lostVersions: z.array(VaultKeyVersion),
  bytes: z.int(),
  withinCap: z.boolean(),
  require2fa: z.boolean(),
  /** The person's own devices that may run a version which cannot read the new statements. */
  devicesNotReportingE1: z.array(
    z.object({ deviceId: z.string(), name: z.string(), appVersion: z.string().nullable() }),
  ),
  server: z.object({ v3: z.boolean() }),
  authz: z.array(z.int()),
  catalogue: z.int(),
})
export type TeamUpgradePreflightView = z.infer<typeof TeamUpgradePreflightView>

/** An entry of the signed state before and after a change. */
export const TeamChangeLine = z.object({
  path: z.string(),
  before: z.string().optional(),
  after: z.string().optional(),
})
export type TeamChangeLine = z.infer<typeof TeamChangeLine>

/** The fingerprint of a member's public keys. */
const Fingerprint = z.string().regex(/^[0-9a-f]{64}$/)

const proposed = <Kind extends string, Fields extends z.ZodRawShape>(kind: Kind, fields: Fields) =>
  z.object({ kind: z.literal(kind), op: z.object(fields) })

/** A change that a member proposes and the owner signs. */
export const ProposalOpInput = z.discriminatedUnion('kind', [
  proposed('members.invite', { userId: z.string(), fp: Fingerprint }),
  proposed('members.remove', { userId: z.string() }),
  proposed('vaults.create', { vaultId: z.string() }),
  proposed('vaults.share', {
    vaultId: z.string(),
    userId: z.string(),
    permission: VaultAccess,
    expiresAt: z.int().min(1).optional(),
  }),
  proposed('vaults.revoke', { vaultId: z.string(), userId: z.string() }),
  proposed('vaults.rotate', { vaultId: z.string() }),
  proposed('vaults.delete', { vaultId: z.string() }),
  proposed('policies.set', {
    key: z.string(),
    value: PolicyValue,
    mode: AppliedPolicyMode,
    reason: z.string().optional(),
  }),
  proposed('policies.remove', { key: z.string() }),
])
export type ProposalOpInput = z.infer<typeof ProposalOpInput>

export const TeamProposalView = z.object({
  proposalId: z.string(),
  teamId: z.string(),
  proposer: z.string(),
  kind: z.string(),
  change: ProposalOpInput,
  /** Of the key with which somebody would become a member. */
  safetyNumber: z.string().optional(),
  baseEpoch: z.int(),
  createdAt: z.int(),
  expiresAt: z.int(),
  /** Whether accepting the proposal relaxes a policy in the owner's name. */
  relaxation: z.boolean(),
  changes: z.array(TeamChangeLine),
  /** The error code that says why it cannot be accepted. */
  problem: z.string().nullable(),
})
export type TeamProposalView = z.infer<typeof TeamProposalView>

/** A member whose access was left out by a migration on this device. */
export const RestoreAccessCandidate = z.object({
  userId: z.string(),
  fingerprint: z.string(),
  safetyNumber: z.string(),
  verified: VerifiedState,
  confirmed: z.boolean(),
  vaults: z.array(NamedVault.extend({ permission: VaultAccess, expiresAt: z.number().optional() })),
})
export type RestoreAccessCandidate = z.infer<typeof RestoreAccessCandidate>

/** A member whose access is to be restored, exactly as the candidate was shown. */
export const RestoreAccessChoice = z.object({
  userId: z.string(),
  fingerprint: Fingerprint,
  vaults: z.array(z.object({ vaultId: z.string(), permission: VaultAccess })),
})
export type RestoreAccessChoice = z.infer<typeof RestoreAccessChoice>

/** A shared password or key that a member can read. */
export const KnownCredential = z.object({ vault: z.string(), name: z.string(), isKey: z.boolean() })
export type KnownCredential = z.infer<typeof KnownCredential>

/** An account that a vault's next key is sealed for. */
export const RotationRecipient = z.object({
  userId: z.string(),
  safetyNumber: z.string().nullable(),
  /** Whether the key comes from the signed statement, and not from the server. */
  signed: z.boolean(),
  /** The key has changed. The rotation cannot start until the new one is verified. */
  keyChanged: z.boolean(),
})
export type RotationRecipient = z.infer<typeof RotationRecipient>
