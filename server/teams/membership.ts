import type { ServerContext } from '../handler.ts'

/** Undefined if the team does not exist. */
export function ownerOf({ database }: ServerContext, teamId: string): string | undefined {
  return database.get<{ ownerId: string }>('SELECT owner_id AS ownerId FROM teams WHERE id = ?', teamId)?.ownerId
}

/** The owner is a member too. */
export function isMember({ database }: ServerContext, teamId: string, userId: string): boolean {
  return database.get('SELECT 1 FROM members WHERE team_id = ? AND user_id = ?', teamId, userId) !== undefined
}
