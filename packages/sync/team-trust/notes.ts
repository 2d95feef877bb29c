import type { TrustState } from './state.ts'

// What this device did for a team, which later readings of its chain go by.

/** It makes the team, and signs its first statement itself. */
export async function noteCreated(state: TrustState, teamId: string): Promise<void> {
  state.making.add(teamId)
  try {
    await state.load()
    await state.update(teamId, () => ({ created: true, accepted: true, legacyOwnerId: state.userId }))
  } catch (error) {
    state.making.delete(teamId)
    throw error
  }
}

export async function noteVaultCreated(state: TrustState, teamId: string, vaultId: string): Promise<void> {
  await state.load()
  // It stands for a statement that is still to come. From a server that keeps none, its absence would look like theft.
  if (state.isUnsigned(teamId)) return
  await state.update(teamId, ({ createdVaults }) => ({ createdVaults: [...new Set([...createdVaults, vaultId])] }))
}

/** Keys of the team's vaults were sealed for these people. */
export async function noteSealed(state: TrustState, teamId: string, userIds: readonly string[]): Promise<void> {
  await state.load()
  await state.update(teamId, ({ sealedTo }) => ({ sealedTo: [...new Set([...sealedTo, ...userIds])] }))
}

/** Whether the person goes once the next owner has taken over. */
export async function noteLeaving(state: TrustState, teamId: string, leaving: boolean): Promise<void> {
  await state.load()
  await state.update(teamId, () => ({ leaving }))
}

/** What the person decided about a member's access is not offered again to be given back. */
export async function dropRestorable(
  state: TrustState,
  teamId: string,
  userId: string,
  vaultId?: string,
): Promise<void> {
  await state.load()
  await state.update(teamId, ({ restorable }) => {
    const { [userId]: entries, ...others } = restorable ?? {}
    if (!entries) return {}
    const left = vaultId === undefined ? [] : entries.filter((entry) => entry.vaultId !== vaultId)
    return { restorable: left.length > 0 ? { ...others, [userId]: left } : others }
  })
}
