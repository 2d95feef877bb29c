import { isSigningRole, type Permission } from '#core-model/account/team-permissions'
import type { TeamTrustView } from '#core-model/account/team-views'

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
