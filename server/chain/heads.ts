import { fromB64U } from '#core-model/bytes'
import { decodeAnyTeamStatement, type TeamStatement } from '#crypto/statements/codec'
import type { Database } from '../database.ts'

/** Above this many teams, the one that was not asked for longest is decoded again. */
const MAX_HEADS = 2000

/**
 * The newest statement of each team, decoded once: every request of a member asks for it, and a long one takes
 * milliseconds.
 */
export class Heads {
  readonly #database: Database
  readonly #heads = new Map<string, { signature: string; statement: TeamStatement }>()

  constructor(database: Database) {
    this.#database = database
  }

  /** Nothing for a team that has signed none yet. */
  of(teamId: string): TeamStatement | undefined {
    const head = this.#database.get<{ epoch: number; signature: string }>(
      'SELECT epoch, signature FROM statements WHERE team_id = ? ORDER BY epoch DESC LIMIT 1',
      teamId,
    )
    if (!head) return undefined
    // An epoch would not tell: one that was undone may be given again.
    const { epoch, signature } = head
    const known = this.#heads.get(teamId)
    const statement = known?.signature === signature ? known.statement : this.#read(teamId, epoch)
    this.#heads.delete(teamId)
    this.#heads.set(teamId, { signature, statement })
    const [oldest] = this.#heads.keys()
    if (this.#heads.size > MAX_HEADS && oldest !== undefined) this.#heads.delete(oldest)
    return statement
  }

  #read(teamId: string, epoch: number): TeamStatement {
    const { body } = this.#database.get<{ body: string }>(
      'SELECT body FROM statements WHERE team_id = ? AND epoch = ?',
      ...[teamId, epoch],
    )!
    return decodeAnyTeamStatement(fromB64U(body))
  }
}
