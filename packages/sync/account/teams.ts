/*
 * Stands in for the team operations in a build without teams: a function is made for each listed
 * name, and it rejects with NOT_AVAILABLE.
 */
import { VelmarchError } from '#core-model/errors'
import type { AccountPort } from '#services/account'

/** Each of them signs what it changes on this device first. */
const TEAM_OPERATIONS = [
  'vaults.delete',
  'vaults.members.list',
  'vaults.members.revoke',
  'teams.create',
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
  'createTeam',
  'confirmTeamMember',
  'signTeamMemberOut',
  'setTeamMemberRole',
  'createTeamVault',
  'signTeamVaultOut',
  'shareVault',
  'rotationRecipients',
  'rotateVault',
  'rotateVaultNow',
  'deleteTeamVault',
  'deletedTeamVaults',
  'restoreDeletedTeamVault',
  'restoreTeamVaultFromCopy',
  'setTeamRoles',
  'setTeamGovernance',
  'setTeamPolicyItem',
  'cancelTeamRelaxation',
  'revertTeamRelaxation',
] as const satisfies (keyof AccountPort)[]
export type TeamOperation = (typeof TEAM_OPERATIONS)[number]

/**
 * The functions are async so that callers get a rejected promise, as from a real operation, and
 * not an exception at the call.
 */
const refusals = TEAM_OPERATIONS.map((name) => [
  name,
  async () => {
    throw new VelmarchError('NOT_AVAILABLE', 'This build has no teams')
  },
])
/**
 * Object.fromEntries gives an untyped value here. The declared type holds because its names and
 * the keys come from the same list.
 */
export const teamOperations: Pick<AccountPort, TeamOperation> = Object.fromEntries(refusals)
