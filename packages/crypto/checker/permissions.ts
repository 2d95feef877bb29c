/*
 * Derives what a member may do from the roles and members of one statement. Everybody whose role
 * is not "member" has all permissions; a member has only those of the role that roleId points to.
 */
import { ALL_PERMS, isSigningRole, type Permission } from '#core-model/account/team-permissions'
import type { Member, TeamStatementV3 } from '../statements/statement-v3.ts'

/**
 * A missing or unknown roleId yields an empty list. Filtering ALL_PERMS keeps its order and drops
 * unknown names.
 */
export function permsOf({ roles }: TeamStatementV3, row: Member): readonly Permission[] {
  if (row.role !== 'member') return ALL_PERMS
  const role = roles.find(({ roleId }) => roleId === row.roleId)
  return ALL_PERMS.filter((permission) => role?.perms.includes(permission))
}

export function holds(statement: TeamStatementV3, userId: string, permission: Permission): boolean {
  const row = statement.members.find((member) => member.userId === userId)
  return row !== undefined && permsOf(statement, row).includes(permission)
}

export function isSigner(statement: TeamStatementV3, userId: string): boolean {
  return signersOf(statement).has(userId)
}

/** Everybody with a permission to sign. */
export function signersOf({ roles, members }: TeamStatementV3): Set<string> {
  // The set admits undefined in its type so that has() accepts members without a roleId.
  const roleIds = new Set<string | undefined>(roles.filter(isSigningRole).map(({ roleId }) => roleId))
  return new Set(
    members.filter(({ role, roleId }) => role !== 'member' || roleIds.has(roleId)).map((row) => row.userId),
  )
}

/**
 * Any roleId makes a member not plain, even if that role grants nothing.
 */
export function isPlainMember({ role, roleId }: Member): boolean {
  return role === 'member' && roleId === undefined
}
