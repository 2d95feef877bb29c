import { readersOf } from '../access.ts'
import type { ServerContext } from '../handler.ts'
import type { Peer } from './live.ts'

/** Tells everybody who can read a vault that its items have changed. */
export function notifyChange(context: ServerContext, vaultId: string, cause?: Peer): void {
  context.database.afterCommit(() =>
    context.live.tell(readersOf(context, vaultId), { type: 'changed', vaultIds: [vaultId] }, cause),
  )
}

/** Tells the members that the team, its vaults or its keys have changed. */
export function notifyTeam(context: ServerContext, teamId: string, cause?: Peer): void {
  notifyVaults(context, membersOf(context, teamId), cause)
}

/** Tells these accounts that the list of vaults open to them has changed. */
export function notifyVaults({ database, live }: ServerContext, userIds: Iterable<string>, cause?: Peer): void {
  database.afterCommit(() => live.tell(userIds, { type: 'vaults-changed' }, cause))
}

function membersOf({ database }: ServerContext, teamId: string): string[] {
  const rows = database.all<{ userId: string }>('SELECT user_id AS userId FROM members WHERE team_id = ?', teamId)
  return rows.map(({ userId }) => userId)
}
