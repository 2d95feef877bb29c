/*
 * Chooses what this device signs for a team after a reading, depending on whether there is a
 * signed statement and who owns the team. An owner starts or maintains the statements, the
 * receiver of an offer takes over, and another signer signs for created vaults.
 */
import type { TeamView } from '#contract/api/teams'
import type { VaultWire } from '#contract/api/vaults'
import { isSigner } from '#crypto/checker/permissions'
import { signCheckpoint } from './checkpoint.ts'
import { ownsLocally } from './evidence.ts'
import { takeOver } from './handover.ts'
import { reconcile, signCreatedVaults } from './reconcile.ts'
import { ensureSigned } from './signing.ts'
import type { TrustState } from './state.ts'
import { isOffered } from './team-reading.ts'

/** What a signer's device signs automatically after each reading of a team. `vaults` are those of the team. */
export async function runSignerDuties(state: TrustState, team: TeamView, vaults: readonly VaultWire[]): Promise<void> {
  const { id: teamId } = team
  const { userId } = state
  const { accepted, keyChange, takeOverAccepted } = state.record(teamId)
  // Nothing is signed before the person has accepted the team, or while a new owner key waits for
  // their comparison.
  if (!accepted || keyChange || state.isLegacy(teamId)) return
  const statement = state.heads.get(teamId)?.statement
  const isServersOwner = team.ownerId === userId
  if (!statement) {
    const { isAtLatest, isBeingCreated } = state.status(teamId)
    const isUntouched = isAtLatest && !isBeingCreated
    // A first statement needs more than the server's word: local evidence must also show that this
    // account owns the team.
    if (isServersOwner && isUntouched && (await ownsLocally(state, teamId, vaults))) await ensureSigned(state, teamId)
  } else if (statement.ownerId === userId) {
    await reconcile(state, team, vaults)
    await signCheckpoint(state, teamId)
  } else if (isServersOwner && isOffered(statement, userId, takeOverAccepted)) await takeOver(state, teamId)
  else if (statement.v === 3 && statement.authz === 2 && isSigner(statement, userId))
    await signCreatedVaults(state, teamId, vaults)
}
