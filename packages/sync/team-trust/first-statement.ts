import { internalError } from '#core-model/errors'
import type { PublicKeys } from '#crypto/checker/accept'
import { keyOf } from '#crypto/checker/compare'
import { decodeAnyTeamStatement, type TeamStatementWire } from '#crypto/statements/codec'
import { fingerprintOf } from './member-keys.ts'
import type { Me, TrustState } from './state.ts'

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
  throw internalError('MEMBER_KEY_CHANGED', "The team owner's safety number changed", details)
}

/**
 * This account, with the keys that it signed a team's first statement with. They are earlier ones if the account was
 * reset, and the device that did so has not signed the team's list again yet.
 */
export async function firstSelf(
  { keys }: TrustState,
  { userId, keys: own }: Me,
  { signerId }: Pick<TeamStatementWire, 'signerId'>,
  bytes: Uint8Array,
): Promise<{ userId: string; keys: PublicKeys }> {
  const listed = signerId === userId ? listedKey(bytes, userId) : undefined
  const isEarlier = listed !== undefined && listed !== fingerprintOf(own) && (await keys.wereOwn(listed))
  return { userId, keys: (isEarlier && (await keys.earlier(userId, listed))) || own }
}

function listedKey(bytes: Uint8Array, userId: string): string | undefined {
  try {
    return keyOf(decodeAnyTeamStatement(bytes), userId)
  } catch {
    // Its verification will say what is wrong with it.
    return undefined
  }
}
