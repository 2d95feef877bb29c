import { z } from 'zod'
import type { TrustState } from '../team-trust/state.ts'

/**
 * A key that this device is about to sign into a team's list, or has signed. Until it is in the vault's ring, this is the
 * only copy there is.
 */
const PendingRotation = z.object({ teamId: z.string(), vaultId: z.string(), keyVersion: z.int(), key: z.string() })
export type PendingRotation = z.infer<typeof PendingRotation>

const PendingRotations = z.array(PendingRotation)
const metaKey = (userId: string) => `team-rotation.pending:${userId}`

export async function pendingRotations({ ports, userId }: TrustState): Promise<PendingRotation[]> {
  return PendingRotations.safeParse(await ports.store.meta.get(metaKey(userId))).data ?? []
}

/** In place of an earlier one of the same vault. */
export function notePendingRotation(state: TrustState, rotation: PendingRotation): Promise<void> {
  return change(state, (others) => [...others, rotation], rotation.vaultId)
}

export function dropPendingRotation(state: TrustState, vaultId: string): Promise<void> {
  return change(state, (others) => others, vaultId)
}

/** Of several vaults at once, no change is lost. */
function change(
  { ports, userId }: TrustState,
  next: (others: PendingRotation[]) => PendingRotation[],
  vaultId: string,
): Promise<void> {
  const key = metaKey(userId)
  return ports.store.transaction(async ({ meta }) => {
    const before = PendingRotations.safeParse(await meta.get(key)).data ?? []
    await meta.set(key, next(before.filter((rotation) => rotation.vaultId !== vaultId)))
  })
}
