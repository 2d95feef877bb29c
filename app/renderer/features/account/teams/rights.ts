import { isSigningRole, type Permission } from '#core-model/account/team-permissions'
import type { TeamTrustView } from '#core-model/account/team-views'

/** Whether this account may make such a change of the team itself: as the owner, or by the role that it was given. */
export function mayChange(view: TeamTrustView | undefined, isOwner: boolean, permission: Permission): boolean {
  if (isOwner) return true
  return view?.version === 3 && view.authz === 2 && view.myPerms?.includes(permission) === true
}

/** Only the owner removes somebody who has a role. */
export function hasRole(view: TeamTrustView | undefined, userId: string): boolean {
  const member = view?.members.find((candidate) => candidate.userId === userId)
  return member !== undefined && (member.role !== 'member' || member.roleId !== undefined)
}

/** Only the owner changes the access of somebody who signs changes of the team. */
export function isSigner(view: TeamTrustView | undefined, userId: string): boolean {
  const member = view?.members.find((candidate) => candidate.userId === userId)
  if (!member) return false
  const role = view?.roles?.find(({ roleId }) => roleId === member.roleId)
  return member.role !== 'member' || (role !== undefined && isSigningRole(role))
}
