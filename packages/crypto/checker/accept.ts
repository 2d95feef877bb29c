import { fromB64U, toB64U } from '#core-model/bytes'
import { errorWithText } from '#core-model/error-text'
import { internalError } from '#core-model/errors'
import { publicKeyFingerprint } from '../member-keys.ts'
import { isCryptoError, type CryptoProvider } from '../provider.ts'
import {
  openTeamStatementBytes,
  teamStatementHash,
  type TeamStatement,
  type TeamStatementWire,
} from '../statements/codec.ts'
import type { TeamStatementV2 } from '../statements/statement-v2.ts'
import type { TeamStatementV3 } from '../statements/statement-v3.ts'
import type { CheckContext } from './change.ts'
import { authorizeChange, FUTURE_MAX_MS, isDatedBefore, KNOWN_AUTHZ, ownerSigned } from './check.ts'
import { catalogue } from './classify.ts'
import { keyOf } from './compare.ts'
import { ownerLinkRefusal } from './owner-link.ts'
import { isSigner } from './permissions.ts'
import type { Refusal } from './refusal.ts'
import { checkShape } from './shape.ts'

/** A verified statement, which the next one is checked against. */
export interface TrustedStatement {
  /** Has the complete body, even if the statement was received as a patch. */
  signed: TeamStatementWire
  statement: TeamStatement
  hash: string
  bytes: Uint8Array
}

export interface PublicKeys {
  boxPk: Uint8Array
  signPk: Uint8Array
}

type Known = 'side' | 'now' | 'ownerSignerRev' | 'seenDeleted' | 'maxReportedVersion'
export interface AcceptContext extends Pick<CheckContext, Known> {
  /** The body, if it was rebuilt from a patch. */
  bytes?: Uint8Array
  earlierKeysOf?: EarlierKeysOf
}

/** The keys that an account had before its present ones, from those with this fingerprint on. */
export type EarlierKeysOf = (userId: string, fingerprint: string) => Promise<readonly PublicKeys[]>

/**
 * The keys to verify a statement with: those that the statement before lists for the signer, or later ones of the same
 * account. There are several if it was reset since.
 */
export async function signersKeys(
  provider: CryptoProvider,
  prev: TeamStatement,
  wire: Omit<TeamStatementWire, 'body'>,
  bytes: Uint8Array,
  current: PublicKeys,
  earlierKeysOf: EarlierKeysOf,
): Promise<PublicKeys> {
  const { signerId } = wire
  const offered = prev.transferTo?.userId === signerId ? prev.transferTo.fp : undefined
  for (const listed of new Set([keyOf(prev, signerId), offered])) {
    if (listed === undefined || listed === publicKeyFingerprint(current.boxPk, current.signPk)) continue
    for (const earlier of await earlierKeysOf(signerId, listed))
      try {
        openTeamStatementBytes(provider, wire, bytes, earlier.signPk)
        return earlier
      } catch (error) {
        // Whatever else is wrong with the statement, these keys have signed it.
        if (!isCryptoError(error, 'CRYPTO_BAD_SIGNATURE')) return earlier
      }
  }
  return current
}

interface Signer {
  userId: string
  /** The fingerprint of the keys that verified the signature. */
  fp: string
  /** That of the keys which the account has now, and which its owner can read out. */
  currentFp: string
  /** Whether this account signed it with its own keys. */
  isSelf: boolean
}

/** The only way to get a `TrustedStatement`. Used by devices and by the account server. */
export async function checkStatement(
  provider: CryptoProvider,
  teamId: string,
  prev: TrustedStatement | null,
  wire: TeamStatementWire,
  keysOf: (userId: string) => Promise<PublicKeys>,
  self: { userId: string; keys: PublicKeys } | null,
  context: AcceptContext = {},
): Promise<TrustedStatement> {
  const { signerId, epoch } = wire
  const isSelf = self?.userId === signerId
  const { bytes = fromB64U(wire.body), earlierKeysOf } = context
  const current = isSelf ? self.keys : await keysOf(signerId)
  const keys =
    prev && earlierKeysOf ? await signersKeys(provider, prev.statement, wire, bytes, current, earlierKeysOf) : current
  const [fp, currentFp] = [keys, current].map(({ boxPk, signPk }) => publicKeyFingerprint(boxPk, signPk))
  const signer = { userId: signerId, fp: fp!, currentFp: currentFp!, isSelf }
  let statement: TeamStatement
  try {
    statement = openTeamStatementBytes(provider, wire, bytes, keys.signPk).statement
  } catch (error) {
    if (!isCryptoError(error, 'CRYPTO_BAD_VERSION')) throw error
    if (signsHere(prev, signer)) throw errorWithText('TEAM_VERSION_UNKNOWN', { epoch })
    reject('a statement of an unknown version, not signed by a signer', { epoch })
  }
  if (statement.teamId !== teamId) reject('it is for another team')
  // Later statements inherit the date, so it must not get into the chain. A team that already has one goes on.
  if (context.side === 'server' && statement.issuedAt > Math.max(latestDate(context), prev?.statement.issuedAt ?? 0))
    throw errorWithText('CLOCK_AHEAD')
  const next = { signed: { ...wire, body: toB64U(bytes) }, statement, hash: teamStatementHash(bytes), bytes }
  if (statement.v === 3) checkV3(prev, statement, bytes.length, signer, context)
  else checkV2(prev, statement, signer)
  return next
}

function checkV2(prev: TrustedStatement | null, s: TeamStatementV2, signer: Signer): void {
  const { epoch, ownerId } = s
  if (prev?.statement.v === 3) reject('it is a version 2 statement after version 3', { epoch })
  if (ownerId !== signer.userId) reject('it is not signed by the owner it names')
  const owners = s.members.filter(({ role }) => role === 'owner')
  if (!owners.some(({ userId, fp }) => userId === ownerId && fp === signer.fp)) {
    reject(NOT_LISTED)
  }
  if (owners.length > 1) reject('it names two owners')
  if (!prev) return
  const { userId } = signer
  const isOwner = userId === prev.statement.ownerId
  // A server that was restored from a backup may lack statements. What the owner signs says everything.
  if (!isOwner || epoch <= prev.statement.epoch + 1) mustFollow(prev, s)
  else mustBeLater(prev, s)
  if (isOwner) mustKeepOwnerKey(prev.statement, signer)
  else if (userId !== prev.statement.transferTo?.userId) {
    reject('it is signed by someone who is not the owner', { userId })
  } else mustHaveOfferedKey(prev.statement, signer)
}

function checkV3(
  prev: TrustedStatement | null,
  s: TeamStatementV3,
  size: number,
  signer: Signer,
  context: AcceptContext,
): void {
  const { epoch, authz, catalogue: number, issuedAt } = s
  const { side = 'device', now = Infinity, ownerSignerRev, seenDeleted, maxReportedVersion } = context
  if (s.signedBy !== signer.userId) reject('signedBy is not the signer', { epoch })
  if (!KNOWN_AUTHZ.includes(authz) || !catalogue(number)) {
    if (signsHere(prev, signer)) throw errorWithText('TEAM_VERSION_UNKNOWN', { epoch, authz, catalogue: number })
    reject('an unknown authz or catalogue, not signed by a signer', { epoch })
  }
  rejectRefused(checkShape(s), epoch)
  if (issuedAt > latestDate(context)) reject('it is dated more than 24 h ahead', { epoch })
  const isOwnerSigned = ownerSigned(s)
  const listsSigner = keyOf(s, s.ownerId) === signer.fp
  if (!prev) {
    if (isOwnerSigned && listsSigner) return
    reject('the first statement this device takes is not signed by the owner with its listed key')
  }
  const { statement } = prev
  // A server that was restored from a backup lacks statements. What its owner signs next holds without them.
  if (side === 'server' && epoch > statement.epoch + 1) {
    const link = { presentedFp: signer.fp, ownerSignerRev: ownerSignerRev ?? 0, seenDeleted: new Map(), now }
    const reason = ownerLinkRefusal(statement, s, link)
    if (reason) reject(reason, { epoch })
    return
  }
  mustFollow(prev, s)

  const isOwner = signer.userId === statement.ownerId
  if (statement.v !== 3) {
    if (!isOwner || s.ownerId !== statement.ownerId) reject('the upgrade is not signed by the owner', { epoch })
    mustKeepOwnerKey(statement, signer)
    if (!listsSigner) reject(NOT_LISTED, { epoch })
    return
  }
  if (isOwnerSigned && !listsSigner) reject(NOT_LISTED, { epoch })
  if (isOwner) mustKeepOwnerKey(statement, signer)
  else if (s.ownerId === signer.userId) mustHaveOfferedKey(statement, signer)
  const refusal = authorizeChange(statement, s, signer.userId, {
    side,
    now,
    ownerSignerRev,
    seenDeleted,
    maxReportedVersion,
    signerFp: isOwner ? undefined : signer.fp,
    bytes: { prev: prev.bytes.length, next: size },
  })
  rejectRefused(refusal, epoch)
}

/** Whether the signer may sign the next statement at all, whatever it contains. */
function signsHere(prev: TrustedStatement | null, { userId, fp, isSelf }: Signer): boolean {
  if (isSelf) return true
  if (!prev) return false
  const { statement } = prev
  if (statement.transferTo?.userId === userId) return statement.transferTo.fp === fp
  if (keyOf(statement, userId) !== fp) return false
  return userId === statement.ownerId || (statement.v === 3 && isSigner(statement, userId))
}

const latestDate = ({ now = Infinity }: AcceptContext): number => now + FUTURE_MAX_MS

function mustFollow(prev: TrustedStatement, next: TeamStatement): void {
  const { epoch } = next
  if (epoch !== prev.statement.epoch + 1) reject('it skips or repeats an epoch', { epoch })
  if (next.prev !== prev.hash) reject('it does not follow the statement before it', { epoch })
  mustBeLater(prev, next)
}

function mustBeLater({ statement }: TrustedStatement, next: TeamStatement): void {
  if (isDatedBefore(next, statement)) reject('it is dated before the statement before it', { epoch: next.epoch })
}

/** The person has to accept a changed key of the owner, after comparing safety numbers. */
function mustKeepOwnerKey(prev: TeamStatement, { userId, fp, currentFp: presented, isSelf }: Signer): void {
  const pinned = keyOf(prev, userId)
  if (isSelf || pinned === fp) return
  throw internalError('MEMBER_KEY_CHANGED', "The team owner's safety number changed", { userId, pinned, presented })
}

function mustHaveOfferedKey({ transferTo }: TeamStatement, { userId, fp }: Signer): void {
  if (transferTo?.userId !== userId || transferTo.fp === fp) return
  reject('the new owner signed with another key than the one ownership was offered to', { userId })
}

function rejectRefused(refusal: Refusal | null, epoch: number): void {
  if (refusal) reject(refusal.message, { epoch, rule: refusal.rule, path: refusal.path })
}

function reject(reason: string, details: Record<string, unknown> = {}): never {
  throw errorWithText('TEAM_STATEMENT_INVALID', { reason, ...details })
}

const NOT_LISTED = "it does not list its signer's key as the owner"
