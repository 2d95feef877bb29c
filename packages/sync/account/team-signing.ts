/*
 * Holds the operations that sign for a team as a whole: upgrading it, writing checkpoints, signing
 * vaults in, accepting member keys, restoring access and taking over ownership. Several of them
 * refresh the vaults first, so that they sign from current data, and read the teams again
 * afterwards.
 */
import { internalError } from '#core-model/errors'
import type { AccountPort } from '#services/account/account'
import { teamOfVault } from '../team-flows/changes.ts'
import { sealVaultsFor } from '../team-flows/missing-keys.ts'
import { restoreAccess, restoreCandidates } from '../team-flows/restoring.ts'
import { readAgain } from '../team-flows/vaults.ts'
import { signCheckpoint } from '../team-trust/checkpoint.ts'
import { acceptMemberKey } from '../team-trust/decisions.ts'
import { checkTakeOver, noteTakeOverAccepted } from '../team-trust/handover.ts'
import { signVaultIn } from '../team-trust/reconcile.ts'
import { supersede } from '../team-trust/supersede.ts'
import { upgradePreflight, upgradeTeam } from '../team-trust/upgrade.ts'
import type { AccountContext } from './context.ts'

/** Operations that sign checkpoints for a team, or that make somebody its owner. */
export const signingOperations = (account: AccountContext) =>
  ({
    teamUpgradePreflight: async (teamId) => upgradePreflight(await account.trust(), teamId),
    upgradeTeam: async (teamId, options) => upgradeTeam(await account.trust(), teamId, options),

    checkpointTeam: async (teamId) => {
      const engine = await account.requireEngine()
      const { trust: state } = engine
      await state.load()
      // Noted before the refresh, which may raise the epoch itself. A team without a statement
      // starts at 0.
      const before = state.heads.get(teamId)?.statement.epoch ?? 0
      await engine.refreshVaults()
      await signCheckpoint(state, teamId, true)
      // Success is judged by the resulting statement. With epoch 4 before, a checkpoint at epoch 5
      // signed by this user gives true, while one still at epoch 4 gives false.
      const { epoch = 0, checkpoint, signedBy } = state.headV3(teamId)?.statement ?? {}
      // Reading the team again may already have signed the checkpoint.
      return checkpoint === true && epoch > before && signedBy === state.userId
    },
    supersedeTeam: async (teamId, epoch) => {
      const engine = await account.requireEngine()
      const { trust: state } = engine
      await engine.refreshVaults()
      await supersede(state, teamId, epoch)
      await readAgain(engine)
    },

    signTeamVaultIn: async (vaultId) => {
      const state = await account.trust()
      const teamId = await teamOfVault(state, vaultId)
      if (teamId === null) throw internalError('VALIDATION', 'Only team vaults are in a signed member list')
      await signVaultIn(state, teamId, vaultId)
      await readAgain(await account.requireEngine())
    },

    acceptMemberKey: async (teamId, userId, fingerprint) => {
      const state = await account.trust()
      // The key must be accepted before the vaults are sealed for the member. If accepting fails,
      // nothing is sealed.
      await acceptMemberKey(state, teamId, userId, fingerprint)
      await sealVaultsFor(state, teamId, userId)
    },
    restoreAccessCandidates: async (teamId) => restoreCandidates(await account.trust(), teamId),
    restoreTeamAccess: async (teamId, members) => {
      await restoreAccess(await account.trust(), teamId, members)
      await readAgain(await account.requireEngine())
    },

    'teams.transfer.accept': async (params) => {
      const engine = await account.requireEngine()
      const { trust: state } = engine
      await engine.refreshVaults()
      // The check and the note belong to the function given to changeOnce, so they come right
      // before the request, and a failed check keeps it from being sent.
      const accept = async () => {
        await checkTakeOver(state, params.id)
        await noteTakeOverAccepted(state, params.id)
        return state.ports.api['teams.transfer.accept']({ params })
      }
      // The team's id alone proves nothing, since a member sees the team before the transfer too.
      // The owner must also be this user.
      const team = await state.teams.changeOnce(accept, (teams) =>
        teams.find(({ id, ownerId }) => id === params.id && ownerId === state.userId),
      )
      // This signs the statement that makes the account the owner.
      await readAgain(engine)
      return team
    },
  }) satisfies Partial<AccountPort>
export type TeamSigning = keyof ReturnType<typeof signingOperations>
