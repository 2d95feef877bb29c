import { setImmediate as nextTurn } from 'node:timers/promises'
import type { TeamStatementItemWire } from '#contract/api/team-chain'
import { checkStatement, type TrustedStatement } from '#crypto/checker/accept'
import { authorizeChange, ownerSigned } from '#crypto/checker/check'
import { keyOf } from '#crypto/checker/compare'
import { isSigner } from '#crypto/checker/permissions'
import {
  decodeAnyTeamStatement,
  openTeamStatementBytes,
  type TeamStatement,
  teamStatementHash,
  type TeamStatementWire,
} from '#crypto/statements/codec'
import type { TeamStatementV3 } from '#crypto/statements/statement-v3'
import { toB64U } from '#core-model/bytes'
import { concernsAccount, toVelmarchError } from '../client/errors.ts'
import { bytesOf, FULL_PAGE, invalid, MAX_PAGES } from './chain.ts'
import { type ChainState, chainStateOf, noteAccepted } from './chain-state.ts'
import { fingerprintOf } from './member-keys.ts'
import type { Me, TrustState } from './state.ts'

/** The server's statements after this device's head, and how far they can be followed. */
export interface ServerTail {
  /** The last statement that this device accepts. */
  base: TrustedStatement
  /** The last statement that an honest server could have accepted. */
  honest: TrustedStatement
  newest: { epoch: number; hash: string }
  /** False if the server has gone on from another statement, after it was restored from a backup. */
  followsHead: boolean
  /** Whether an honest server could have accepted all of them. */
  isHonest: boolean
  /** The latest date among those statements. */
  datedAt: number
  /** The signer who first listed each vault. */
  makers: Map<string, string>
}

/** Needed for the owner's repair, which has to follow the server's newest statement whatever is wrong with it. */
export function readServerTail(state: TrustState, head: TrustedStatement, me: Me): Promise<ServerTail> {
  return new TailReading(state, head, me).run()
}

class TailReading {
  readonly #state: TrustState
  readonly #me: Me
  readonly #tail: ServerTail
  /** Updated like in any reading, but never saved. */
  readonly #chain: ChainState
  #isAccepting = true

  constructor(state: TrustState, head: TrustedStatement, me: Me) {
    this.#state = state
    this.#me = me
    this.#chain = chainStateOf(state.record(head.statement.teamId))
    this.#tail = {
      base: head,
      honest: head,
      isHonest: true,
      followsHead: true,
      datedAt: 0,
      makers: new Map(),
      newest: { epoch: head.statement.epoch, hash: head.hash },
    }
  }

  async run(): Promise<ServerTail> {
    const { teamId } = this.#tail.base.statement
    for (let page = 0; page < MAX_PAGES; page++) {
      const after = this.#tail.newest.epoch
      const answer = await this.#state.ports.api['teams.statements.list']({
        params: { id: teamId },
        query: { after, full: true },
      })
      const { statements, more = statements.length >= FULL_PAGE } = answer
      for (const item of statements) {
        await nextTurn()
        if (item.epoch > this.#tail.newest.epoch) await this.#take(item)
      }
      if (!more || statements.length === 0) break
    }
    return this.#tail
  }

  async #take({ epoch, signerId, signature, body }: TeamStatementItemWire): Promise<void> {
    const { newest } = this.#tail
    if (body === undefined) throw invalid("the server's tail has no full body", { epoch })
    const isNext = epoch === newest.epoch + 1
    const bytes = bytesOf(body)
    const hash = teamStatementHash(bytes)
    if (this.#tail.isHonest && isNext) {
      const signed = { epoch, signerId, signature, body }
      const next = (this.#isAccepting && (await this.#accept(signed, bytes))) || (await this.#follow(signed, bytes))
      if (next) this.#note(next)
      else this.#tail.isHonest = false
    }
    if (!isNext || (!this.#tail.isHonest && !mayFollow(bytes, newest.hash))) this.#tail.followsHead = false
    this.#tail.newest = { epoch, hash }
  }

  /** Verifies a statement like any other reading of the chain. */
  async #accept(signed: TeamStatementWire, bytes: Uint8Array): Promise<TrustedStatement | undefined> {
    const { ports, keys, now } = this.#state
    const { base } = this.#tail
    const { ownerSignerRev, seenDeleted } = this.#chain
    const context = {
      now,
      ownerSignerRev,
      seenDeleted: new Set(seenDeleted.keys()),
      bytes,
      earlierKeysOf: keys.allEarlier,
    }
    const { teamId } = base.statement
    try {
      const keysOf = (userId: string) => keys.fresh(userId)
      const next = await checkStatement(ports.crypto, teamId, base, signed, keysOf, this.#me, context)
      const arrival = { patchBytes: 0, isJump: false, userId: this.#me.userId, ...this.#state.moment }
      noteAccepted(this.#chain, base, next, arrival)
      this.#tail.base = next
      return next
    } catch (error) {
      if (concernsAccount(toVelmarchError(error))) throw error
      this.#isAccepting = false
      return undefined
    }
  }

  /** Verifies a statement like the server, which knows less than this device and may therefore have accepted more. */
  async #follow(signed: TeamStatementWire, bytes: Uint8Array): Promise<TrustedStatement | undefined> {
    const { honest } = this.#tail
    const { signerId } = signed
    const before = honest.statement
    if (before.v !== 3) return undefined
    const signerFp = before.transferTo?.userId === signerId ? before.transferTo.fp : keyOf(before, signerId)
    const statement = signerFp && (await this.#open(honest, signed, bytes, signerFp))
    if (!statement) return undefined
    const refusal = authorizeChange(before, statement, signerId, {
      side: 'device',
      now: this.#state.now,
      ownerSignerRev: this.#chain.ownerSignerRev,
      signerFp: signerId === before.ownerId ? undefined : signerFp,
      bytes: { prev: honest.bytes.length, next: bytes.length },
    })
    if (refusal) return undefined
    if (ownerSigned(statement)) this.#chain.ownerSignerRev = Math.max(this.#chain.ownerSignerRev, statement.signerRev)
    return { signed: { ...signed, body: toB64U(bytes) }, statement, hash: teamStatementHash(bytes), bytes }
  }

  /** Undefined unless it is the next statement of the chain, signed by somebody who may sign. */
  async #open(
    before: TrustedStatement,
    signed: TeamStatementWire,
    bytes: Uint8Array,
    signerFp: string,
  ): Promise<TeamStatementV3 | undefined> {
    const { signerId, epoch } = signed
    const { ownerId, transferTo, teamId } = before.statement
    const maySign = [ownerId, transferTo?.userId].includes(signerId) || isDelegate(before.statement, signerId)
    if (!maySign) return undefined
    try {
      const current = await this.#state.keys.fresh(signerId)
      const isCurrent = fingerprintOf(current) === signerFp
      const keys = isCurrent ? current : await this.#state.keys.earlier(signerId, signerFp)
      if (!keys) return undefined
      const { statement } = openTeamStatementBytes(this.#state.ports.crypto, signed, bytes, keys.signPk)
      const isNext = statement.epoch === epoch && statement.prev === before.hash && statement.teamId === teamId
      return statement.v === 3 && isNext && statement.signedBy === signerId ? statement : undefined
    } catch (error) {
      if (concernsAccount(toVelmarchError(error))) throw error
      return undefined
    }
  }

  #note(next: TrustedStatement): void {
    const { makers } = this.#tail
    for (const { vaultId } of next.statement.vaults) if (!makers.has(vaultId)) makers.set(vaultId, next.signed.signerId)
    this.#tail.datedAt = Math.max(this.#tail.datedAt, next.statement.issuedAt)
    this.#tail.honest = next
  }
}

const isDelegate = (statement: TeamStatement, userId: string) => statement.v === 3 && isSigner(statement, userId)

/** Whether the statement could follow the one with this hash. Also true if it cannot be parsed. */
function mayFollow(bytes: Uint8Array, hash: string): boolean {
  try {
    return decodeAnyTeamStatement(bytes).prev === hash
  } catch {
    return true
  }
}
