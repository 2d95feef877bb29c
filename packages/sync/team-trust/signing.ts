import { setImmediate as nextTurn } from 'node:timers/promises'
import { errorWithText } from '#core-model/error-text'
import { internalError } from '#core-model/errors'
import type { TrustedStatement } from '#crypto/checker/accept'
import { autoPurge, nextDraft } from '#crypto/checker/drafts'
import { isSigner } from '#crypto/checker/permissions'
import type { TeamStatement } from '#crypto/statements/codec'
import { readNotes } from './account-heads.ts'
import { notOwner } from './chain.ts'
import { ownsLocally } from './evidence.ts'
import { signFirst } from './first-signing.ts'
import { fingerprintOf } from './member-keys.ts'
import { authorizeOwn, EPOCH_TAKEN, mustBeUpToDate, post, signerOf } from './posting.ts'
import { lostNewest, sendHead } from './resend.ts'
import type { Me, TrustState } from './state.ts'
import { readTeam } from './team-reading.ts'

/**
 * May run twice, each time on a fresh draft. It must depend only on the draft and on values that do not change, and
 * must not read or sign the team itself.
 */
export type StatementEdit = (draft: TeamStatement) => void | Promise<void>

/** Reads the server's new statements, and returns the team's newest verified one. Null if the team has none. */
export async function currentStatement(state: TrustState, teamId: string): Promise<TeamStatement | null> {
  const me = await signerOf(state)
  const head = await state.exclusive(teamId, () => currentHead(state, teamId, me))
  return head?.statement ?? null
}

/** Like `currentStatement`, but signs the first statement if the account's own team has none yet. */
export async function ensureSigned(state: TrustState, teamId: string): Promise<TeamStatement | null> {
  try {
    const me = await signerOf(state)
    const head = await state.exclusive(teamId, () => signedHead(state, teamId, me))
    return head?.statement ?? null
  } finally {
    state.setStatus(teamId, { isBeingCreated: false })
  }
}

/** Signs and posts the team's next statement with one edit. Does nothing if the server keeps no statements. */
export async function amend(state: TrustState, teamId: string, edit: StatementEdit): Promise<void> {
  await signNext(state, teamId, 2, async (head, me) => {
    if (!head) {
      if (state.isLegacy(teamId)) return null
      throw internalError('TEAM_STATEMENT_INVALID', 'This team has no signed member list yet')
    }
    const { statement } = head
    const isOwner = statement.ownerId === me.userId
    const maySign = isOwner || (statement.v === 3 && statement.authz === 2 && isSigner(statement, me.userId))
    if (!maySign) throw notOwner()
    if (isOwner) await mustBeUpToDate(state, teamId)

    const draft = nextDraft(statement, head.hash, Math.max(state.now, statement.issuedAt), me.userId)
    if (isOwner) for (const member of draft.members) if (member.userId === me.userId) member.fp = fingerprintOf(me.keys)
    await edit(draft)
    if (statement.v !== 3 || draft.v !== 3) return draft
    autoPurge(statement, draft, isOwner)
    await authorizeOwn(state, { ...head, statement }, draft)
    return draft
  })
}

/**
 * Signs a team's next statement. If another device was faster, starts again from the newest one. `make` returns null to
 * sign nothing.
 */
export async function signNext(
  state: TrustState,
  teamId: string,
  attempts: number,
  make: (head: TrustedStatement | undefined, me: Me) => Promise<TeamStatement | null>,
): Promise<void> {
  const me = await signerOf(state)
  await state.exclusive(teamId, async () => {
    let refusedAfter: string | undefined
    for (let attempt = 0; attempt < attempts; attempt++) {
      const head = await signedHead(state, teamId, me)
      // The server refuses the next statement although it has no newer one. It may have been restored from a backup.
      if (head && head.hash === refusedAfter && !(await sendHead(state, teamId))) throw lostNewest()
      refusedAfter = head?.hash
      const draft = await make(head, me)
      // Each of these steps takes a while on a long statement, and key presses are handled on this thread too.
      await nextTurn()
      if (!draft || (await post(state, draft))) return
    }
    const message = "Another of your devices changed the team's member list at the same time; try again"
    throw internalError(EPOCH_TAKEN, message)
  })
}

async function currentHead(state: TrustState, teamId: string, me: Me): Promise<TrustedStatement | undefined> {
  state.takeRecordedHeads((await readNotes(state)).heads)
  await readTeam(state, teamId, me, true)
  await state.save(teamId)
  return state.heads.get(teamId)
}

async function signedHead(state: TrustState, teamId: string, me: Me): Promise<TrustedStatement | undefined> {
  const head = await currentHead(state, teamId, me)
  if (head || state.isLegacy(teamId)) return head
  const { api } = state.ports
  const [team, vaults] = await Promise.all([api['teams.get']({ params: { id: teamId } }), api['vaults.list']()])
  if (team.ownerId !== me.userId) throw notOwner()
  if (!(await ownsLocally(state, teamId, vaults))) throw errorWithText('TEAM_STATEMENT_INVALID_notSigned')
  await signFirst(state, team, vaults)
  return currentHead(state, teamId, me)
}
