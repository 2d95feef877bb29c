import type { NewestStatement } from '#contract/api/team-chain'
import { fromB64U } from '#core-model/bytes'
import { decodeAnyTeamStatement, type TeamStatement } from '#crypto/statements/codec'
import type { Database } from '../database.ts'

/** With more teams than this, the least recently used one is decoded again. */
const MAX_HEADS = 2000

/**
 * Caches the newest statement of each team: every request of a member needs it, and decoding a long one takes
 * milliseconds.
 */
export class Heads {
  readonly #database: Database
  readonly #heads = new Map<string, { signature: string; statement: TeamStatement }>()

  constructor(database: Database) {
    this.#database = database
  }

  /** Undefined if the team has not signed a statement yet. */
  of(teamId: string): TeamStatement | undefined {
    const head = this.newest(teamId)
    if (!head) return undefined
    // The epoch alone is not enough to compare: after a rollback it may be used again.
    const { epoch, signature } = head
    const known = this.#heads.get(teamId)
    const statement = known?.signature === signature ? known.statement : this.#read(teamId, epoch)
    this.#heads.delete(teamId)
    this.#heads.set(teamId, { signature, statement })
    const [oldest] = this.#heads.keys()
    if (this.#heads.size > MAX_HEADS && oldest !== undefined) this.#heads.delete(oldest)
    return statement
  }

  newest(teamId: string): NewestStatement | undefined {
    return this.#database.get(
      'SELECT epoch, signature FROM statements WHERE team_id = ? ORDER BY epoch DESC LIMIT 1',
      teamId,
    )
  }

  #read(teamId: string, epoch: number): TeamStatement {
    const { body } = this.#database.get<{ body: string }>(
      'SELECT body FROM statements WHERE team_id = ? AND epoch = ?',
      teamId,
      epoch,
    )!
    return decodeAnyTeamStatement(fromB64U(body))
  }
}
