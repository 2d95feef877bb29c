/*
 * Carries out an accepted proposal: the proposal's kind selects the matching operation of the
 * owner, except that an invited member is confirmed through the trust state. Cases with two steps
 * await the first, so if it fails, the call rejects before the second begins.
 */
import type { TeamProposal } from '#crypto/statements/proposal'
import type { AccountPort } from '#services/account/account'
import type { TrustState } from '../team-trust/state.ts'
import { confirmTeamMember } from './changes.ts'

/** The operations by which an owner changes a team. */
export type OwnersChanges = Pick<
  AccountPort,
  | 'teams.members.remove'
  | 'signTeamVaultIn'
  | 'shareVault'
  | 'vaults.members.revoke'
  | 'rotateVault'
  | 'rotateDueVaults'
  | 'vaults.delete'
  | 'setTeamPolicyItem'
>

/** Makes the proposed change in the owner's name. */
export async function carryOut(state: TrustState, owner: OwnersChanges, proposal: TeamProposal): Promise<unknown> {
  const { teamId, proposer } = proposal
  switch (proposal.kind) {
    case 'members.invite':
      // If the proposed fingerprint differs from the member's present one, this fails with
      // MEMBER_KEY_CHANGED before anything is signed.
      return confirmTeamMember(state, teamId, proposal.op.userId, proposal.op.fp)
    case 'members.remove':
      await owner['teams.members.remove']({ id: teamId, userId: proposal.op.userId }, { mode: 'convert' })
      return owner.rotateDueVaults(teamId)
    case 'vaults.create':
      // Signing comes first, because access can be signed only for a vault that the team's
      // statement already lists.
      await owner.signTeamVaultIn(proposal.op.vaultId)
      return owner.shareVault(proposal.op.vaultId, proposer, 'edit', null)
    case 'vaults.share': {
      // An omitted expiry time becomes null, which means access without an end.
      const { vaultId, userId, permission, expiresAt = null } = proposal.op
      return owner.shareVault(vaultId, userId, permission, expiresAt)
    }
    case 'vaults.revoke':
      return owner['vaults.members.revoke']({ id: proposal.op.vaultId, userId: proposal.op.userId })
    case 'vaults.rotate':
      return owner.rotateVault(proposal.op.vaultId)
    case 'vaults.delete':
      return owner['vaults.delete']({ id: proposal.op.vaultId })
    case 'policies.set': {
      const { key, value, mode, reason } = proposal.op
      return owner.setTeamPolicyItem(teamId, key, value, mode, reason)
    }
    case 'policies.remove':
      // Null in place of a value removes the policy, so no mode or reason is passed.
      return owner.setTeamPolicyItem(teamId, proposal.op.key, null)
  }
}
