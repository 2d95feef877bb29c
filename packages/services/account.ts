/*
 * Gives a profile one lasting object for its account, whatever happens to the port behind it.
 * Route names become functions that look the port up when they are called, so it can be replaced
 * or go away between two calls. A few methods are written out instead, to check new passwords or
 * to run the profile's hooks: `onSignedIn` after the port has answered, `onSignedOut` after the
 * server was told. Without a port, calls that need one reject with `LOCAL_ONLY`, while the status,
 * `available` and the KDF floor still have an answer.
 */
import { assertNewPassword } from '#core-model/account/account-password'
import type { AccountStatus } from '#core-model/account/account-records'
import type { VaultPermission } from '#core-model/records/entities'
import { VelmarchError } from '#core-model/errors'
import { createLogger } from '#core-model/logger'
import type { DevicePolicies } from '#core-model/policy/policy-catalogue'
import type { DeviceView } from '#contract/api/account'
import type { TeamView } from '#contract/api/teams'
import { KDF_FLOOR, type KdfCost } from '#crypto/kdf'

const logger = createLogger('core-services.account')

/** What the account answers itself: routes of its server, and what this device knows and signs of its teams. */
export const ROUTE_METHODS = [
  'health.get',
  'auth.prelogin',
  'auth.signup',
  'auth.login',
  'auth.logout',
  'account.get',
  'account.patch',
  'account.password',
  'account.reset',
  'account.twoFactor.setup',
  'account.twoFactor.enable',
  'account.twoFactor.disable',
  'account.delete',
  'account.restore',
  'account.email.verify.start',
  'account.email.verify',
  'devices.list',
  'devices.revoke',
  'devices.currentSshKeys.put',
  'devices.handleKeys.get',
  'users.keys.get',
  'vaults.list',
  'vaults.create',
  'vaults.update',
  'vaults.delete',
  'vaults.members.list',
  'vaults.members.revoke',
  'logs.chunks.put',
  'logs.chunks.get',
  'logs.delete',
  'teams.create',
  'teams.list',
  'teams.get',
  'teams.delete',
  'teams.deleted',
  'teams.update',
  'teams.invites.create',
  'invites.accept',
  'teams.members.remove',
  'teams.transfer',
  'teams.transfer.cancel',
  'teams.transfer.decline',
  'teams.transfer.accept',
  'teams.audit.get',
  'ai.complete',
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
] as const
/**
 * Adding a name to the list makes it a required method of `AccountPort` and a forwarded function
 * at once.
 */
type RouteMethod = (typeof ROUTE_METHODS)[number]

interface Credentials {
  serverUrl: string
  email: string
  password: string
}

/** The account as account sync provides it. A method gets its own type here when something first calls it. */
export interface AccountPort extends Record<RouteMethod, (...args: never[]) => Promise<unknown>> {
  status(): Promise<AccountStatus>
  signup(input: Credentials & { name: string }): Promise<AccountStatus>
  login(input: Credentials & { totp?: string; recoveryCode?: string; passkeyTicket?: string }): Promise<AccountStatus>
  unlock(password: string): Promise<unknown>
  changePassword(oldPassword: string, newPassword: string): Promise<unknown>
  resetAccount(currentPassword?: string): Promise<unknown>
  shareVault(vaultId: string, userId: string, permission: VaultPermission, expiresAt?: number | null): Promise<unknown>
  rotateVault(vaultId: string): Promise<unknown>
  /** The weakest key derivation that it accepts. */
  kdfFloor?(): KdfCost
  'auth.logout'(): Promise<unknown>
  'devices.list'(): Promise<DeviceView[]>
  'teams.list'(): Promise<TeamView[]>
  'vaults.update'(vault: { id: string }, change: { loggingEnabled: boolean }): Promise<unknown>
  devicePolicies(): Promise<DevicePolicies>
}

interface Profile {
  /** Null in a profile without account sync. */
  port: () => AccountPort | null
  /**
   * Awaited before sign-up, login or unlock settles: if it fails, the call rejects although the
   * port has already succeeded.
   */
  onSignedIn: () => unknown
  /**
   * Awaited by `logout`, also when the server could not be told.
   */
  onSignedOut: () => unknown
}

export type AccountService = ReturnType<typeof createAccountService>

/** The profile's one way to its account. Without account sync, whatever needs an account is refused. */
export function createAccountService({ port: currentPort, onSignedIn, onSignedOut }: Profile) {
  // Looked up for each call and not kept, because the account link creates a new port when an
  // account ends.
  const port = () => {
    const account = currentPort()
    if (!account) throw new VelmarchError('LOCAL_ONLY', 'No sync server configured (local-only mode)')
    return account
  }
  // Being async, the wrapper turns the error of `port()` into a rejection. `Reflect.apply` passes
  // the port as `this`, which a call through a detached function would lose.
  const routes = ROUTE_METHODS.map((name) => [
    name,
    async (...args: unknown[]) => Reflect.apply(port()[name], port(), args),
  ])
  // The annotation alone gives these functions their types: `Object.fromEntries` returns `any`
  // here, so the compiler does not compare the two.
  const forwarded: Pick<AccountPort, RouteMethod> = Object.fromEntries(routes)
  // A status with another mode than `account` is returned without running the hook.
  const afterSignIn = async (status: AccountStatus) => {
    if (status.mode === 'account') await onSignedIn()
    return status
  }

  // The spread routes `auth.signup`, `auth.login` and `auth.logout` go straight to the port. Only
  // `signup`, `login` and `logout` below add the hooks.
  return {
    ...forwarded,
    // As a getter it follows the port. Spreading this object into another would freeze the value;
    // assigning onto it, as the account link does, keeps it live.
    get available() {
      return currentPort() !== null
    },
    // Falls back to `KDF_FLOOR` both without a port and with a port that has no floor of its own.
    kdfFloor: () => currentPort()?.kdfFloor?.() ?? KDF_FLOOR,
    status: async (): Promise<AccountStatus> => (await currentPort()?.status()) ?? { mode: 'local', locked: false },
    signup: async (input: Parameters<AccountPort['signup']>[0]) => {
      // Comes before the port is used, so a password refused here is never sent.
      assertNewPassword(input.password)
      return afterSignIn(await port().signup(input))
    },
    login: async (input: Parameters<AccountPort['login']>[0]) => afterSignIn(await port().login(input)),
    // The hook runs without looking at a status. Sync may be running already, which `startSync` of
    // the account link tolerates.
    unlock: async (password: string) => {
      await port().unlock(password)
      await onSignedIn()
    },
    changePassword: async (oldPassword: string, newPassword: string) => {
      // Only the new password has to meet the rules; the old one is passed on as it is.
      assertNewPassword(newPassword)
      await port().changePassword(oldPassword, newPassword)
    },
    resetAccount: async (currentPassword?: string) => port().resetAccount(currentPassword),
    shareVault: async (...share: Parameters<AccountPort['shareVault']>) => port().shareVault(...share),
    rotateVault: async (vaultId: string) => port().rotateVault(vaultId),
    /** The account ends on this device whether or not the server hears of it. */
    logout: async () => {
      // Throws without a port, so `onSignedOut` does not run when there is no account to leave.
      const account = port()
      await account['auth.logout']().catch((error: unknown) => {
        logger.warn('server logout failed; wiping locally anyway', { error })
      })
      // Must come after the server call, because this hook stops the port and replaces it.
      await onSignedOut()
    },
  }
}
