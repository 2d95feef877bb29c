import { setImmediate as nextTurn } from 'node:timers/promises'
import { fromB64U, toB64U } from '#core-model/bytes'
import { errorWithText } from '#core-model/error-text'
import { internalError, VelmarchError } from '#core-model/errors'
import { createLogger } from '#core-model/logger'
import type { ListTeamStatementsResponse, TeamStatementItemWire } from '#contract/api/team-chain'
import { checkStatement, type PublicKeys, signersKeys, type TrustedStatement } from '#crypto/checker/accept'
import {
  type LinkContext,
  jumpRefusal,
  OWNER_CHANGED,
  OWNER_KEY_CHANGED,
  ownerLinkRefusal,
  supersedesRefusal,
} from '#crypto/checker/owner-link'
import { openTeamStatementBytes, type TeamStatementWire, teamStatementHash } from '#crypto/statements/codec'
import { applyTeamPatch } from '#crypto/statements/patch'
import type { TeamStatementV3 } from '#crypto/statements/statement-v3'
import { concernsAccount, isMissingRoute, toVelmarchError } from '../client/errors.ts'
import { type ChainState, noteAccepted } from './chain-state.ts'
import { checkFirstSigner, firstSelf } from './first-statement.ts'
import { fingerprintOf } from './member-keys.ts'
import type { RefusedStatement } from './records.ts'
import type { Me, TrustState } from './state.ts'

const logger = createLogger('core-sync')

export const MAX_PAGES = 100
/** The page size of a server that does not say whether more statements follow. */
export const FULL_PAGE = 200
/** The number of whole bodies to fetch after their patches failed. Each can be half a megabyte. */
const MAX_REFETCHES = 32
/** The smallest page size, in bytes, that servers accept. The page has one statement in any case. */
const ONE_STATEMENT = 1024

const PRUNED = 'TEAM_HISTORY_PRUNED'
/** Errors that need a decision by the person, and that no later statement can resolve. */
const ENDS_THE_READING: ReadonlySet<string> = new Set(['MEMBER_KEY_CHANGED', 'TEAM_VERSION_UNKNOWN'])

export interface ChainReadOptions {
  me: Me
  /** Updated with each accepted statement. */
  chain: ChainState
  /** The statement that an earlier reading refused. */
  refused: RefusedStatement | null
  /**
   * Throws at the first statement that is refused, and accepts a first statement only from this account. Otherwise the
   * reading continues, to look for a repair by the owner.
   */
  isStrict: boolean
  /** Called for each accepted statement. */
  onTaken?: (head: TrustedStatement) => void
}

export interface ChainRead {
  /** The newest verified statement. */
  head: TrustedStatement | undefined
  /** The server has no statements for this team. */
  isLegacy: boolean
  /** The hashes of the accepted statements, by epoch. */
  seen: Map<number, string>
  firstSigner: string | undefined
  /** The person has to accept the team again because of its first statement. */
  mustAskAgain: boolean
  error: { failure: VelmarchError; signed: TeamStatementWire } | null
  refused: RefusedStatement | null
  /** Statements that this device refused and a later statement of the owner replaced. */
  overruled: RefusedStatement[]
  splitView: boolean
  /** The reading stopped early, because it would have had to fetch too many whole bodies. */
  isBehind: boolean
  isComplete: boolean
}

/** Reads and verifies a team's new statements. Nothing is trusted just because the server says so. */
export function readChain(
  state: TrustState,
  teamId: string,
  start: TrustedStatement | undefined,
  options: ChainReadOptions,
): Promise<ChainRead> {
  return new ChainReading(state, teamId, start, options).run()
}

/** Thrown to stop a reading. What it has verified so far remains valid. */
const ended = new Error('The reading has ended')

class ChainReading {
  readonly #state: TrustState
  readonly #teamId: string
  readonly #options: ChainReadOptions
  readonly #read: ChainRead
  /** The body that the next patch applies to. */
  #base: Uint8Array | undefined
  #after: number
  /** Reads every statement, because the server's shortcut could not be verified. */
  #isReplay = false
  readonly #refetched = new Set<number>()

  constructor(state: TrustState, teamId: string, start: TrustedStatement | undefined, options: ChainReadOptions) {
    this.#state = state
    this.#teamId = teamId
    this.#options = options
    this.#base = start?.bytes
    this.#after = start?.statement.epoch ?? 0
    this.#read = {
      head: start,
      isLegacy: false,
      seen: new Map(),
      firstSigner: undefined,
      mustAskAgain: false,
      error: null,
      refused: null,
      overruled: [],
      splitView: false,
      isBehind: false,
      isComplete: true,
    }
  }

  async run(): Promise<ChainRead> {
    try {
      for (let page = 0; page < MAX_PAGES; page++) {
        const { anchor, statements, more = statements.length >= FULL_PAGE } = await this.#ask(page === 0)
        // Requests the same page again, this time with whole bodies.
        if (anchor && !this.#isReplay && (await this.#takeAnchor(anchor)) === 'replay') {
          this.#isReplay = true
          continue
        }
        for (const item of statements) {
          // A statement can be half a megabyte, and key presses are handled on this thread too.
          await nextTurn()
          await this.#takeItem(item)
        }
        const last = statements.at(-1)
        if (!last || !more) return this.#read
        this.#after = last.epoch
      }
      if (this.#options.isStrict) {
        const message = 'The team has more member list changes than this app reads'
        throw internalError('TEAM_STATEMENTS_TOO_MANY', message)
      }
      this.#read.isComplete = false
    } catch (error) {
      if (error !== ended) throw error
    }
    return this.#read
  }

  async #ask(isFirstPage: boolean): Promise<ListTeamStatementsResponse> {
    const { ports } = this.#state
    const form = this.#isReplay ? { full: true } : { patches: true }
    let answer: ListTeamStatementsResponse
    try {
      answer = await ports.api['teams.statements.list']({
        params: { id: this.#teamId },
        query: { after: this.#after, ...form },
      })
    } catch (error) {
      const failure = toVelmarchError(error)
      if (failure.code === PRUNED) this.#endPruned(failure, this.#after + 1)
      if (!isMissingRoute(failure)) throw failure
      if (isFirstPage && this.#state.mayBeLegacy(this.#teamId)) {
        this.#state.setStatus(this.#teamId, { lacksStatements: true })
        this.#read.isLegacy = true
        throw ended
      }
      this.#state.setStatus(this.#teamId, { lacksStatements: false })
      throw withheld("The server does not serve this team's signed member list")
    }
    this.#state.setStatus(this.#teamId, { lacksStatements: false })
    await this.#state.noteServed()
    return answer
  }

  /** Lets a device that is far behind skip to the owner's newest statement. */
  async #takeAnchor(anchor: TeamStatementWire): Promise<'replay' | undefined> {
    const { head } = this.#read
    const epoch = head?.statement.epoch ?? 0
    if (head && anchor.epoch <= epoch) return undefined
    const isNext = !head || anchor.epoch === epoch + 1
    const bytes = bytesOf(anchor.body)
    this.#base = bytes
    try {
      if (isNext) {
        await this.#takeNext(anchor, bytes, 0)
      } else {
        const next = await this.#judgeJump(head, anchor, bytes)
        if (next === 'replay') return next
        const { refused } = this.#options
        if (refused && refused.epoch <= anchor.epoch) this.#read.overruled.push(refused)
        this.#take(next, 0, true)
      }
    } catch (error) {
      const { code } = this.#refuse(error, anchor)
      if (!head || !isNext || ENDS_THE_READING.has(code)) this.#stop()
    }
    return undefined
  }

  async #judgeJump(
    head: TrustedStatement,
    anchor: TeamStatementWire,
    bytes: Uint8Array,
  ): Promise<TrustedStatement | 'replay'> {
    const { ownerId } = head.statement
    const { ports, now } = this.#state
    const keys = await this.#ownersKeys(head, anchor, bytes)
    let statement
    try {
      statement = openTeamStatementBytes(ports.crypto, anchor, bytes, keys.signPk).statement
      if (statement.v === 3 && statement.signedBy !== ownerId) throw invalid('the anchor names another signer')
    } catch (error) {
      // The team may have changed owners. Only the statements in between can show that.
      if (anchor.signerId !== ownerId) return 'replay'
      throw error
    }
    if (statement.v !== 3) return 'replay'
    if (statement.teamId !== this.#teamId) throw invalid('the anchor is for another team')

    const context = this.#linkContext(fingerprintOf(keys), now)
    const isLinkedBack = statement.supersedes && statement.supersedes.epoch <= head.statement.epoch
    const refusal = isLinkedBack
      ? supersedesRefusal(head.statement, statement, this.#options.chain.hashes, context)
      : jumpRefusal(head.statement, statement, context)
    if (refusal === null)
      return { signed: { ...anchor, signerId: ownerId }, statement, hash: teamStatementHash(bytes), bytes }
    const isOwnersWord = statement.supersedes || ownerLinkRefusal(head.statement, statement, context) === null
    if (isOwnersWord || refusal === OWNER_CHANGED || refusal === OWNER_KEY_CHANGED) return 'replay'
    throw invalid(`the anchor cannot be jumped to: ${refusal}`, { epoch: anchor.epoch })
  }

  async #takeItem(item: TeamStatementItemWire): Promise<void> {
    const { epoch, signerId, signature } = item
    const { head, refused } = this.#read
    if (!refused && head && epoch <= head.statement.epoch) return
    const { bytes, patchBytes } = await this.#bodyOf(item)
    this.#base = bytes
    const signed = { epoch, signerId, signature, body: toB64U(bytes) }
    if (refused) return this.#tryToSupersede(signed, bytes, refused)
    try {
      await this.#takeNext(signed, bytes, patchBytes)
    } catch (error) {
      await this.#retryWhole(error, signed, patchBytes)
    }
  }

  async #bodyOf({ epoch, body, patch }: TeamStatementItemWire): Promise<{ bytes: Uint8Array; patchBytes: number }> {
    if (body !== undefined) return { bytes: bytesOf(body), patchBytes: 0 }
    const difference = bytesOf(patch)
    try {
      if (this.#base) return { bytes: applyTeamPatch(this.#base, difference), patchBytes: difference.length }
    } catch {
      // The patch was made for another body, so the whole statement is needed.
    }
    const bytes = await this.#fetchWhole(epoch)
    if (bytes) return { bytes, patchBytes: difference.length }
    this.#read.isBehind = true
    return this.#stop()
  }

  /** A patch for another body may still apply without an error, but the signature then fails. */
  async #retryWhole(error: unknown, signed: TeamStatementWire, patchBytes: number): Promise<void> {
    const isPatched = patchBytes > 0 && toVelmarchError(error).code === 'CRYPTO_BAD_SIGNATURE'
    const bytes = isPatched ? await this.#fetchWhole(signed.epoch) : undefined
    if (!bytes) return this.#refuseAndContinue(error, signed)
    this.#base = bytes
    const whole = { ...signed, body: toB64U(bytes) }
    await this.#takeNext(whole, bytes, patchBytes).catch((failure: unknown) => this.#refuseAndContinue(failure, whole))
  }

  #refuseAndContinue(error: unknown, signed: TeamStatementWire): void {
    const { code } = this.#refuse(error, signed)
    if (ENDS_THE_READING.has(code) || this.#read.head?.statement.v !== 3) this.#stop()
  }

  /**
   * Undefined if this reading has fetched enough. A missing statement is returned as empty bytes, which then fail
   * verification.
   */
  async #fetchWhole(epoch: number): Promise<Uint8Array | undefined> {
    if (this.#refetched.has(epoch) || this.#refetched.size >= MAX_REFETCHES) return undefined
    this.#refetched.add(epoch)
    try {
      const { statements } = await this.#state.ports.api['teams.statements.list']({
        params: { id: this.#teamId },
        query: { after: epoch - 1, full: true, pageBytes: ONE_STATEMENT },
      })
      return bytesOf(statements.find((item) => item.epoch === epoch)?.body)
    } catch (error) {
      const failure = toVelmarchError(error)
      if (failure.code === PRUNED) this.#endPruned(failure, epoch)
      throw failure
    }
  }

  async #takeNext(signed: TeamStatementWire, bytes: Uint8Array, patchBytes: number): Promise<void> {
    const { head = null } = this.#read
    const { ports, keys, now } = this.#state
    const { chain, me, isStrict } = this.#options
    // A server that was restored from a backup has not got back every statement.
    const skipped = head && signed.epoch > head.statement.epoch + 1 && (await this.#judgeJump(head, signed, bytes))
    if (skipped && skipped !== 'replay') return this.#take(skipped, 0, true)
    if (!head && isStrict && signed.signerId !== me.userId) throw notOwner()
    if (!head) this.#read.mustAskAgain = await checkFirstSigner(this.#state, this.#teamId, signed)
    const seenDeleted = new Set(chain.seenDeleted.keys())
    const context = { now, ownerSignerRev: chain.ownerSignerRev, seenDeleted, bytes, earlierKeysOf: keys.allEarlier }
    const keysOf = (userId: string) => keys.of(userId)
    const self = head ? me : await firstSelf(this.#state, me, signed, bytes)
    const next = await checkStatement(ports.crypto, this.#teamId, head, signed, keysOf, self, context)
    this.#take(next, patchBytes, false)
  }

  #take(next: TrustedStatement, patchBytes: number, isJump: boolean): void {
    const { chain, me, onTaken } = this.#options
    const { head, seen } = this.#read
    noteAccepted(chain, head, next, { patchBytes, isJump, userId: me.userId, ...this.#state.moment })
    seen.set(next.statement.epoch, next.hash)
    if (!head) this.#read.firstSigner = next.signed.signerId
    this.#read.head = next
    onTaken?.(next)
  }

  /** After a refused statement, only the owner can continue the chain, from a statement that was verified here. */
  async #tryToSupersede(signed: TeamStatementWire, bytes: Uint8Array, refused: RefusedStatement): Promise<void> {
    const { head } = this.#read
    if (head?.statement.v !== 3) return
    let keys: PublicKeys
    let statement: TeamStatementV3
    try {
      keys = await this.#ownersKeys(head, signed, bytes)
      const opened = openTeamStatementBytes(this.#state.ports.crypto, signed, bytes, keys.signPk).statement
      if (opened.v !== 3 || !opened.supersedes || opened.teamId !== this.#teamId) return
      statement = opened
    } catch (error) {
      if (concernsAccount(toVelmarchError(error))) throw error
      // A signer other than the owner cannot repair the chain.
      return
    }
    const context = this.#linkContext(fingerprintOf(keys), this.#state.now)
    const refusal = supersedesRefusal(head.statement, statement, this.#options.chain.hashes, context)
    if (refusal === 'split') this.#read.splitView = true
    else if (refusal !== null) logger.warn('supersedes not taken by its link', { epoch: signed.epoch, reason: refusal })
    else {
      this.#read.overruled.push(refused)
      this.#read.refused = this.#read.error = null
      this.#take({ signed, statement, hash: teamStatementHash(bytes), bytes }, 0, true)
    }
  }

  async #ownersKeys(
    { statement }: TrustedStatement,
    signed: Omit<TeamStatementWire, 'body'>,
    bytes: Uint8Array,
  ): Promise<PublicKeys> {
    const { ports, keys } = this.#state
    const { ownerId: signerId } = statement
    const current = await keys.of(signerId)
    return signersKeys(ports.crypto, statement, { ...signed, signerId }, bytes, current, keys.allEarlier)
  }

  #linkContext(presentedFp: string, now: number): LinkContext {
    const { ownerSignerRev, seenDeleted } = this.#options.chain
    return { presentedFp, ownerSignerRev, seenDeleted, now }
  }

  #refuse(error: unknown, signed: TeamStatementWire): VelmarchError {
    const failure = toVelmarchError(error)
    // If the signer's keys could not be fetched, nothing is wrong with the statement.
    if (this.#options.isStrict || concernsAccount(failure)) throw failure
    const { epoch, signerId } = signed
    const { code } = failure
    this.#read.error = { failure, signed }
    if (!ENDS_THE_READING.has(code)) this.#read.refused = { epoch, signerId, code }
    return failure
  }

  #endPruned(failure: VelmarchError, epoch: number): never {
    if (this.#options.isStrict) throw failure
    this.#read.error = { failure, signed: { epoch, signerId: '', body: '', signature: '' } }
    return this.#stop()
  }

  /** Stops before the server's newest statement. */
  #stop(): never {
    this.#read.isComplete = false
    throw ended
  }
}

/** Returns empty bytes for invalid Base64url, which then fail verification like any other forgery. */
export function bytesOf(text = ''): Uint8Array {
  try {
    return fromB64U(text)
  } catch {
    return new Uint8Array()
  }
}

export function withheld(message: string, details?: Record<string, unknown>): VelmarchError {
  return internalError('TEAM_STATEMENTS_WITHHELD', message, details)
}

export const notOwner = () => errorWithText('FORBIDDEN_teamOwner')

/** `reason` is part of the message that the person reads. */
export function invalid(reason: string, details: Record<string, unknown> = {}): VelmarchError {
  return errorWithText('TEAM_STATEMENT_INVALID', { reason, ...details })
}
