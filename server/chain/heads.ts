import { fromB64U } from '#core-model/bytes'
import { decodeAnyTeamStatement, type TeamStatement } from '#crypto/statements/codec'
import type { Database } from '../database.ts'

/**
 * The newest statement of each team, decoded once: every request of a member asks for it, and a long one takes
 * milliseconds.
 */
export class Heads {
  readonly #database: Database
  readonly #heads = new Map<string, { epoch: number; statement: TeamStatement }>()

  constructor(database: Database) {
    this.#database = database
  }

  /** Nothing for a team that has signed none yet. */
  of(teamId: string): TeamStatement | undefined {
    const epoch = this.#database.get<{ epoch: number | null }>(
      'SELECT max(epoch) AS epoch FROM statements WHERE team_id = ?',
      teamId,
    )?.epoch
    if (!epoch) return undefined
    const known = this.#heads.get(teamId)
    if (known?.epoch === epoch) return known.statement
    const row = this.#database.get<{ body: string }>(
      'SELECT body FROM statements WHERE team_id = ? AND epoch = ?',
      ...[teamId, epoch],
    )
    if (!row) return undefined
    const statement = decodeAnyTeamStatement(fromB64U(row.body))
    this.#heads.set(teamId, { epoch, statement })
    return statement
  }
}
