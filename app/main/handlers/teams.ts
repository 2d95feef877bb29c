/*
 * Answers requests about teams, their members and their vaults by calling the account of the open
 * profile. A handler takes the request apart: account methods with dotted names get their ids in a
 * first object and a body in a second, the others get positional arguments. Nothing is kept here
 * between requests. A rejected account call rejects the request, except for the sync that runs in
 * the background after an invitation is accepted.
 */
import { internalError } from '#core-model/errors'
import { knownCredentials } from '#services/account/team-credentials'
import type { AppContainer } from '../container/container.ts'
import { toIpcError } from '../ipc/errors.ts'
import type { Router } from '../ipc/router.ts'

export function registerTeamHandlers(router: Router, container: AppContainer): void {
  // Read anew at each use, even twice within one handler, so registering needs no account yet and
  // no handler holds on to an earlier one.
  const account = () => container.app.account

  router.handle('teams.list', () => account()['teams.list']())
  router.handle('teams.create', async ({ name }) => (await account().createTeam(name)).team)
  // The rest pattern separates the id from the body: whatever else the request holds is passed on
  // as settings, so a new field needs no change here.
  router.handle('teams.update', ({ teamId, ...settings }) => account()['teams.update']({ id: teamId }, settings))
  // The block body drops the account's reply, so the caller gets undefined, but the await still
  // passes a failure on.
  router.handle('teams.delete', async ({ teamId, name }) => {
    await account()['teams.delete']({ id: teamId }, { name })
  })
  // An offer to transfer is either accepted, cancelled or declined. Accepting and cancelling
  // return the account's reply, while offering and declining return nothing.
  router.handle('teams.transfer', async ({ teamId, ...offer }) => {
    await account()['teams.transfer']({ id: teamId }, offer)
  })
  router.handle('teams.transfer.accept', ({ teamId }) => account()['teams.transfer.accept']({ id: teamId }))
  router.handle('teams.transfer.cancel', ({ teamId }) => account()['teams.transfer.cancel']({ id: teamId }))
  router.handle('teams.transfer.decline', async ({ teamId }) => {
    await account()['teams.transfer.decline']({ id: teamId })
  })

  router.handle('teams.invite', ({ teamId, email }) => account()['teams.invites.create']({ id: teamId }, { email }))
  router.handle('teams.invites', async ({ teamId }) => (await account()['teams.invites.list']({ id: teamId })).invites)
  // An invitation has no id of its own here: it is withdrawn by the same team and email address
  // with which it was created.
  router.handle('teams.withdrawInvite', async ({ teamId, email }) => {
    await account()['teams.invites.withdraw']({ id: teamId }, { email })
  })
  router.handle('teams.accept', async ({ token }) => {
    // This call alone decides the reply: if it rejects, no sync starts. The sync afterwards is not
    // awaited, and its failure is swallowed so that it cannot become an unhandled rejection.
    const team = await account()['invites.accept']({ token })
    // The team comes with a later run too.
    account()
      .syncNow()
      .catch(() => undefined)
    return team
  })
  router.handle('teams.removeMember', async ({ teamId, userId, mode, rotatesKeys }) => {
    await account()['teams.members.remove']({ id: teamId, userId }, { mode })
    // The member is already removed at this point. Undefined tells the caller that no rotation was
    // tried, unlike a result in which nothing was rotated.
    if (!rotatesKeys) return undefined
    const { rotated, errors } = await account().rotateDueVaults(teamId)
    // Vaults that failed do not reject the request. Their errors travel as data beside the rotated
    // ones, so each is converted here.
    return { rotated, errors: errors.map(toIpcError) }
  })
  // This answer is put together from the entities and the account, so both are handed over at the
  // time of the request.
  router.handle('teams.knownCredentials', ({ teamId, userId }) =>
    knownCredentials({ entities: container.app.entities, account: account() }, teamId, userId),
  )
  router.handle('teams.setRole', ({ teamId, userId, role, roleId }) =>
    account().setTeamMemberRole(teamId, userId, role, roleId),
  )
  router.handle('teams.roles.set', ({ teamId, roles }) => account().setTeamRoles(teamId, roles))
  router.handle('teams.governance.set', ({ teamId, governance }) => account().setTeamGovernance(teamId, governance))
  router.handle('teams.policy.set', ({ teamId, key, value, mode, reason }) =>
    account().setTeamPolicyItem(teamId, key, value, mode, reason),
  )
  router.handle('teams.policy.cancelRelaxation', ({ teamId, key }) => account().cancelTeamRelaxation(teamId, key))
  router.handle('teams.policy.revert', ({ teamId, key }) => account().revertTeamRelaxation(teamId, key))

  router.handle('teams.vaultMembers', ({ vaultId }) => account()['vaults.members.list']({ id: vaultId }))
  // Without a permission the member's access is revoked and expiresAt is ignored. With one, a
  // missing expiresAt reaches shareVault as null, because the default replaces undefined.
  router.handle('teams.setVaultMember', async ({ vaultId, userId, permission, expiresAt = null }) => {
    if (permission) await account().shareVault(vaultId, userId, permission, expiresAt)
    else await account()['vaults.members.revoke']({ id: vaultId, userId })
  })
  router.handle('teams.createVault', async ({ teamId, name }) => {
    const vaultId = await account().createTeamVault(teamId, name)
    // Creating returns only an id, so the vault is looked up in the list. The error below
    // therefore means that the list lacks it, not that creating it failed.
    const vault = (await container.app.vaults.list()).find(({ id }) => id === vaultId)
    if (!vault) throw internalError('NOT_FOUND', `Vault ${vaultId} has not been synced yet`)
    return vault
  })
  router.handle('teams.rotationRecipients', ({ vaultId }) => account().rotationRecipients(vaultId))
  router.handle('teams.rotate', ({ vaultId }) => account().rotateVault(vaultId))
  router.handle('teams.vaults.rotateNow', ({ vaultId }) => account().rotateVaultNow(vaultId))
  router.handle('teams.vaults.delete', ({ vaultId }) => account().deleteTeamVault(vaultId))
  router.handle('teams.vaults.deleted', ({ teamId }) => account().deletedTeamVaults(teamId))
  router.handle('teams.vaults.restore', ({ teamId, vaultId }) => account().restoreDeletedTeamVault(teamId, vaultId))
  router.handle('teams.vaults.restoreFromCopy', ({ teamId, vaultId, name }) =>
    account().restoreTeamVaultFromCopy(teamId, vaultId, name),
  )

  router.handle('teams.trust', () => account().teamTrust())
  router.handle('teams.acceptTeam', ({ teamId, shown }) => account().acceptTeam(teamId, shown))
  router.handle('teams.acceptVault', ({ vaultId }) => account().acceptTeamVault(vaultId))
  // Verifying takes no team id, while confirming a member and accepting a member's key apply
  // within one team. The fingerprint is passed on as it came and is not compared here.
  router.handle('teams.verifyMember', ({ userId, fingerprint }) => account().verifyTeamMember(userId, fingerprint))
  router.handle('teams.confirmMember', ({ teamId, userId, fingerprint }) =>
    account().confirmTeamMember(teamId, userId, fingerprint),
  )
  router.handle('teams.acceptMemberKey', ({ teamId, userId, fingerprint }) =>
    account().acceptMemberKey(teamId, userId, fingerprint),
  )
  router.handle('teams.signMemberOut', ({ teamId, userId }) => account().signTeamMemberOut(teamId, userId))
  router.handle('teams.signVaultIn', ({ vaultId }) => account().signTeamVaultIn(vaultId))
  router.handle('teams.signVaultOut', ({ vaultId }) => account().signTeamVaultOut(vaultId))
  router.handle('teams.restoreCandidates', ({ teamId }) => account().restoreAccessCandidates(teamId))
  router.handle('teams.restoreAccess', ({ teamId, members }) => account().restoreTeamAccess(teamId, members))
  router.handle('teams.acceptOwnerKey', ({ teamId, fingerprint }) =>
    account().acceptOwnerKeyChange(teamId, fingerprint),
  )
  router.handle('teams.keepOwnerKey', ({ teamId }) => account().keepOwnerKey(teamId))
  router.handle('teams.compareOwnerKeyAgain', ({ teamId, fingerprint }) =>
    account().compareOwnerKeyAgain(teamId, fingerprint),
  )
  router.handle('teams.forget', ({ teamId }) => account().forgetTeam(teamId))

  router.handle('teams.upgrade.preflight', ({ teamId }) => account().teamUpgradePreflight(teamId))
  // As with the settings of an update, everything except the team id is passed on as options.
  router.handle('teams.upgrade', ({ teamId, ...options }) => account().upgradeTeam(teamId, options))
  router.handle('teams.checkpoint', ({ teamId }) => account().checkpointTeam(teamId))
  router.handle('teams.supersede', ({ teamId, e0 }) => account().supersedeTeam(teamId, e0))
  router.handle('policy.device', () => account().devicePolicies())
}
