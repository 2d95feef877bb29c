import { errorWithText } from '#core-model/error-text'
import { internalError } from '#core-model/errors'
import { nextDraft } from '#crypto/checker/drafts'
import type { TeamStatement } from '#crypto/statements/codec'
import { draftRemoveMembers } from './drafts.ts'
import { fingerprintOf } from './member-keys.ts'
import { isOwnerUpToDate, post, signerOf } from './posting.ts'
import type { TrustState } from './state.ts'
import { isOffered } from './team-reading.ts'

// How a team is transferred: the old owner signs the offer, and the next owner accepts it. After the server has
// transferred the team, the new owner's device signs the statement that names them as the owner.

/** Throws if this device could not sign the takeover later. */
export async function checkTakeOver(state: TrustState, teamId: string): Promise<void> {
  const { userId, keys } = await signerOf(state)
  const { keyChange, accepted } = state.record(teamId)
  if (keyChange) throw internalError('MEMBER_KEY_CHANGED', "Compare the owner's new safety number first")
  if (!accepted) throw errorWithText('TEAM_NOT_ACCEPTED')
  const statement = state.heads.get(teamId)?.statement
  if (!statement) return
  const { transferTo } = statement
  if (transferTo?.userId === userId && transferTo.fp === fingerprintOf(keys)) return
  throw errorWithText('TEAM_STATEMENT_INVALID_notOffered')
}

/** Remembers which offer was accepted, so that no later one is signed in its place. */
export async function noteTakeOverAccepted(state: TrustState, teamId: string): Promise<void> {
  await state.load()
  const { epoch, transferTo } = state.heads.get(teamId)?.statement ?? {}
  const isOurs = epoch !== undefined && transferTo?.userId === state.userId
  const takeOverAccepted = isOurs ? { epoch, fp: transferTo.fp, leave: transferTo.leave ?? false } : null
  await state.update(teamId, () => ({ takeOverAccepted }))
}

/**
 * Signs the statement that makes this account the owner. If something is missing for that, the next refresh tries
 * again.
 */
export async function takeOver(state: TrustState, teamId: string): Promise<void> {
  const { userId, keys } = await signerOf(state)
  await state.exclusive(teamId, async () => {
    const head = state.heads.get(teamId)
    if (!head || !isOffered(head.statement, userId, state.record(teamId).takeOverAccepted)) return
    const { statement, hash } = head
    const fp = fingerprintOf(keys)
    if (statement.transferTo?.fp !== fp) return
    if (statement.v === 3 && !(await isOwnerUpToDate(state, teamId))) return
    const draft = nextDraft(statement, hash, Math.max(state.now, statement.issuedAt), userId)
    draftTakeOver(draft, statement, { userId, fp })
    await post(state, draft)
  })
}

function draftTakeOver(draft: TeamStatement, base: TeamStatement, next: { userId: string; fp: string }): void {
  const { userId } = next
  const old = base.members.find((member) => member.userId === base.ownerId)
  const isStaying = !base.transferTo?.leave
  if (old && !isStaying) draftRemoveMembers(draft, [old.userId])
  draft.ownerId = userId
  draft.transferTo = null
  if (draft.v === 3) {
    const others = draft.members.filter((member) => member.userId !== userId)
    draft.members = [...others, { ...next, role: 'owner', confirmedBy: userId }]
  } else draft.members = [...draft.members.filter((member) => member.userId !== userId), { ...next, role: 'owner' }]
  for (const vault of draft.vaults)
    vault.access = vault.access.filter((row) => row.userId !== userId && row.userId !== old?.userId)
  if (!old) return

  const upTo = base.vaults.map(({ vaultId, keyVersion }) => ({ vaultId, keyVersion }))
  const others = draft.formerOwners.filter((former) => former.userId !== old.userId)
  draft.formerOwners = [...others, { userId: old.userId, fp: old.fp, upTo }]
  if (!isStaying) return
  for (const member of draft.members) if (member.userId === old.userId) member.role = 'member'
  for (const vault of draft.vaults) vault.access.push({ userId: old.userId, permission: 'edit' })
}
