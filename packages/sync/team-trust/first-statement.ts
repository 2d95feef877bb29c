import { VelmarchError } from '#core-model/errors'
import type { TeamStatementWire } from '#crypto/statements/codec'
import { fingerprintOf } from './member-keys.ts'
import type { TrustState } from './state.ts'

/**
 * The first statement of a team has no predecessor that could confirm it, so its signer is compared with the owner that
 * this device knew before. Returns whether the person has to accept the team again.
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
  const mustAskAgain = accepted && legacyOwnerId !== null && (signerId !== legacyOwnerId || pinned === undefined)
  if (known === undefined || known === presented) return mustAskAgain
  const details = { userId: signerId, pinned: known, presented, hold: mustAskAgain }
  throw new VelmarchError('MEMBER_KEY_CHANGED', "The team owner's safety number changed", details)
}
