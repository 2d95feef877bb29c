import { memberKeys } from '../team-trust/checked-keys.ts'
import { draftNoOffer, signMemberIn } from '../team-trust/drafts.ts'
import { hasAccess } from '../team-trust/gate.ts'
import { amend } from '../team-trust/signing.ts'
import type { TrustState } from '../team-trust/state.ts'
import { notVerified } from './changes.ts'
import { shareVault } from './sharing.ts'

/** Offers the team to a member, with the key that the person has compared. */
export async function signTransfer(
  state: TrustState,
  teamId: string,
  toUserId: string,
  isLeaving: boolean,
): Promise<void> {
  const { fp, keys } = await memberKeys(state, teamId, toUserId)
  if ((await state.verifiedKeys())[toUserId] !== fp)
    throw notVerified("Compare the member's safety number and mark it verified before offering ownership", toUserId)
  state.setStatus(teamId, { isBeingOffered: true })
  try {
    await shareAll(state, teamId, toUserId)
    await amend(state, teamId, (draft) => {
      signMemberIn(draft, toUserId, fp)
      draft.transferTo = { userId: toUserId, fp, ...(isLeaving && { leave: true }) }
    })
  } finally {
    state.setStatus(teamId, { isBeingOffered: false })
  }
  await state.pinKeys(toUserId, keys)
}

export async function signNoTransfer(state: TrustState, teamId: string): Promise<void> {
  const { offered } = state.record(teamId)
  await amend(state, teamId, (draft) => draftNoOffer(draft, offered))
  await state.update(teamId, () => ({ offered: {} }))
}

/** The next owner needs every vault key: if only the old owner had one and then left, nobody could pass it on. */
async function shareAll(state: TrustState, teamId: string, userId: string): Promise<void> {
  const statement = state.heads.get(teamId)?.statement
  const missing: string[] = []
  for (const { vaultId } of statement?.vaults ?? []) {
    const isKeyHere = (await state.ports.session.ring(vaultId)).size > 0
    if (statement && isKeyHere && !hasAccess(statement, vaultId, userId, state.now)) missing.push(vaultId)
  }
  if (missing.length === 0) return
  // Noted first, so that it is taken back even if this fails halfway.
  await state.update(teamId, ({ offered }) => ({
    offered: { ...offered, [userId]: [...new Set([...(offered[userId] ?? []), ...missing])] },
  }))
  for (const vaultId of missing) await shareVault(state, vaultId, { userId, permission: 'view', expiresAt: null })
}
