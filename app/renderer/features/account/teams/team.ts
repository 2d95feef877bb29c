import type { TeamView } from '#contract/api/teams'
import { isSigningRole, type Permission } from '#core-model/account/team-permissions'
import type { TeamTrustView } from '#core-model/account/team-views'
import type { Vault } from '#core-model/records/entities'

/** A team as the server lists it, with what this device knows about it. */
export interface TeamProps {
  team: TeamView
  /** The team's vaults. */
  vaults: readonly Vault[]
  /** The user id of this account. */
  meId: string | null
  /** Undefined for a team that this device has not checked yet. */
  view: TeamTrustView | undefined
}

export type MemberOfTeam = TeamView['members'][number]

/** A member's name or email address, or the id if the team does not list them. */
export function nameOf({ members }: Pick<TeamView, 'members'>, userId: string): string {
  const member = members.find((candidate) => candidate.userId === userId)
  return member?.name || member?.email || userId
}

/** The team's name in characters that every file system accepts. */
export function fileNameOf(teamName: string): string {
  const name = teamName.replaceAll(/[^\w.-]+/g, '-')
  return /[a-z\d]/i.test(name) ? name : 'team'
}

/** Whether this account may make such a change itself, as the owner or through its role. */
export function mayChange(view: TeamTrustView | undefined, isOwner: boolean, permission: Permission): boolean {
  if (isOwner) return true
  return view?.version === 3 && view.authz === 2 && view.myPerms?.includes(permission) === true
}

/** Only the owner can remove a member who has a role. */
export function hasRole(view: TeamTrustView | undefined, userId: string): boolean {
  const member = view?.members.find((candidate) => candidate.userId === userId)
  return member !== undefined && (member.role !== 'member' || member.roleId !== undefined)
}

/** Only the owner can change the access of a member who signs changes. */
export function isSigner(view: TeamTrustView | undefined, userId: string): boolean {
  const member = view?.members.find((candidate) => candidate.userId === userId)
  if (!member) return false
  const role = view?.roles?.find(({ roleId }) => roleId === member.roleId)
  return member.role !== 'member' || (role !== undefined && isSigningRole(role))
}
