import { VelmarchError } from '#core-model/errors'
import type { PublicKeys } from '#crypto/checker/accept'
import type { TeamStatement } from '#crypto/statements/codec'
import { fingerprintOf, formerKeyOf } from './member-keys.ts'
import { currentStatement } from './signing.ts'
import type { TrustState } from './state.ts'

export interface CheckedKeys {
  fp: string
  keys: PublicKeys
  /** The team has signed them, or the person has compared them. Others are trusted because the server gave them. */
  vouched: boolean
}

/** The public keys under which somebody is given a vault. Without a team, only what is known here vouches for them. */
export async function memberKeys(state: TrustState, teamId: string | null, userId: string): Promise<CheckedKeys> {
  const isOther = userId !== state.userId
  const statement = teamId !== null && isOther ? await currentStatement(state, teamId) : null
  return checkKeys(state, statement, userId, await state.keys.fresh(userId))
}

/** Holds the keys that the server gives now against those that the team has signed, or else those known here. */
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
  // Only the owner can put another key in the place of one that this device knows.
  if (row && known !== undefined && row.fp !== known && confirmedBy !== undefined && confirmedBy !== statement?.ownerId)
    throw keyChanged({ userId, pinned: known, presented: row.fp, confirmedBy })
  const expected = row?.fp ?? known ?? (statement ? formerKeyOf(statement, userId) : undefined)
  if (expected !== undefined && expected !== fp) throw keyChanged({ userId, pinned: expected, presented: fp })
  return { fp, keys, vouched: row !== undefined || verified !== undefined }
}

export function keyChanged(details: { userId: string; pinned?: string; presented?: string; confirmedBy?: string }) {
  return new VelmarchError('MEMBER_KEY_CHANGED', `Public keys of user ${details.userId} changed`, details)
}
