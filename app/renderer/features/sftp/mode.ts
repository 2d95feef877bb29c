/** The permissions of owner, group and others. The special bits and the file type are neither shown nor changed. */
export const PERM_MASK = 0o777

export const ROLES = ['owner', 'group', 'other'] as const
export const RIGHTS = ['r', 'w', 'x'] as const

export const bitOf = (role: (typeof ROLES)[number], right: (typeof RIGHTS)[number]): number =>
  0o400 >> (ROLES.indexOf(role) * 3 + RIGHTS.indexOf(right))

export const modeToOctalString = (mode: number): string => (mode & PERM_MASK).toString(8).padStart(3, '0')

export const octalStringToValue = (text: string): number | undefined =>
  /^[0-7]{1,4}$/.test(text) ? Number.parseInt(text, 8) & PERM_MASK : undefined

export const modeToRwxString = (mode: number): string =>
  ROLES.flatMap((role) => RIGHTS.map((right) => (mode & bitOf(role, right) ? right : '-'))).join('')
