/*
 * Signs a team's statements, sends them to the server and provides the checks that come before. A
 * draft becomes the device's new head only after the server has stored it, so a failed request
 * leaves the trusted state as it was. The checks compare the draft with the rules for changes, and
 * this device's revision of the rules with the highest one known for the account. `post` does not
 * run them itself: its callers have to, within the same `exclusive` block.
 */
import { setImmediate as nextTurn } from 'node:timers/promises'
import { fromB64U } from '#core-model/bytes'
import { errorWithText } from '#core-model/error-text'
import { internalError } from '#core-model/errors'
import type { TrustedStatement } from '#crypto/checker/accept'
import { authorizeChange } from '#crypto/checker/check'
import { canonicalDraft, verifierRev } from '#crypto/checker/drafts'
import {
  decodeAnyTeamStatement,
  signAnyTeamStatement,
  type TeamStatement,
  teamStatementHash,
} from '#crypto/statements/codec'
import type { TeamStatementV3 } from '#crypto/statements/statement-v3'
import { isMissingRoute, toVelmarchError } from '../client/errors.ts'
import { readNotes, recordHead } from './account-heads.ts'
import { withheld } from './chain.ts'
import { chainStateOf, fieldsOf, noteAccepted } from './chain-state.ts'
import { fingerprintOf } from './member-keys.ts'
import type { Me, TrustState } from './state.ts'

/**
 * The server's code for an epoch that already has a statement. `post` turns it into `false`; other
 * failures are thrown.
 */
export const EPOCH_TAKEN = 'TEAM_STATEMENT_EPOCH'

/** The account that signs on this device. */
export async function signerOf(state: TrustState): Promise<Me> {
  // Callers read the team's record right after this call, so the state has to be loaded even where
  // they need only the account.
  await state.load()
  const { me } = state
  if (!me) throw errorWithText('LOCKED_account')
  return me
}

/**
 * Signs a team's next statement, and trusts it once the server has stored it. To be called within `exclusive`. Returns
 * false if another device was faster.
 */
export async function post(state: TrustState, draft: TeamStatement): Promise<boolean> {
  const { ports } = state
  const { teamId } = draft
  const { userId, keys } = await signerOf(state)
  // Has to be read before `takeHead` replaces it, since the new head is compared with it.
  const before = state.heads.get(teamId)
  const signed = signAnyTeamStatement(ports.crypto, draft, userId, keys.signSk)
  try {
    await ports.api['teams.statements.post']({ params: { id: teamId }, body: signed })
  } catch (error) {
    const failure = toVelmarchError(error)
    if (failure.code === EPOCH_TAKEN) return false
    if (!isMissingRoute(failure)) throw failure
    throw withheld("The server did not keep the team's signed member list; nothing was changed")
  }
  await state.noteServed()
  state.teams.markChanged()

  // Lets waiting events run before the decoding and hashing, which block the thread.
  await nextTurn()
  // Decodes the bytes that were signed instead of reusing the draft, so that the statement and its
  // hash belong to exactly what the server stored.
  const bytes = fromB64U(signed.body)
  const head = { signed, statement: decodeAnyTeamStatement(bytes), hash: teamStatementHash(bytes), bytes }
  const chain = chainStateOf(state.record(teamId))
  // After epoch 7, a draft with epoch 8 is no jump, but one with 9 is. A first statement is none
  // either.
  const isJump = before !== undefined && draft.epoch !== before.statement.epoch + 1
  // Changes `chain` in place. `fieldsOf(chain)` below stores the result, so this has to come
  // first.
  noteAccepted(chain, before, head, { patchBytes: 0, isJump, userId, ...state.moment })
  state.takeHead(head)
  state.setStatus(teamId, { isAtLatest: true, isLost: false })
  // Whoever the new statement lists needs no restoring. If Ben and Eve are restorable and it lists
  // Ben, only Eve's entry remains.
  const listed = new Set(head.statement.members.map((member) => member.userId))
  await state.update(teamId, ({ restorable }) => ({
    ...fieldsOf(chain),
    statement: signed,
    accepted: true,
    problem: null,
    keyChange: null,
    refused: null,
    ...(restorable && {
      restorable: Object.fromEntries(Object.entries(restorable).filter(([member]) => !listed.has(member))),
    }),
  }))
  await recordHead(state, teamId, head)
  return true
}

/** How much access others than the owner may give. */
const GRANT_RULES = new Set(['R-A4', 'R-A5'])

/** Checks, before signing, whether every device will accept the draft. */
export async function authorizeOwn(
  state: TrustState,
  { statement, bytes }: TrustedStatement & { statement: TeamStatementV3 },
  draft: TeamStatementV3,
): Promise<void> {
  const { userId, keys } = await signerOf(state)
  const { ownerSignerRev, seenDeleted } = state.record(draft.teamId)
  const canonical = canonicalDraft(draft)
  if (canonical.next.v !== 3) return
  await nextTurn()
  // Returns the broken rule, or nothing if the draft is allowed.
  const refusal = authorizeChange(statement, canonical.next, userId, {
    side: 'device',
    now: state.now,
    signerFp: fingerprintOf(keys),
    ownerSignerRev,
    seenDeleted: new Set(seenDeleted.map(({ vaultId }) => vaultId)),
    bytes: { prev: bytes.length, next: canonical.bytes.length },
  })
  if (!refusal) return
  const { rule, path, message } = refusal
  throw GRANT_RULES.has(rule)
    ? errorWithText('TEAM_CHANGE_NOT_ALLOWED_access', { rule, path })
    : notAllowed('change', message, { rule, path })
}

/**
 * Only creates the error; the caller has to throw it.
 */
export function notAllowed(what: 'change' | 'repair', reason: string, details?: Record<string, unknown>) {
  return internalError('TEAM_CHANGE_NOT_ALLOWED', `This ${what} can't be signed: ${reason}`, details)
}

/** An owner must not sign with older rules than another of their devices has used. */
export async function isOwnerUpToDate(state: TrustState, teamId: string): Promise<boolean> {
  // Equal revisions suffice: with 5 here and 5 as the highest, signing is allowed, with 6 it is
  // not. `takeOver` then waits for a later refresh, whereas `mustBeUpToDate` throws.
  return verifierRev >= (await highestRevision(state, teamId))
}

export async function mustBeUpToDate(state: TrustState, teamId: string): Promise<void> {
  const highest = await highestRevision(state, teamId)
  if (verifierRev >= highest) return
  throw errorWithText('TEAM_APP_UPDATE_REQUIRED', { verifierRev, highest })
}

async function highestRevision(state: TrustState, teamId: string): Promise<number> {
  const { devices } = await readNotes(state)
  const revisions = Object.values(devices).map((device) => device.verifierRev)
  // The record's own revision also counts, so there is a result even if no device has left a note.
  return Math.max(state.record(teamId).ownerSignerRev, ...revisions)
}
