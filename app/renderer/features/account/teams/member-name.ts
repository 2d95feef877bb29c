import type { TeamView } from '#contract/api/teams'

/** A member's name or email, or the id of somebody whom the team does not list. */
export function nameOf({ members }: Pick<TeamView, 'members'>, userId: string): string {
  const member = members.find((candidate) => candidate.userId === userId)
  return member?.name || member?.email || userId
}
