/*
 * Applies the person's decisions about teams, vaults and safety numbers to the trust state. Each
 * exported function awaits `state.load()` first, checks the decision against what the device knows
 * now, and then changes the team's record, the pinned keys or the verified marks. A new owner key
 * takes the longest path: `acceptOwnerKeyChange` repeats `takeNewKey`, which checks the waiting
 * statement and makes it the head, until the head lists the compared key. A new member key also
 * needs a signed change of the team, made through `amend`.
 */
import { errorWithText } from '#core-model/error-text'
import { fromB64U } from '#core-model/bytes'
import { internalError } from '#core-model/errors'
import { checkStatement, signersKeys, type TrustedStatement } from '#crypto/checker/accept'
import { keyOf } from '#crypto/checker/compare'
import type { TeamStatement } from '#crypto/statements/codec'
import { chainStateOf, fieldsOf, noteAccepted } from './chain-state.ts'
import { invalid } from './chain.ts'
import { hasAccess } from './gate.ts'
import { fingerprintOf } from './member-keys.ts'
import { signMemberIn } from './drafts.ts'
import { amend } from './signing.ts'
import { signerOf } from './posting.ts'
import { askAgain, readTeam } from './team-reading.ts'
import type { TrustState } from './state.ts'

// The person's decisions. They take effect when the vaults are read again, for which `SyncEngine.decide` provides.

const KEY_CHANGED = 'MEMBER_KEY_CHANGED'

/** The owner that the person was shown when they accepted a team. */
interface ShownOwner {
  ownerId: string
  fingerprint: string | null
}

/**
 * Accepting a team also accepts the vaults that wait for the person and those that the head gives
 * them. With waiting vaults A and B and given vaults B and C, the set adds A, B and C once each.
 */
export async function acceptTeam(state: TrustState, teamId: string, shown?: ShownOwner): Promise<void> {
  await state.load()
  const team = state.teams.find(teamId)
  if (!team) throw errorWithText('NOT_FOUND_record', { id: teamId })
  const { userId, now } = state
  const statement = state.heads.get(teamId)?.statement
  // The signed statement decides who the owner is; the server's list counts only while there is no
  // head.
  const ownerId = statement?.ownerId ?? team.ownerId
  // Both the account and its key must be those that were shown, or the person would accept an
  // owner they have not seen. Without `shown`, nothing is compared.
  if (shown && (shown.ownerId !== ownerId || shown.fingerprint !== (await ownerKey(state, ownerId, statement))))
    throw errorWithText('TEAM_OWNER_CHANGED')
  const waiting = state.vaults.pending.filter((vault) => vault.teamId === teamId)
  const given = statement?.vaults.filter(({ vaultId }) => hasAccess(statement, vaultId, userId, now)) ?? []
  const vaultIds = [...waiting, ...given].map(({ vaultId }) => vaultId)
  await state.update(teamId, ({ keyChange, acceptedVaults }) => {
    // Tested inside the update, on the record about to change. A waiting key change must be
    // settled by comparing safety numbers, not by accepting the team.
    if (keyChange) throw internalError(KEY_CHANGED, "Compare the owner's new safety number first")
    return {
      accepted: true,
      ownerChanged: null,
      legacyOwnerId: ownerId,
      acceptedVaults: [...new Set([...acceptedVaults, ...vaultIds])],
    }
  })
}

/**
 * The fingerprint that the statement lists comes first. The account's keys are looked up only if
 * there is no statement or it does not list the owner.
 */
async function ownerKey(state: TrustState, ownerId: string, statement: TeamStatement | undefined) {
  return (statement && keyOf(statement, ownerId)) ?? fingerprintOf(await state.keys.of(ownerId))
}

export async function acceptVault(state: TrustState, vaultId: string): Promise<void> {
  await state.load()
  const waiting = state.vaults.pending.find((vault) => vault.vaultId === vaultId)
  if (!waiting) return
  // A vault counts as accepted only within an accepted team, so the update throws while `accepted`
  // is false.
  await state.update(waiting.teamId, ({ accepted, acceptedVaults }) => {
    if (!accepted) throw errorWithText('TEAM_NOT_ACCEPTED')
    return { acceptedVaults: [...new Set([...acceptedVaults, vaultId])] }
  })
}

/** The person has compared the owner's new safety number, which belongs to this fingerprint. */
export async function acceptOwnerKeyChange(state: TrustState, teamId: string, fingerprint: string): Promise<void> {
  await state.load()
  await state.exclusive(teamId, async () => {
    // If the account was reset several times, the list gets to this key in as many steps.
    while (state.record(teamId).keyChange) {
      // Each pass takes one statement. It may still list an earlier key of the owner, in which
      // case the team is read again for the next step.
      await takeNewKey(state, teamId, fingerprint)
      const { statement } = state.heads.get(teamId)!
      if (keyOf(statement, statement.ownerId) === fingerprint) return
      await readTeam(state, teamId, await signerOf(state))
      // Goes on only if the next change presents the very key that the person compared; a
      // different key needs a comparison of its own.
      if (state.record(teamId).keyChange?.presented !== fingerprint) return
    }
  })
}

/**
 * What can reject the change comes before `takeHead`, so a failed check leaves the head and the
 * pinned keys as they were.
 */
async function takeNewKey(state: TrustState, teamId: string, fingerprint: string): Promise<void> {
  const { keyChange, ...record } = state.record(teamId)
  if (!keyChange) return
  const head = state.heads.get(teamId)
  const { statement: signed, userId: ownerId, presented } = keyChange
  const keys = await state.keys.fresh(ownerId)
  const changedAgain = internalError(KEY_CHANGED, 'The safety number changed again; compare it once more')
  // Three fingerprints must agree: the one that the person compared, the one that the change
  // presented, and that of the keys fetched now.
  if (fingerprint !== presented || fingerprintOf(keys) !== presented) throw changedAgain
  const { ports, now, userId, me = null } = state
  const signers = head
    ? await signersKeys(ports.crypto, head.statement, signed, fromB64U(signed.body), keys, state.keys.allEarlier)
    : keys
  const next = await checkStatement(ports.crypto, teamId, null, signed, async () => signers, me, { now })
  // The callback above supplies the same keys for whichever signer is asked for, so the owner is
  // compared here with the account whose key changed.
  if (next.statement.ownerId !== ownerId) throw changedAgain
  if (head && !follows(head, next.statement))
    throw invalid('it does not follow the statement before it', { epoch: next.statement.epoch })

  const chain = chainStateOf({ ...record, keyChange })
  noteAccepted(chain, head, next, { patchBytes: 0, isJump: false, userId, ...state.moment })
  state.takeHead(next)
  // The order of the fields matters: `keyChange: null` must come after `fieldsOf(chain)`, as the
  // chain was built with the change still in it. Accepting a key also takes it off the rejected
  // ones.
  await state.update(teamId, (current) => ({
    ...fieldsOf(chain),
    statement: next.signed,
    keyChange: null,
    problem: null,
    rejectedKeys: current.rejectedKeys.filter((rejected) => rejected !== fingerprint),
    ...(keyChange.hold && askAgain(current, ownerId)),
  }))
  await state.pinKeys(ownerId, keys)
  await state.markVerified(ownerId, fingerprint)
}

/**
 * Allows exactly one step. After epoch 7 by owner A with an offer to B, epoch 8 is accepted if it
 * names the hash of 7, is not dated earlier, and has A or B as its owner.
 */
function follows({ statement, hash }: TrustedStatement, { epoch, prev, issuedAt, ownerId }: TeamStatement): boolean {
  const isNext = epoch === statement.epoch + 1 && prev === hash && issuedAt >= statement.issuedAt
  return isNext && (ownerId === statement.ownerId || ownerId === statement.transferTo?.userId)
}

/** The person rejects the owner's new key. The team stays at the last trusted statement. */
export async function keepOwnerKey(state: TrustState, teamId: string): Promise<void> {
  await state.load()
  if (!state.record(teamId).keyChange) return
  // The change is tested again because it may have been settled between the check above and this
  // update. The rejected fingerprint is kept once, even if it is rejected repeatedly.
  await state.update(teamId, ({ keyChange, rejectedKeys }) => {
    if (!keyChange) return {}
    return {
      keyChange: null,
      rejectedKeys: [...new Set([...rejectedKeys, keyChange.presented])],
      problem: { code: KEY_CHANGED, at: state.now, epoch: keyChange.statement.epoch },
    }
  })
}

/** The next refresh asks the person again. */
export async function compareOwnerKeyAgain(state: TrustState, teamId: string, fingerprint: string): Promise<void> {
  await state.load()
  if (!state.record(teamId).rejectedKeys.includes(fingerprint)) return
  // Clears the problem only if it came from a key change; one with another code stays.
  await state.update(teamId, ({ rejectedKeys, problem }) => ({
    rejectedKeys: rejectedKeys.filter((rejected) => rejected !== fingerprint),
    problem: problem?.code === KEY_CHANGED ? null : problem,
  }))
}

export async function forgetTeam(state: TrustState, teamId: string): Promise<void> {
  await state.load()
  // Only a team that the server has stopped listing can be dropped from this device.
  if (state.teams.find(teamId)) throw internalError('VALIDATION', 'The server still lists this team; leave it instead')
  await state.drop(teamId)
}

/** The person has compared this safety number. */
export async function verifyMember(state: TrustState, userId: string, fingerprint: string): Promise<void> {
  await state.load()
  await state.markVerified(userId, fingerprint)
}

/** The person has compared a member's new safety number, which belongs to this fingerprint. */
export async function acceptMemberKey(
  state: TrustState,
  teamId: string,
  userId: string,
  fingerprint: string,
): Promise<void> {
  await state.load()
  const keys = await state.keys.fresh(userId)
  // Compared before anything is pinned or signed, so a key that changed again leaves no trace
  // here.
  if (fingerprintOf(keys) !== fingerprint)
    throw internalError(KEY_CHANGED, 'The safety number changed again; compare it once more')
  await state.pinKeys(userId, keys)
  await state.markVerified(userId, fingerprint)
  await amend(state, teamId, (draft) => {
    // An existing row gets the new fingerprint directly, because `signMemberIn` throws if a listed
    // member has another one.
    const member = draft.members.find((row) => row.userId === userId)
    if (!member) return signMemberIn(draft, userId, fingerprint)
    member.fp = fingerprint
    if (draft.v === 3) Object.assign(member, { confirmedBy: draft.signedBy })
  })
}
