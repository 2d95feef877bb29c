import { z } from 'zod'
import { createLogger } from '#core-model/logger'
import type { TrustedStatement } from '#crypto/checker/accept'
import type { TeamStatement } from '#crypto/statements/codec'
import { recordHead } from './account-heads.ts'
import { type ChainRead, readChain, withheld } from './chain.ts'
import { chainStateOf, fieldsOf } from './chain-state.ts'
import { LIST_MAX, type TeamRecord } from './records.ts'
import type { Me, TrustState } from './state.ts'

const logger = createLogger('core-sync')

export const WITHHELD = 'TEAM_STATEMENTS_WITHHELD'

/**
 * Reads a team's new statements and updates its record. To be called within `exclusive`. With `isStrict`, throws at the
 * first statement that is refused, and accepts a first statement only from this account. Otherwise problems are
 * recorded for the person.
 */
export async function readTeam(state: TrustState, teamId: string, me: Me, isStrict = false): Promise<void> {
  const { now } = state
  const before = state.record(teamId)
  const chain = chainStateOf(before)
  const start = state.heads.get(teamId)
  const taken: Taken = { members: new Set(), offers: [] }
  const read = await readChain(state, teamId, start, {
    me,
    chain,
    refused: isStrict ? null : before.refused,
    isStrict,
    onTaken: ({ statement: { members, epoch, transferTo } }) => {
      for (const { userId } of members) taken.members.add(userId)
      taken.offers.push({ epoch, transferTo })
    },
  })
  const { head, error } = read
  const isWithheld = error === null && differsFromAccount(state, teamId, read)
  if (head) state.takeHead(head)
  const isClean = read.isComplete && !read.refused && !read.isBehind && !read.splitView
  state.setStatus(teamId, { isAtLatest: isClean && !read.isLegacy })

  state.note(teamId, (record) => {
    const next = {
      ...record,
      ...(taken.offers.length > 0 && afterStatements(record, taken, read, me)),
      ...fieldsOf(chain),
    }
    if (head?.statement.v === 3) Object.assign(next, standingOf(record, read, head))
    if (error) return { ...next, ...afterError(next, error, now) }
    if (isWithheld) return { ...next, problem: { code: WITHHELD, at: now } }
    const isServedAgain = !read.isLegacy && next.problem?.code === WITHHELD
    return { ...next, ...(isServedAgain && { problem: null }) }
  })
  if (isWithheld) {
    state.setStatus(teamId, { lacksStatements: false })
    const message = "The server does not serve this team's signed member list as your other devices saw it"
    throw withheld(message, { epoch: state.recordedHeads[teamId]?.epoch })
  }
  if (head && !error) await recordHead(state, teamId, head)
}

/**
 * Whether another device of the account has verified a newer or a different statement than the server shows this one.
 */
function differsFromAccount({ recordedHeads }: TrustState, teamId: string, { head, seen, isLegacy }: ChainRead) {
  const recorded = recordedHeads[teamId]
  if (!recorded) return false
  if (isLegacy || !head || head.statement.epoch < recorded.epoch) return true
  const hash = head.statement.epoch === recorded.epoch ? head.hash : seen.get(recorded.epoch)
  return hash !== undefined && hash !== recorded.hash
}

/**
 * What is needed of the statements that were read. The statements themselves are not kept: there can be hundreds, of
 * half a megabyte each.
 */
interface Taken {
  members: Set<string>
  offers: Offer[]
}

function afterStatements(
  record: TeamRecord,
  { members, offers }: Taken,
  { head, mustAskAgain, firstSigner }: ChainRead,
  { userId }: Me,
): Partial<TeamRecord> {
  const { restorable, takeOverAccepted } = record
  return {
    statement: head?.signed ?? null,
    problem: null,
    takeOverAccepted: offers.every((offer) => isOffered(offer, userId, takeOverAccepted)) ? takeOverAccepted : null,
    ...(restorable && {
      restorable: Object.fromEntries(Object.entries(restorable).filter(([member]) => !members.has(member))),
    }),
    ...(mustAskAgain && firstSigner !== undefined && askAgain(record, firstSigner)),
  }
}

function standingOf(
  { overruled, refused }: TeamRecord,
  read: ChainRead,
  { statement }: TrustedStatement,
): Partial<TeamRecord> {
  const isSettled = read.overruled.some(({ epoch }) => epoch === refused?.epoch)
  const stillRefused = refused && !isSettled && refused.epoch > statement.epoch ? refused : null
  return {
    overruled: [...overruled, ...read.overruled].slice(-LIST_MAX),
    refused: read.refused ?? stillRefused,
    splitView: read.splitView,
    behind: read.isBehind,
  }
}

const KeyChange = z.object({
  userId: z.string(),
  pinned: z.string(),
  presented: z.string(),
  hold: z.boolean().default(false),
})

function afterError(
  record: TeamRecord,
  { failure: { code, details }, signed }: NonNullable<ChainRead['error']>,
  now: number,
): Partial<TeamRecord> {
  const change = code === 'MEMBER_KEY_CHANGED' ? KeyChange.safeParse(details).data : undefined
  if (change && !record.rejectedKeys.includes(change.presented))
    return { keyChange: { ...change, statement: signed }, ...(change.hold && askAgain(record, change.userId)) }
  logger.warn('team statement refused', { teamId: record.teamId, epoch: signed.epoch, code })
  return { problem: { code, at: now, epoch: signed.epoch } }
}

/** The person has to accept the team again, with its current owner. */
export function askAgain({ legacyOwnerId }: TeamRecord, signerId: string): Partial<TeamRecord> {
  const isOther = legacyOwnerId !== null && legacyOwnerId !== signerId
  return { accepted: false, ownerChanged: isOther ? { previousOwnerId: legacyOwnerId } : null }
}

type Offer = Pick<TeamStatement, 'epoch' | 'transferTo'>

/** Whether a statement still offers the team to this account, as the person accepted it. */
export function isOffered({ epoch, transferTo }: Offer, userId: string, accepted: TeamRecord['takeOverAccepted']) {
  if (!accepted || transferTo?.userId !== userId || epoch < accepted.epoch) return false
  return transferTo.fp === accepted.fp && (transferTo.leave ?? false) === accepted.leave
}
