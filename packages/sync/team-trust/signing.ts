import { VelmarchError } from '#core-model/errors'
import type { TeamStatement } from '#crypto/statements/codec'
import type { TrustState } from './state.ts'

/** May run twice, each time on a fresh draft: it depends on nothing but the draft and values fixed before. */
export type StatementEdit = (draft: TeamStatement) => void | Promise<void>

/** The team's verified statement, read from the server first. Null while the team has none. */
export async function currentStatement(_state: TrustState, _teamId: string): Promise<TeamStatement | null> {
  throw new VelmarchError('NOT_AVAILABLE', 'This build has no teams')
}

/** As `currentStatement`; signs the first one of the owner's team that has none yet. */
export async function ensureSigned(_state: TrustState, _teamId: string): Promise<TeamStatement | null> {
  throw new VelmarchError('NOT_AVAILABLE', 'This build has no teams')
}

/** Signs the team's next statement with one edit, and posts it. Signs nothing while the server keeps no statements. */
export async function amend(_state: TrustState, _teamId: string, _edit: StatementEdit): Promise<void> {
  throw new VelmarchError('NOT_AVAILABLE', 'This build has no teams')
}
