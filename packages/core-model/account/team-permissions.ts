/** Members with one of these permissions can sign changes of the team. */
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
export const ALL_PERMS: readonly Permission[] = [...SIGNING_PERMS, ...VIEW_PERMS]

export const isSigningRole = ({ perms }: { perms: readonly string[] }): boolean =>
  SIGNING_PERMS.some((permission) => perms.includes(permission))
