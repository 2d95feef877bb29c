import type { TrustState } from './state.ts'

// Records what this device did for a team, for later readings of its statements.

/** This device is creating the team, and will sign its first statement. */
export async function noteCreated(state: TrustState, teamId: string): Promise<void> {
  state.setStatus(teamId, { isBeingCreated: true })
  try {
    await state.load()
    await state.update(teamId, () => ({ created: true, accepted: true, legacyOwnerId: state.userId }))
  } catch (error) {
    state.setStatus(teamId, { isBeingCreated: false })
    throw error
  }
}

export async function noteVaultCreated(state: TrustState, teamId: string, vaultId: string): Promise<void> {
  await state.load()
  // Expects a statement that lists the vault. On a server without statements it would never arrive, and look withheld.
  if (state.isLegacy(teamId)) return
  await state.update(teamId, ({ createdVaults }) => ({ createdVaults: [...new Set([...createdVaults, vaultId])] }))
}

/** Keys of the team's vaults were sealed for these people. */
export async function noteSealed(state: TrustState, teamId: string, userIds: readonly string[]): Promise<void> {
  await state.load()
  await state.update(teamId, ({ sealedTo }) => ({ sealedTo: [...new Set([...sealedTo, ...userIds])] }))
}

/** Whether the person leaves the team after its transfer. */
export async function noteLeaving(state: TrustState, teamId: string, leaving: boolean): Promise<void> {
  await state.load()
  await state.update(teamId, () => ({ leaving }))
}

/** Once the person has decided about a member's access, it is no longer offered for restoring. */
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
