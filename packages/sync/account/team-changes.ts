/*
 * Builds the operations of the account port that change a team, in five groups that teamChanges
 * merges into one object. An operation takes the engine or its trust state from the account
 * context, and in the usual case signs a statement through the team-flows helpers before it calls
 * the server route. Cancelling a transfer runs the other way round, with the server first.
 * Afterwards the teams are read again, marked as changed, or their vaults marked as stale, so that
 * this device follows its own change. An error between the steps leaves the earlier ones done, so
 * their order decides what a failed operation leaves behind.
 */
import { errorWithText } from '#core-model/error-text'
import type { AccountPort } from '#services/account/account'
import { isMissingRoute, toVelmarchError } from '../client/errors.ts'
import {
  cancelRelaxation,
  confirmTeamMember,
  revertRelaxation,
  signFormerMemberOut,
  signGovernance,
  signMemberRole,
  signPolicyItem,
  signRemoveMember,
  signRevoke,
  signRoles,
  signSettings,
  signVaultLogging,
  signVaultRemoved,
  teamOfVault,
  withSignedEnds,
} from '../team-flows/changes.ts'
import { signNoTransfer, signTransfer } from '../team-flows/ownership.ts'
import { proposeChange } from '../team-flows/proposals.ts'
import { rotateVault, rotationRecipients } from '../team-flows/rotation.ts'
import { shareVault } from '../team-flows/sharing.ts'
import {
  createTeam,
  createTeamVault,
  deleteTeam,
  readAgain,
  restoreDeletedVault,
  restoreVaultFromCopy,
  unlessListed,
} from '../team-flows/vaults.ts'
import { memberKeys } from '../team-trust/checked-keys.ts'
import { noteLeaving } from '../team-trust/notes.ts'
import { currentStatement } from '../team-trust/signing.ts'
import type { TrustState } from '../team-trust/state.ts'
import type { AccountContext } from './context.ts'

/**
 * All operations that change a team. Changes that members verify are signed on this device first, and then sent to the
 * server.
 */
export const teamChanges = (account: AccountContext) => ({
  ...settingChanges(account),
  ...memberChanges(account),
  ...ownershipChanges(account),
  ...vaultChanges(account),
  ...accessChanges(account),
})
/**
 * Derived from the merged object, so an operation added to one of the groups joins this union
 * without a second list to keep in step.
 */
export type TeamChange = keyof ReturnType<typeof teamChanges>

const settingChanges = (account: AccountContext) =>
  ({
    createTeam: async (name, vaultName) => createTeam(await account.requireEngine(), name, vaultName),
    'teams.create': async (body) => {
      // A rejected request ends the operation here, so the teams are marked as changed only once
      // the server has created one.
      const team = await (await account.api())['teams.create']({ body })
      await teamsChanged(account)
      return team
    },
    'teams.get': async (params) => (await account.api())['teams.get']({ params }),
    'teams.update': async (params, settings) => {
      // A team without a statement counts as not upgraded: the optional chaining gives undefined,
      // which is not 3.
      const state = await account.trust()
      const isUpgraded = (await currentStatement(state, params.id))?.v === 3
      // The name and session recording are signed at every version, the 2FA rule only from version
      // 3 on. With { require2fa: true }, a version 2 team signs nothing and sends the settings
      // whole, while a version 3 team signs them and sends an empty body.
      const { name, recordSessions, require2fa } = settings
      if (name !== undefined || recordSessions !== undefined || (isUpgraded && require2fa !== undefined))
        await signSettings(state, params.id, settings)
      // From version 3 on, the server reads the other settings from the signed statement.
      const body = isUpgraded ? { ...(name !== undefined && { name }) } : settings
      // The request is made even with an empty body, because its answer is the team that the
      // caller gets back.
      const team = await (await account.api())['teams.update']({ params, body })
      // The vaults on this device follow them too, and the server tells only the others.
      await readAgain(await account.requireEngine())
      return team
    },
    'teams.delete': async ({ id }, { name }) => deleteTeam(await account.requireEngine(), id, name),
    'teams.deleted': async () => (await account.api())['teams.deleted'](),
    // No route is called at this level for roles and governance: signRoles and signGovernance get
    // the trust state and do the whole job.
    setTeamRoles: async (teamId, roles) => signRoles(await account.trust(), teamId, roles),
    setTeamGovernance: async (teamId, governance) => signGovernance(await account.trust(), teamId, governance),
    // A null value replaces the whole item with null, so the mode and the reason are dropped with
    // it. Otherwise an omitted mode becomes 'locked': the value true alone is passed on as {
    // value: true, mode: 'locked', reason: undefined }.
    setTeamPolicyItem: (teamId, key, value, mode = 'locked', reason) =>
      changePolicy(account, (state) =>
        signPolicyItem(state, teamId, key, value === null ? null : { value, mode, reason }),
      ),
    cancelTeamRelaxation: (teamId, key) => changePolicy(account, (state) => cancelRelaxation(state, teamId, key)),
    revertTeamRelaxation: (teamId, key) => changePolicy(account, (state) => revertRelaxation(state, teamId, key)),
  }) satisfies Partial<AccountPort>

const memberChanges = (account: AccountContext) =>
  ({
    'teams.invites.create': async (params, body) => {
      const engine = await account.requireEngine()
      // They may have left a moment ago.
      await readAgain(engine)
      // Awaited before the invitation goes out, so if this step fails, nobody is invited.
      await signFormerMemberOut(engine.trust, params.id, body.email)
      return (await account.api())['teams.invites.create']({ params, body })
    },
    'teams.invites.list': async (params) =>
      (await account.api())['teams.invites.list']({ params }).catch((error: unknown) => {
        // An older server does not tell.
        if (isMissingRoute(toVelmarchError(error))) return { invites: [] }
        // Other failures must reach the caller, since an empty list would claim that there are no
        // open invitations.
        throw error
      }),
    'teams.invites.withdraw': async (params, body) => (await account.api())['teams.invites.withdraw']({ params, body }),
    'invites.accept': async (params) => {
      const engine = await account.requireEngine()
      const { teams, ports } = engine.trust
      // The second function picks the first team whose id was not in the earlier list: with a and
      // b before, and a, b and c now, it gives c. Without a new team it gives undefined.
      const team = await teams.changeOnce(
        () => ports.api['invites.accept']({ params }),
        (now, before) => now.find(({ id }) => !before.some((known) => known.id === id)),
      )
      engine.markVaultsStale()
      return team
    },
    'teams.members.remove': async (params, body) => {
      const { id: teamId, userId } = params
      const engine = await account.requireEngine()
      const { trust: state } = engine
      // People who remove themselves take another path below: no removal is signed here, the
      // request runs inside changeOnce, and the team's data leaves this device afterwards.
      const isLeaving = userId === state.userId
      // Asked before anything is signed: a removal without the deletion would be another one than the person chose.
      if (body.mode === 'delete' && (await state.ports.api['auth.session.get']()).stepUpUntil === null)
        throw errorWithText('STEP_UP_REQUIRED')
      // Another member is signed out before the server is asked. If signing fails, the server
      // still has the member.
      if (!isLeaving) await signRemoveMember(state, teamId, userId)
      // Kept as a function because changeOnce takes the request itself and not its result.
      const remove = () => state.ports.api['teams.members.remove']({ params, body })
      await (isLeaving ? state.teams.changeOnce(remove, unlessListed(teamId)) : remove())
      // Reached only when leaving succeeded, so a failed attempt keeps the team on this device.
      if (isLeaving) await engine.removeTeamLocally(teamId, false)
      // The vaults need new keys now.
      await readAgain(engine)
    },
    // Does the signed half of a removal alone, without a request to 'teams.members.remove'.
    signTeamMemberOut: async (teamId, userId) => {
      await signRemoveMember(await account.trust(), teamId, userId)
      await readAgain(await account.requireEngine())
    },
    /** Where only the owner signs, anybody else asks them to. */
    confirmTeamMember: async (teamId, userId, fingerprint) => {
      const state = await account.trust()
      const statement = await currentStatement(state, teamId)
      // All three conditions must hold for a proposal: a version 3 statement, authz 1, and an
      // owner other than this user. The owner, or a member of a team that has no statement,
      // confirms directly.
      const isProposing = statement?.v === 3 && statement.authz === 1 && statement.ownerId !== state.userId
      if (!isProposing) return confirmTeamMember(state, teamId, userId, fingerprint)
      // The keys are looked up even if the caller passes a fingerprint, so a failure here stops
      // the proposal. The caller's fingerprint wins, and fp fills in only for null or undefined.
      const { fp } = await memberKeys(state, teamId, userId)
      await proposeChange(state, teamId, { kind: 'members.invite', op: { userId, fp: fingerprint ?? fp } })
    },
    setTeamMemberRole: async (teamId, userId, role, roleId) =>
      signMemberRole(await account.trust(), teamId, userId, role, roleId),
  }) satisfies Partial<AccountPort>

const ownershipChanges = (account: AccountContext) =>
  ({
    'teams.transfer': async (params, body) => {
      // An omitted leaveAfterTransfer means staying. The signature and the note get false, while
      // the body goes to the server unchanged.
      const { toUserId, leaveAfterTransfer = false } = body
      const state = await account.trust()
      // The next owner receives every key that this device has.
      await (await account.requireEngine()).refreshVaults()
      // Must come before the request, so that the server is never asked for a transfer that this
      // device failed to sign.
      await signTransfer(state, params.id, toUserId, leaveAfterTransfer)
      // The offer is valid from here on, even if the response gets lost.
      await noteLeaving(state, params.id, leaveAfterTransfer)
      await state.ports.api['teams.transfer']({ params, body })
      await teamsChanged(account)
    },
    /** Cancelled on the server first, because that is what would transfer the team. */
    'teams.transfer.cancel': async (params) => {
      const state = await account.trust()
      // If the server refuses, nothing below runs, and the signed offer and the note about leaving
      // stay as they were.
      const team = await state.ports.api['teams.transfer.cancel']({ params })
      await teamsChanged(account)
      // Whatever the offer said about leaving, the note is set to false, because the owner keeps
      // the team.
      await noteLeaving(state, params.id, false)
      await signNoTransfer(state, params.id)
      await readAgain(await account.requireEngine())
      return team
    },
    'teams.transfer.decline': async (params) => {
      // Declining signs nothing on this device.
      await (await account.api())['teams.transfer.decline']({ params })
      await teamsChanged(account)
    },
  }) satisfies Partial<AccountPort>

const vaultChanges = (account: AccountContext) => {
  // Shared by 'vaults.delete' and deleteTeamVault. If signing fails, the server keeps the vault.
  // If the request fails, the removal has been signed already, and the teams are not read again
  // here.
  const deleteVault = async (id: string) => {
    const state = await account.trust()
    await signVaultRemoved(state, id)
    const deleted = await state.ports.api['vaults.delete']({ params: { id } })
    await readAgain(await account.requireEngine())
    return deleted
  }

  return {
    createTeamVault: async (teamId, name) => createTeamVault(await account.requireEngine(), teamId, name),
    'vaults.update': async (params, body) => {
      const { loggingEnabled } = body
      // Compared with undefined, because false must be signed too: it switches logging off. An
      // update that leaves the field out skips the signature.
      if (loggingEnabled !== undefined) await signVaultLogging(await account.trust(), params.id, loggingEnabled)
      return (await account.api())['vaults.update']({ params, body })
    },
    // Signs the vault out without asking the server to delete it, unlike deleteVault above.
    signTeamVaultOut: async (vaultId) => {
      await signVaultRemoved(await account.trust(), vaultId)
      await readAgain(await account.requireEngine())
    },
    'vaults.delete': ({ id }) => deleteVault(id),
    deleteTeamVault: async (vaultId) => {
      const state = await account.trust()
      const teamId = await teamOfVault(state, vaultId)
      // A vault without a team gets no statement, which makes isOthers false below and leads to a
      // direct deletion.
      const statement = teamId === null ? null : await currentStatement(state, teamId)
      const isOthers = statement?.v === 3 && statement.ownerId !== state.userId
      // Deletes directly unless the team has another owner and its governance asks for approval.
      // For the user's own team this branch always returns or throws, so it never becomes a
      // proposal.
      if (!isOthers || !statement.governance.deleteApproval)
        try {
          await deleteVault(vaultId)
          return { proposed: false }
        } catch (error) {
          // The deletion can still be refused for want of a proposal. Only that code, and only in
          // another owner's team, continues to proposeChange.
          if (!isOthers || toVelmarchError(error).code !== 'TEAM_PROPOSAL_REQUIRED') throw error
        }
      // Only reached when isOthers is true, which is also why the statement cannot be null here.
      await proposeChange(state, statement.teamId, { kind: 'vaults.delete', op: { vaultId } })
      return { proposed: true }
    },
    deletedTeamVaults: async (id) => (await (await account.api())['teams.vaults.deleted']({ params: { id } })).vaults,
    restoreDeletedTeamVault: async (teamId, vaultId) =>
      restoreDeletedVault(await account.requireEngine(), teamId, vaultId),
    restoreTeamVaultFromCopy: async (teamId, vaultId, name) =>
      restoreVaultFromCopy(await account.requireEngine(), teamId, vaultId, name),
  } satisfies Partial<AccountPort>
}

const accessChanges = (account: AccountContext) => {
  // Shared by the three operations that rotate vaults. Only rotateVaultNow passes true for
  // closesCurrent.
  const rotate = async (vaultId: string, closesCurrent: boolean) => {
    const engine = await account.requireEngine()
    const { trust: state } = engine
    try {
      await rotateVault(state, vaultId, closesCurrent)
    } catch (error) {
      // If the change is signed already, the next run completes it.
      engine.markVaultsStale()
      // Thrown again so that a single rotation fails visibly and rotateDueVaults can collect the
      // error.
      throw error
    }
    await readAgain(engine)
  }

  return {
    'vaults.members.list': async (params) => {
      const state = await account.trust()
      // The server's list is passed through withSignedEnds together with the trust state, so the
      // caller gets that result and not the raw answer.
      return withSignedEnds(state, params.id, await state.ports.api['vaults.members.list']({ params }))
    },
    'vaults.members.revoke': async (params) => {
      const state = await account.trust()
      // Signed first: if this fails, the server is not asked to revoke anything.
      await signRevoke(state, params.id, params.userId)
      await state.ports.api['vaults.members.revoke']({ params })
      await readAgain(await account.requireEngine())
    },
    shareVault: async (vaultId, userId, permission, expiresAt = null) => {
      const engine = await account.requireEngine()
      const { trust: state } = engine
      // The refresh is handed over as a callback, because shareVault gets the trust state and not
      // the engine.
      await shareVault(state, vaultId, { userId, permission, expiresAt }, () => engine.refreshVaults())
    },
    rotationRecipients: async (vaultId) => rotationRecipients(await account.trust(), vaultId),
    rotateVault: (vaultId) => rotate(vaultId, false),
    rotateVaultNow: (vaultId) => rotate(vaultId, true),
    rotateDueVaults: async (teamId) => {
      // Taken once from the store on this device, so a vault that becomes due during the loop
      // waits for the next call.
      const vaults = await (await account.trust()).ports.store.listVaults()
      const errors: unknown[] = []
      let rotated = 0
      for (const vault of vaults) {
        if (vault.teamId !== teamId || !vault.rotationRequired || vault.permission === 'view' || vault.held) continue
        // One vault at a time, and a failure does not stop the others. If the second of three due
        // vaults fails, the result is rotated 2 with one error.
        await rotate(vault.id, false).then(
          () => rotated++,
          (error: unknown) => errors.push(error),
        )
      }
      return { rotated, errors }
    },
  } satisfies Partial<AccountPort>
}

/** The policy binds this device too, and may close or open the team's vaults here. The server tells only the others. */
async function changePolicy(account: AccountContext, change: (state: TrustState) => Promise<void>): Promise<void> {
  const engine = await account.requireEngine()
  // If the change fails, the error goes to the caller, and no vault is marked and no sync started.
  await change(engine.trust)
  engine.markVaultsStale()
  // Not awaited: the operation is finished once the change is made, and the sync runs on by
  // itself.
  void engine.syncNow()
}

/**
 * Needed after requests that alter the teams outside changeOnce, such as creating a team or
 * declining a transfer.
 */
const teamsChanged = async (account: AccountContext) => (await account.trust()).teams.markChanged()
