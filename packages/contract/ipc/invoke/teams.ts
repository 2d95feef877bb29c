import { z } from 'zod'
import { Id } from '#core-model/base'
import { Vault } from '#core-model/records/entities'
import { DevicePolicies, PolicyItemInput, PolicyLockView } from '#core-model/policy/policy-catalogue'
import { ReportId, TeamReport } from '#core-model/account/team-reports'
import {
  KnownCredential,
  ProposalOpInput,
  RestoreAccessCandidate,
  RestoreAccessChoice,
  RotationRecipient,
  TeamGovernanceView,
  TeamProposalView,
  TeamRoleView,
  TeamTrustView,
  TeamUpgradePreflightView,
  VaultAccess,
} from '#core-model/account/team-views'
import { TeamChainStatus } from '../../api/team-chain.ts'
import {
  AuditEventView,
  AuditExportFormat,
  CreateInviteResponse,
  DigestFrequency,
  GetTeamAuditQuery,
  InviteView,
  MAX_DATE_MS,
  PutTeamSamlBody,
  TeamDigestView,
  TeamSamlView,
  TeamView,
} from '../../api/teams.ts'
import { DeletedVaultView, VaultMemberView } from '../../api/vaults.ts'
import { IpcErrorData } from '../envelope.ts'
import { EpochMs } from '../../api/values.ts'
import { type InvokeTable, Nothing, UInt } from '../conventions.ts'
import { ReportDocument } from '../views/report-document.ts'

const OneTeam = z.object({ teamId: Id })
const OneVault = z.object({ vaultId: Id })
const OneMember = OneTeam.extend({ userId: Id })
/** The fingerprint of the key that the person compared. */
const { fingerprint } = RestoreAccessChoice.shape
const name = z.string()
const path = z.string().min(1)
const Written = z.object({ bytes: UInt })
const time = EpochMs.max(MAX_DATE_MS).optional()

/** Teams and their signed state: members, roles, vaults and policies. */
export const teamInvokes = {
  'teams.list': { in: Nothing, out: z.array(TeamView) },
  'teams.create': { in: z.object({ name }), out: TeamView },
  'teams.update': {
    in: OneTeam.extend({
      name: name.optional(),
      require2fa: z.boolean().optional(),
      recordSessions: z.boolean().optional(),
    }),
    out: TeamView,
  },
  /** The team's name is a confirmation. */
  'teams.delete': { in: OneTeam.extend({ name }), out: Nothing },
  'teams.transfer': {
    in: OneTeam.extend({ toUserId: Id, leaveAfterTransfer: z.boolean().optional() }),
    out: Nothing,
  },
  'teams.transfer.accept': { in: OneTeam, out: TeamView },
  'teams.transfer.cancel': { in: OneTeam, out: TeamView },
  'teams.transfer.decline': { in: OneTeam, out: Nothing },

  'teams.invite': {
    in: OneTeam.extend({ email: z.string() }),
    out: CreateInviteResponse,
  },
  'teams.invites': { in: OneTeam, out: z.array(InviteView) },
  'teams.withdrawInvite': { in: OneTeam.extend({ email: z.string() }), out: Nothing },
  'teams.accept': { in: z.object({ token: z.string().min(1) }), out: TeamView },
  /**
   * `mode` determines what happens to the member's account. With `rotatesKeys`, every vault of the team whose key somebody
   * has lost gets a new one. Vaults for which that fails stay marked, and the member is removed all the same.
   */
  'teams.removeMember': {
    in: OneMember.extend({ mode: z.enum(['convert', 'delete']), rotatesKeys: z.boolean().optional() }),
    out: z.object({ rotated: UInt, errors: z.array(IpcErrorData) }).optional(),
  },
  /** What a member goes on knowing after being removed, as far as this account can tell. */
  'teams.knownCredentials': { in: OneMember, out: z.array(KnownCredential) },
  'teams.setRole': {
    in: OneMember.extend({ role: z.enum(['admin', 'member']), roleId: z.string().optional() }),
    out: Nothing,
  },
  'teams.roles.set': { in: OneTeam.extend({ roles: z.array(TeamRoleView) }), out: Nothing },
  'teams.governance.set': { in: OneTeam.extend({ governance: TeamGovernanceView }), out: Nothing },

  'teams.vaultMembers': { in: OneVault, out: z.array(VaultMemberView) },
  'teams.setVaultMember': {
    in: OneVault.extend({
      userId: Id,
      /** Null revokes the access. */
      permission: VaultAccess.nullable(),
      /** Null or undefined means no expiry; "keep" leaves the expiry time as it is. */
      expiresAt: z
        .union([EpochMs, z.literal('keep')])
        .nullable()
        .optional(),
    }),
    out: Nothing,
  },
  'teams.createVault': { in: OneTeam.extend({ name }), out: Vault },
  'teams.rotationRecipients': { in: OneVault, out: z.array(RotationRecipient) },
  'teams.rotate': { in: OneVault, out: Nothing },
  /** Also prevents writing with the current key version. */
  'teams.vaults.rotateNow': { in: OneVault, out: Nothing },
  /** `proposed` means that the owner has to decide. */
  'teams.vaults.delete': { in: OneVault, out: z.object({ proposed: z.boolean() }) },
  'teams.vaults.deleted': { in: OneTeam, out: z.array(DeletedVaultView) },
  'teams.vaults.restore': { in: OneTeam.extend({ vaultId: Id }), out: Nothing },
  'teams.vaults.restoreFromCopy': { in: OneTeam.extend({ vaultId: Id, name }), out: Id },

  'teams.trust': { in: Nothing, out: z.array(TeamTrustView) },
  /** `shown` is the owner that the person saw. If the owner is now a different one, the team is not accepted. */
  'teams.acceptTeam': {
    in: OneTeam.extend({ shown: z.object({ ownerId: Id, fingerprint: fingerprint.nullable() }).optional() }),
    out: Nothing,
  },
  'teams.acceptVault': { in: OneVault, out: Nothing },
  'teams.forget': { in: OneTeam, out: Nothing },
  'teams.verifyMember': { in: z.object({ userId: Id, fingerprint }), out: Nothing },
  /** Nothing is signed if the member now has another key than the one that the person saw. */
  'teams.confirmMember': { in: OneMember.extend({ fingerprint: fingerprint.optional() }), out: Nothing },
  'teams.acceptMemberKey': { in: OneMember.extend({ fingerprint }), out: Nothing },
  'teams.acceptOwnerKey': { in: OneTeam.extend({ fingerprint }), out: Nothing },
  'teams.keepOwnerKey': { in: OneTeam, out: Nothing },
  'teams.compareOwnerKeyAgain': { in: OneTeam.extend({ fingerprint }), out: Nothing },
  'teams.signMemberOut': { in: OneMember, out: Nothing },
  'teams.signVaultIn': { in: OneVault, out: Nothing },
  'teams.signVaultOut': { in: OneVault, out: Nothing },
  'teams.restoreCandidates': { in: OneTeam, out: z.array(RestoreAccessCandidate) },
  'teams.restoreAccess': { in: OneTeam.extend({ members: z.array(RestoreAccessChoice) }), out: Nothing },

  'teams.upgrade.preflight': { in: OneTeam, out: TeamUpgradePreflightView },
  'teams.upgrade': {
    in: OneTeam.extend({
      authz: z.literal([1, 2]).optional(),
      closeLost: z.boolean(),
      policy: z.array(PolicyItemInput),
    }),
    out: Nothing,
  },
  'teams.chain': { in: OneTeam, out: TeamChainStatus },
  'teams.checkpoint': { in: OneTeam, out: z.boolean() },
  /** `e0` is the epoch of the statement to continue from. If omitted, it is the newest one that the owner signed. */
  'teams.supersede': { in: OneTeam.extend({ e0: z.int().min(1).optional() }), out: Nothing },
  'teams.proposals': { in: OneTeam, out: z.array(TeamProposalView) },
  'teams.proposals.propose': { in: OneTeam.extend({ op: ProposalOpInput }), out: z.object({ proposalId: z.string() }) },
  'teams.proposals.resolve': {
    in: OneTeam.extend({ proposalId: z.string(), accept: z.boolean() }),
    out: Nothing,
  },

  'teams.policy.set': {
    in: OneTeam.extend({
      ...PolicyItemInput.shape,
      /** Null removes the policy, and needs no mode. */
      value: PolicyItemInput.shape.value.nullable(),
      mode: PolicyItemInput.shape.mode.optional(),
    }),
    out: Nothing,
  },
  'teams.policy.cancelRelaxation': { in: OneTeam.extend({ key: z.string() }), out: Nothing },
  'teams.policy.revert': { in: OneTeam.extend({ key: z.string() }), out: Nothing },
  'policy.device': { in: Nothing, out: DevicePolicies },
  'policy.locks': { in: Nothing, out: z.array(PolicyLockView) },

  'teams.reports': { in: OneTeam.extend({ ids: z.array(ReportId).optional() }), out: z.array(TeamReport) },
  'teams.reports.exportCsv': { in: OneTeam.extend({ report: ReportId, path, csv: z.string() }), out: Written },
  'teams.reports.exportPdf': { in: OneTeam.extend({ report: ReportId, path, document: ReportDocument }), out: Written },
  'teams.audit': {
    in: OneTeam.extend(GetTeamAuditQuery.shape),
    out: z.object({ events: z.array(AuditEventView) }),
  },
  'teams.audit.export': {
    in: OneTeam.extend({
      format: AuditExportFormat,
      from: time,
      to: time,
      types: z.array(z.string()).optional(),
      path,
    }),
    out: Written,
  },
  'teams.digest.get': { in: OneTeam, out: TeamDigestView },
  'teams.digest.set': { in: OneTeam.extend({ frequency: DigestFrequency }), out: TeamDigestView },
  'teams.saml.get': { in: OneTeam, out: TeamSamlView },
  'teams.saml.set': { in: OneTeam.extend(PutTeamSamlBody.shape), out: TeamSamlView },
  'teams.saml.remove': { in: OneTeam, out: TeamSamlView },
  'teams.saml.fetchMetadata': { in: z.object({ url: z.string() }), out: z.object({ xml: z.string() }) },
} satisfies InvokeTable
