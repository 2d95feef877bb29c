import { z } from 'zod'
import { AppliedPolicyMode, PolicyItemView, PolicyValue } from '../policy/policy-catalogue.ts'

/** Whether this device verified a member's very key, no key of theirs, or another one. */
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
  /** In the list that the team's owner or a signer signed. */
  confirmed: z.boolean(),
  confirmedBy: z.string().optional(),
  fingerprint: z.string().nullable(),
  safetyNumber: z.string().nullable(),
  verified: VerifiedState,
  /** The server lists another key than the signed one: nothing is sealed to the member until it is verified. */
  keyChanged: KeyIdentity.optional(),
  roleId: z.string().optional(),
})
export type TeamTrustMemberView = z.infer<typeof TeamTrustMemberView>

export const TeamRoleView = z.object({ roleId: z.string(), name: z.string(), perms: z.array(z.string()) })
export type TeamRoleView = z.infer<typeof TeamRoleView>

export const TeamGovernanceView = z.object({
  adminsMayDeleteVaults: z.boolean(),
  /** The owner must approve a vault's deletion, and a policy's relaxation. */
  deleteApproval: z.boolean(),
  relaxApproval: z.boolean(),
  relaxDelayMinutes: z.int().min(0),
})
export type TeamGovernanceView = z.infer<typeof TeamGovernanceView>

const TeamSignedVaultView = z.object({
  vaultId: z.string(),
  keyVersion: z.int(),
  /** How many of its key versions the team has committed to. */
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
  /** Known where it was deleted. */
  name: z.string().optional(),
  /** The owner may restore it until then. */
  purgeAfter: z.int().optional(),
  purgedAt: z.int().optional(),
})
export type TeamDeletedVaultView = z.infer<typeof TeamDeletedVaultView>

/** What only the owner of a team that the server lists is told. */
const ownerFields = {
  /** On the server and here, but not in the signed list: closed until added. */
  unsignedVaults: z.array(NamedVault).optional(),
  /** How many members may still get back access that a migration left out. */
  restorable: z.int().optional(),
  /** Vaults to which somebody whose access ended still holds the key. */
  rotationDue: z.array(z.string()).optional(),
  /** Some signed access has an end, which old versions of the application refuse. */
  endsSigned: z.boolean().optional(),
  /** In the signed list, but no longer listed by the server. */
  missingVaults: z.array(z.object({ vaultId: z.string(), since: z.number() })).optional(),
  missingMembers: z
    .array(TeamTrustMemberView.extend({ since: z.number(), name: z.string().nullable().optional() }))
    .optional(),
}

/** What only a team on the third version of signed statements has. */
const signedStateFields = {
  version: z.int().optional(),
  /** The set of rules by which changes are allowed. */
  authz: z.int().optional(),
  catalogue: z.int().optional(),
  /** This account may sign changes. */
  signer: z.boolean().optional(),
  /** Another device of the owner signed with newer rules than this one knows, so it signs nothing. */
  updateRequired: z.boolean().optional(),
  /** Statements that this device refused and that a later one passed. */
  overruled: z.array(z.object({ epoch: z.int(), signerId: z.string(), code: z.string() })).optional(),
  badEnvelopes: z.array(VaultKeyVersion.extend({ senderId: z.string() })).optional(),
  keyMissing: z.array(VaultKeyVersion).optional(),
  /** The server's statements do not lead to the one this device holds. */
  splitView: z.boolean().optional(),
  /** By policy key, whether this device meets it; false keeps the team's vaults closed. */
  deviceGates: z.record(z.string(), z.boolean()).optional(),
  serverMismatch: z.boolean().optional(),
  behind: z.boolean().optional(),
  /** Vaults that an admin deleted and the owner can restore from here. */
  deletedCopies: z
    .array(NamedVault.extend({ deletedBy: z.string(), at: z.number(), purgeAfter: z.number() }))
    .optional(),
  myPerms: z.array(z.string()).optional(),
  roles: z.array(TeamRoleView).optional(),
  governance: TeamGovernanceView.optional(),
  policy: z.array(PolicyItemView).optional(),
  vaults: z.array(TeamSignedVaultView).optional(),
  deletedVaults: z.array(TeamDeletedVaultView).optional(),
  /** The signed state nears the size at which nothing more can be signed. */
  sizeWarning: z.object({ percent: z.int(), bytes: z.int(), cause: z.literal('deletedVaults').nullable() }).optional(),
}

/** A team as this device trusts it. */
export const TeamTrustView = z.object({
  teamId: z.string(),
  state: z.enum(['pending', 'trusted', 'legacy', 'blocked']),
  /** This device holds a verified signed list. */
  secured: z.boolean(),
  /** Accepted only because it was in use before teams were signed. */
  migrated: z.boolean(),
  epoch: z.int().nullable(),
  name: z.string().nullable(),
  ownerId: z.string(),
  owner: TeamTrustMemberView.nullable(),
  members: z.array(TeamTrustMemberView),
  pendingVaults: z.array(NamedVault),
  /** The last refusal. */
  problem: z.object({ code: z.string(), at: z.number(), epoch: z.int().optional() }).nullable(),
  /** The owner signed with a new key. */
  keyChange: KeyIdentity.extend({ userId: z.string(), previousSafetyNumber: z.string() }).nullable(),
  ownerChanged: z.object({ previousOwnerId: z.string() }).nullable(),
  /** Vaults that the server gives this account and the signed list does not give it yet. */
  awaitingAccess: z.array(NamedVault).optional(),
  /** The new key that the person refused. */
  keptOldKey: KeyIdentity.optional(),
  mine: z.boolean(),
  /** The server no longer lists it. */
  gone: z.boolean().optional(),
  ...ownerFields,
  ...signedStateFields,
})
export type TeamTrustView = z.infer<typeof TeamTrustView>

/** What moving a team to the third version of signed statements would sign. */
export const TeamUpgradePreflightView = z.object({
  /** Key versions that nobody can read again. */
  lostVersions: z.array(VaultKeyVersion),
  bytes: z.int(),
  withinCap: z.boolean(),
  require2fa: z.boolean(),
  /** Own devices that may run a version which cannot read the new statements. */
  devicesNotReportingE1: z.array(
    z.object({ deviceId: z.string(), name: z.string(), appVersion: z.string().nullable() }),
  ),
  server: z.object({ v3: z.boolean() }),
  authz: z.array(z.int()),
  catalogue: z.int(),
})
export type TeamUpgradePreflightView = z.infer<typeof TeamUpgradePreflightView>

/** One entry of the signed state as it was and as it would be. */
export const TeamChangeLine = z.object({
  path: z.string(),
  before: z.string().optional(),
  after: z.string().optional(),
})
export type TeamChangeLine = z.infer<typeof TeamChangeLine>

/** Of a member's public keys. */
const Fingerprint = z.string().regex(/^[0-9a-f]{64}$/)

const proposed = <Kind extends string, Fields extends z.ZodRawShape>(kind: Kind, fields: Fields) =>
  z.object({ kind: z.literal(kind), op: z.object(fields) })

/** A change that a signer proposes and the owner signs. */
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
  baseEpoch: z.int(),
  createdAt: z.int(),
  expiresAt: z.int(),
  /** Accepting it relaxes a policy, in the owner's name. */
  relaxation: z.boolean(),
  changes: z.array(TeamChangeLine),
  /** The code that says why it cannot be accepted. */
  problem: z.string().nullable(),
})
export type TeamProposalView = z.infer<typeof TeamProposalView>

/** A member whose access a migration on this device left out. */
export const RestoreAccessCandidate = z.object({
  userId: z.string(),
  fingerprint: z.string(),
  safetyNumber: z.string(),
  verified: VerifiedState,
  confirmed: z.boolean(),
  vaults: z.array(NamedVault.extend({ permission: VaultAccess, expiresAt: z.number().optional() })),
})
export type RestoreAccessCandidate = z.infer<typeof RestoreAccessCandidate>

/** A member to restore, exactly as the candidate was shown. */
export const RestoreAccessChoice = z.object({
  userId: z.string(),
  fingerprint: Fingerprint,
  vaults: z.array(z.object({ vaultId: z.string(), permission: VaultAccess })),
})
export type RestoreAccessChoice = z.infer<typeof RestoreAccessChoice>

/** An account to which a vault's next key is sealed. */
export const RotationRecipient = z.object({
  userId: z.string(),
  safetyNumber: z.string().nullable(),
  /** Taken from the signed list, not from the server's. */
  signed: z.boolean(),
  /** Stops the rotation until the new key is verified. */
  keyChanged: z.boolean(),
})
export type RotationRecipient = z.infer<typeof RotationRecipient>
