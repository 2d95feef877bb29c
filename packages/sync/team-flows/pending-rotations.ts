import { z } from 'zod'
import type { TrustState } from '../team-trust/state.ts'

/**
 * A new vault key that this device is signing or has signed. Until it is stored with the vault's keys, this is the only
 * copy.
 */
const PendingRotation = z.object({ teamId: z.string(), vaultId: z.string(), keyVersion: z.int(), key: z.string() })
export type PendingRotation = z.infer<typeof PendingRotation>

const PendingRotations = z.array(PendingRotation)
const metaKey = (userId: string) => `team-rotation.pending:${userId}` as const

export async function pendingRotations({ ports, userId }: TrustState): Promise<PendingRotation[]> {
  return PendingRotations.safeParse(await ports.store.meta.get(metaKey(userId))).data ?? []
}

/** Replaces an earlier rotation of the same vault. */
export function notePendingRotation(state: TrustState, rotation: PendingRotation): Promise<void> {
  return change(state, (others) => [...others, rotation], rotation.vaultId)
}

export function dropPendingRotation(state: TrustState, vaultId: string): Promise<void> {
  return change(state, (others) => others, vaultId)
}

/** Runs one change after the other, so that none gets lost. */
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
