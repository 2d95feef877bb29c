import { assertNewPassword } from '#core-model/account/account-password'
import type { AccountStatus } from '#core-model/account/account-records'
import type { SyncReport } from '#core-model/account/sync-records'
import type { ReportId, TeamReport } from '#core-model/account/team-reports'
import type {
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
import { internalError } from '#core-model/errors'
import type {
  AppliedPolicyMode,
  DevicePolicies,
  PolicyItemInput,
  PolicyValue,
} from '#core-model/policy/policy-catalogue'
import type { SecondFactor } from '#contract/api/account'
import type { HttpRouteId, RoutePart, RouteResponse } from '#contract/api/routes'
import type { GetSessionResponse } from '#contract/api/session'
import type { PasskeyCeremonyStart, PasskeyView } from '#contract/api/sign-in'
import type { ReportFormat, TeamChainStatus } from '#contract/api/team-chain'
import type {
  AuditExportFormat,
  DigestFrequency,
  PutTeamSamlBody,
  TeamDigestView,
  TeamSamlView,
  TeamView,
} from '#contract/api/teams'
import type { DeletedVaultView } from '#contract/api/vaults'
import { KDF_FLOOR, type KdfCost } from '#crypto/kdf'

/**
 * The operations that the account itself handles: routes of its server, and changes that this device signs for its
 * teams. `packages/sync/account` implements each under the same name.
 */
export const ROUTE_METHODS = [
  'auth.prelogin',
  'auth.logout',
  'account.get',
  'account.patch',
  'account.twoFactor.setup',
  'account.twoFactor.enable',
  'account.twoFactor.disable',
  'account.delete',
  'account.email.verify.start',
  'account.email.verify',
  'devices.list',
  'devices.revoke',
  'devices.currentSshKeys.put',
  'devices.handleKeys.get',
  'vaults.update',
  'vaults.delete',
  'vaults.members.list',
  'vaults.members.revoke',
  'teams.create',
  'teams.list',
  'teams.get',
  'teams.delete',
  'teams.deleted',
  'teams.update',
  'teams.invites.create',
  'teams.invites.list',
  'teams.invites.withdraw',
  'invites.accept',
  'teams.members.remove',
  'teams.transfer',
  'teams.transfer.cancel',
  'teams.transfer.decline',
  'teams.transfer.accept',
  'teams.audit.get',
  'ai.complete',
  'createTeam',
  'createTeamVault',
  'teamTrust',
  'acceptTeam',
  'acceptTeamVault',
  'verifyTeamMember',
  'acceptOwnerKeyChange',
  'keepOwnerKey',
  'compareOwnerKeyAgain',
  'forgetTeam',
  'signTeamVaultIn',
  'signTeamVaultOut',
  'signTeamMemberOut',
  'restoreAccessCandidates',
  'restoreTeamAccess',
  'acceptMemberKey',
  'confirmTeamMember',
  'rotationRecipients',
  'mySafetyNumber',
  'teamUpgradePreflight',
  'upgradeTeam',
  'setTeamMemberRole',
  'setTeamRoles',
  'setTeamGovernance',
  'setTeamPolicyItem',
  'cancelTeamRelaxation',
  'checkpointTeam',
  'supersedeTeam',
  'restoreDeletedTeamVault',
  'restoreTeamVaultFromCopy',
  'rotateVaultNow',
  'rotateDueVaults',
  'teamChainStatus',
  'deletedTeamVaults',
  'sessionInfo',
  'stepUp',
  'teamProposals',
  'proposeTeamChange',
  'resolveTeamProposal',
  'deleteTeamVault',
  'devicePolicies',
  'foreground',
  'revertTeamRelaxation',
  'teamReports',
  'recordReportExport',
  'exportTeamAudit',
  'teamDigest',
  'setTeamDigest',
  'teamSaml',
  'setTeamSaml',
  'removeTeamSaml',
  'passkeys',
  'startPasskeyRegistration',
  'finishPasskeyRegistration',
  'renamePasskey',
  'removePasskey',
  'recoveryStatus',
  'createRecoveryKit',
  'disableRecoveryKit',
  'syncNow',
  'unsentChanges',
  'resolveHeld',
] as const
type RouteMethod = (typeof ROUTE_METHODS)[number]

/** The arguments of a route: the parameters of its path, then its body or query. Empty records are omitted. */
type RouteArgument<Id extends HttpRouteId, Part extends 'params' | 'body'> =
  RoutePart<Id, Part> extends undefined | Record<string, never> ? [] : [RoutePart<Id, Part>]
type RouteQuery<Id extends HttpRouteId> =
  RoutePart<Id, 'query'> extends undefined ? [] : [query?: RoutePart<Id, 'query'>]
type RouteCalls = {
  [Id in RouteMethod & HttpRouteId]: (
    ...args: [...RouteArgument<Id, 'params'>, ...RouteArgument<Id, 'body'>, ...RouteQuery<Id>]
  ) => Promise<RouteResponse<Id> extends Record<string, never> ? unknown : RouteResponse<Id>>
}

interface OnServer {
  serverUrl: string
  email: string
}
interface Credentials extends OnServer {
  password: string
}
/** What can replace the code of a second factor. */
export interface SignInFactors extends SecondFactor {
  passkeyTicket?: string | undefined
}
export interface UnlockProofs extends SignInFactors {
  /** The account's address, if it was changed on another device together with the password. */
  email?: string | undefined
}
export interface Reauth extends SecondFactor {
  password: string
}

/** The account, as account sync provides it. Changes of a team are signed on this device first. */
export interface AccountPort extends RouteCalls, SignInPort, TeamPort {
  status(): Promise<AccountStatus>
  /** Downloads the chunks of a session log that are missing on this device. */
  downloadLog?(logId: string, vaultId: string, chunkCount: number): Promise<unknown>
  /** The lowest cost of the key derivation that is accepted from a server. */
  kdfFloor?(): KdfCost
  sessionInfo(): Promise<GetSessionResponse>
  stepUp(proof: Reauth | { passkeyTicket: string }): Promise<{ until: number }>

  passkeys(): Promise<PasskeyView[]>
  startPasskeyRegistration(redirectUri: string, reauth: Reauth): Promise<PasskeyCeremonyStart & { flowSecret: string }>
  finishPasskeyRegistration(result: {
    state: string
    code: string
    flowSecret: string
    name: string
  }): Promise<PasskeyView>
  renamePasskey(id: string, name: string): Promise<PasskeyView>
  removePasskey(id: string, reauth: Reauth): Promise<void>

  recoveryStatus(): Promise<RouteResponse<'account.recovery.get'>>
  /** Nothing of the kit is stored on this device. */
  createRecoveryKit(password: string): Promise<{ printable: string; text: string; createdAt: number }>
  disableRecoveryKit(password: string): Promise<void>

  syncNow(): Promise<SyncReport>
  /** Sends what it can first. Returns the names of changed items that would be lost with the vaults of teams. */
  unsentChanges(): Promise<string[]>
  /** Applies the deletions that wait for the person, or sends the items to the server again. */
  resolveHeld(choice: 'keep' | 'apply'): Promise<void>
}

interface SignInPort {
  signup(
    input: Credentials & {
      name: string
      inviteToken?: string | undefined
      replacesAccount?: boolean | undefined
    },
  ): Promise<AccountStatus>
  login(input: Credentials & SignInFactors): Promise<AccountStatus>
  ssoSignup(input: Credentials & { ssoTicket: string; name: string }): Promise<AccountStatus>
  ssoLogin(input: Credentials & SignInFactors & { ssoTicket: string }): Promise<AccountStatus>
  recoverWithKit(
    input: OnServer & SecondFactor & { recoveryKey: string; newPassword: string; ssoTicket?: string | undefined },
  ): Promise<AccountStatus>
  /** After the password was changed on another device, this is a new sign-in, which may require a second factor. */
  unlock(password: string, proofs?: UnlockProofs): Promise<void>
  changePassword(oldPassword: string, newPassword: string): Promise<void>
  resetAccount(currentPassword?: string): Promise<void>
}

interface TeamPort {
  createTeam(name: string, vaultName?: string): Promise<{ team: TeamView; vaultId: string }>
  teamTrust(): Promise<TeamTrustView[]>
  /** `shown` is the owner that the person saw when they accepted the team. */
  acceptTeam(teamId: string, shown?: { ownerId: string; fingerprint: string | null }): Promise<void>
  forgetTeam(teamId: string): Promise<void>
  acceptOwnerKeyChange(teamId: string, fingerprint: string): Promise<void>
  keepOwnerKey(teamId: string): Promise<void>
  compareOwnerKeyAgain(teamId: string, fingerprint: string): Promise<void>

  mySafetyNumber(): Promise<string | null>
  verifyTeamMember(userId: string, fingerprint: string): Promise<void>
  confirmTeamMember(teamId: string, userId: string, fingerprint?: string): Promise<void>
  acceptMemberKey(teamId: string, userId: string, fingerprint: string): Promise<void>
  signTeamMemberOut(teamId: string, userId: string): Promise<void>
  setTeamMemberRole(teamId: string, userId: string, role: 'admin' | 'member', roleId?: string): Promise<void>
  restoreAccessCandidates(teamId: string): Promise<RestoreAccessCandidate[]>
  restoreTeamAccess(teamId: string, members: RestoreAccessChoice[]): Promise<void>

  /** Returns the new vault's id. */
  createTeamVault(teamId: string, name: string): Promise<string>
  acceptTeamVault(vaultId: string): Promise<void>
  signTeamVaultIn(vaultId: string): Promise<void>
  signTeamVaultOut(vaultId: string): Promise<void>
  /** Null means no expiry; "keep" leaves the expiry time as it is. */
  shareVault(
    vaultId: string,
    userId: string,
    permission: VaultAccess,
    expiresAt?: number | 'keep' | null,
  ): Promise<void>
  rotationRecipients(vaultId: string): Promise<RotationRecipient[]>
  rotateVault(vaultId: string): Promise<void>
  /** Rotates the key of each vault of the team that somebody has lost access to. If one fails, it stays marked. */
  rotateDueVaults(teamId: string): Promise<{ rotated: number; errors: unknown[] }>
  /** Also prevents writing with the current key version. */
  rotateVaultNow(vaultId: string): Promise<void>
  /** `proposed` means that the owner has to decide. */
  deleteTeamVault(vaultId: string): Promise<{ proposed: boolean }>
  deletedTeamVaults(teamId: string): Promise<DeletedVaultView[]>
  restoreDeletedTeamVault(teamId: string, vaultId: string): Promise<void>
  /** Returns the new vault's id. */
  restoreTeamVaultFromCopy(teamId: string, vaultId: string, name: string): Promise<string>

  teamUpgradePreflight(teamId: string): Promise<TeamUpgradePreflightView>
  upgradeTeam(
    teamId: string,
    options: { authz?: 1 | 2 | undefined; closeLost: boolean; policy: PolicyItemInput[] },
  ): Promise<void>
  setTeamRoles(teamId: string, roles: TeamRoleView[]): Promise<void>
  setTeamGovernance(teamId: string, governance: TeamGovernanceView): Promise<void>
  /** A value of null removes the policy, and needs no mode. */
  setTeamPolicyItem(
    teamId: string,
    key: string,
    value: PolicyValue | null,
    mode?: AppliedPolicyMode,
    reason?: string,
  ): Promise<void>
  cancelTeamRelaxation(teamId: string, key: string): Promise<void>
  revertTeamRelaxation(teamId: string, key: string): Promise<void>
  devicePolicies(): Promise<DevicePolicies>

  teamChainStatus(teamId: string): Promise<TeamChainStatus>
  /** Returns whether this device's signature is now the newest one, from which other devices can start. */
  checkpointTeam(teamId: string): Promise<boolean>
  /** Continues from the statement with this epoch, or from the newest one that the owner signed. */
  supersedeTeam(teamId: string, epoch?: number): Promise<void>
  teamProposals(teamId: string): Promise<TeamProposalView[]>
  proposeTeamChange(teamId: string, op: ProposalOpInput): Promise<{ proposalId: string }>
  resolveTeamProposal(teamId: string, proposalId: string, accept: boolean): Promise<void>
  /** Called when a window comes to the front. Reports to the teams how this device applies their policies. */
  foreground(): Promise<void>

  teamReports(teamId: string, ids?: ReportId[]): Promise<TeamReport[]>
  recordReportExport(teamId: string, report: ReportId, format: ReportFormat): Promise<void>
  exportTeamAudit(teamId: string, query: AuditExport): Promise<ReadableStream<Uint8Array>>
  teamDigest(teamId: string): Promise<TeamDigestView>
  setTeamDigest(teamId: string, frequency: DigestFrequency): Promise<TeamDigestView>
  teamSaml(teamId: string): Promise<TeamSamlView>
  setTeamSaml(teamId: string, settings: PutTeamSamlBody): Promise<TeamSamlView>
  removeTeamSaml(teamId: string): Promise<TeamSamlView>
}

export interface AuditExport {
  format: AuditExportFormat
  from?: number | undefined
  to?: number | undefined
  types?: string[] | undefined
}

interface Profile {
  /** Null in a profile without account sync. */
  port: () => AccountPort | null
  onSignedIn: () => unknown
  onSignedOut: () => unknown
}

export type AccountService = ReturnType<typeof createAccountService>

/** The profile's access to its account. Without account sync, operations that need an account are refused. */
export function createAccountService({ port: currentPort, onSignedIn, onSignedOut }: Profile) {
  const port = () => {
    const account = currentPort()
    if (!account) throw internalError('LOCAL_ONLY', 'No sync server configured (local-only mode)')
    return account
  }
  const routes = ROUTE_METHODS.map((name) => [
    name,
    async (...args: unknown[]) => Reflect.apply(port()[name], port(), args),
  ])
  const forwarded: Pick<AccountPort, RouteMethod> = Object.fromEntries(routes)
  const afterSignIn = async (status: AccountStatus) => {
    if (status.mode === 'account') await onSignedIn()
    return status
  }

  return {
    ...forwarded,
    get available() {
      return currentPort() !== null
    },
    kdfFloor: () => currentPort()?.kdfFloor?.() ?? KDF_FLOOR,
    status: async (): Promise<AccountStatus> => (await currentPort()?.status()) ?? { mode: 'local', locked: false },
    signup: async (input: Parameters<AccountPort['signup']>[0]) => {
      assertNewPassword(input.password)
      return afterSignIn(await port().signup(input))
    },
    login: async (input: Parameters<AccountPort['login']>[0]) => afterSignIn(await port().login(input)),
    ssoSignup: async (input: Parameters<AccountPort['ssoSignup']>[0]) => afterSignIn(await port().ssoSignup(input)),
    ssoLogin: async (input: Parameters<AccountPort['ssoLogin']>[0]) => afterSignIn(await port().ssoLogin(input)),
    recoverWithKit: async (input: Parameters<AccountPort['recoverWithKit']>[0]) =>
      afterSignIn(await port().recoverWithKit(input)),
    unlock: async (password: string, proofs?: UnlockProofs) => {
      await port().unlock(password, proofs)
      await onSignedIn()
    },
    changePassword: async (oldPassword: string, newPassword: string) => {
      assertNewPassword(newPassword)
      await port().changePassword(oldPassword, newPassword)
    },
    resetAccount: async (currentPassword?: string) => port().resetAccount(currentPassword),
    shareVault: async (...share: Parameters<AccountPort['shareVault']>) => port().shareVault(...share),
    rotateVault: async (vaultId: string) => port().rotateVault(vaultId),
    /** Needs no server. If this device cannot remove the account, the person stays signed in. */
    logout: async () => {
      await port()['auth.logout']()
      await onSignedOut()
    },
  }
}
