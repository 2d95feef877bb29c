import type { Member, TeamStatementV3 } from '../statements/statement-v3.ts'

export const SIGNING_PERMS = [
  'members.invite',
  'members.remove',
  'vaults.create',
  'vaults.share',
  'vaults.rotate',
  'vaults.delete',
  'policies.manage',
] as const
export const VIEW_PERMS = ['reports.view', 'audit.export'] as const

export type Permission = (typeof SIGNING_PERMS | typeof VIEW_PERMS)[number]

const ALL: readonly Permission[] = [...SIGNING_PERMS, ...VIEW_PERMS]

export function permsOf({ roles }: TeamStatementV3, row: Member): readonly Permission[] {
  if (row.role !== 'member') return ALL
  const role = roles.find(({ roleId }) => roleId === row.roleId)
  return ALL.filter((permission) => role?.perms.includes(permission))
}

export function holds(statement: TeamStatementV3, userId: string, permission: Permission): boolean {
  const row = statement.members.find((member) => member.userId === userId)
  return row !== undefined && permsOf(statement, row).includes(permission)
}

export function isSigner(statement: TeamStatementV3, userId: string): boolean {
  return signersOf(statement).has(userId)
}

/** Everyone who holds a signing permission. */
export function signersOf({ roles, members }: TeamStatementV3): Set<string> {
  const signing = roles.filter(({ perms }) => SIGNING_PERMS.some((permission) => perms.includes(permission)))
  const roleIds = new Set<string | undefined>(signing.map(({ roleId }) => roleId))
  return new Set(
    members.filter(({ role, roleId }) => role !== 'member' || roleIds.has(roleId)).map((row) => row.userId),
  )
}

export function isPlainMember({ role, roleId }: Member): boolean {
  return role === 'member' && roleId === undefined
}
