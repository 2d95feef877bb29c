import { internalError } from '#core-model/errors'
import type { PublicKeys } from '#crypto/checker/accept'
import type { TeamStatement } from '#crypto/statements/codec'
import { fingerprintOf, formerKeyOf } from './member-keys.ts'
import { currentStatement } from './signing.ts'
import type { TrustState } from './state.ts'

export interface CheckedKeys {
  fp: string
  keys: PublicKeys
  /**
   * Whether the team has signed the keys or the person has compared them. Otherwise they are trusted only because the
   * server returned them.
   */
  vouched: boolean
}

/**
 * The public keys that a vault key is sealed for. Without a team, only the keys known on this device can confirm them.
 */
export async function memberKeys(state: TrustState, teamId: string | null, userId: string): Promise<CheckedKeys> {
  const isOther = userId !== state.userId
  const statement = teamId !== null && isOther ? await currentStatement(state, teamId) : null
  return checkKeys(state, statement, userId, await state.keys.fresh(userId))
}

/**
 * Compares the server's current keys with those that the team has signed, or otherwise with those known on this device.
 */
export async function checkKeys(
  state: TrustState,
  statement: TeamStatement | null,
  userId: string,
  keys: PublicKeys,
): Promise<CheckedKeys> {
  const fp = fingerprintOf(keys)
  if (userId === state.userId) return { fp, keys, vouched: true }
  const row = statement?.members.find((member) => member.userId === userId)
  const verified = (await state.verifiedKeys())[userId]
  const known = verified ?? (await state.ports.store.pinnedKeys.get(userId))?.fingerprint
  const confirmedBy = row && 'confirmedBy' in row ? row.confirmedBy : undefined
  // Only the owner may replace a key that this device knows.
  if (row && known !== undefined && row.fp !== known && confirmedBy !== undefined && confirmedBy !== statement?.ownerId)
    throw keyChanged({ userId, pinned: known, presented: row.fp, confirmedBy })
  const expected = row?.fp ?? known ?? (statement ? formerKeyOf(statement, userId) : undefined)
  if (expected !== undefined && expected !== fp) throw keyChanged({ userId, pinned: expected, presented: fp })
  return { fp, keys, vouched: row !== undefined || verified !== undefined }
}

export function keyChanged(details: { userId: string; pinned?: string; presented?: string; confirmedBy?: string }) {
  return internalError('MEMBER_KEY_CHANGED', `Public keys of user ${details.userId} changed`, details)
}
