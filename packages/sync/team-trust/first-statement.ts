import { VelmarchError } from '#core-model/errors'
import type { TeamStatementWire } from '#crypto/statements/codec'
import { fingerprintOf } from './member-keys.ts'
import type { TrustState } from './state.ts'

/**
 * The first statement of a team vouches for itself, so its signer is held against whoever this device knew before.
 * Tells whether the team must wait until the person accepts it anew.
 */
export async function checkFirstSigner(
  state: TrustState,
  teamId: string,
  { signerId }: TeamStatementWire,
): Promise<boolean> {
  if (signerId === state.userId) return false
  const presented = fingerprintOf(await state.keys.of(signerId))
  const pinned = (await state.ports.store.pinnedKeys.get(signerId))?.fingerprint
  const known = (await state.verifiedKeys())[signerId] ?? pinned
  const { accepted, legacyOwnerId } = state.record(teamId)
  const hold = accepted && legacyOwnerId !== null && (signerId !== legacyOwnerId || pinned === undefined)
  if (known === undefined || known === presented) return hold
  const details = { userId: signerId, pinned: known, presented, hold }
  throw new VelmarchError('MEMBER_KEY_CHANGED', "The team owner's safety number changed", details)
}
