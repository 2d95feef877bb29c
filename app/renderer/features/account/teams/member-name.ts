import type { TeamView } from '#contract/api/teams'

/** A member's name or email address, or the id if the team does not list them. */
export function nameOf({ members }: Pick<TeamView, 'members'>, userId: string): string {
  const member = members.find((candidate) => candidate.userId === userId)
  return member?.name || member?.email || userId
}
