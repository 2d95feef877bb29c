import type { FsEntry } from '#core-model/files/fs-entry'

/** The permissions of owner, group and others. The special bits and the file type are neither shown nor changed. */
const PERM_MASK = 0o777

export const ROLES = ['owner', 'group', 'other'] as const
export const RIGHTS = ['r', 'w', 'x'] as const

export const bitOf = (role: (typeof ROLES)[number], right: (typeof RIGHTS)[number]): number =>
  0o400 >> (ROLES.indexOf(role) * 3 + RIGHTS.indexOf(right))

export const modeToOctalString = (mode: number): string => (mode & PERM_MASK).toString(8).padStart(3, '0')

export const modeToRwxString = (mode: number): string =>
  ROLES.flatMap((role) => RIGHTS.map((right) => (mode & bitOf(role, right) ? right : '-'))).join('')

export interface PermissionChange {
  /** The new values of the bits in `mask`. Each item keeps its other bits. */
  mode: number
  mask: number
  recursive: boolean
  only: 'all' | 'files' | 'dirs'
  uid?: number
  gid?: number
}

/** The state of the nine checkboxes and the octal field. */
export interface Bits {
  /** Bits that are set on every item. */
  mode: number
  /** Bits that are set on some of the items. */
  mixed: number
  /** Bits that the person has changed. */
  mask: number
  octal: string
}

export function seedBits(entries: readonly FsEntry[]): Bits {
  const onAll = entries.reduce((bits, { mode }) => bits & mode, PERM_MASK)
  const onSome = entries.reduce((bits, { mode }) => bits | mode, 0) & PERM_MASK
  return withOctal(onAll, onSome & ~onAll, 0)
}

export const setBit = ({ mode, mixed, mask }: Bits, bit: number, isSet: boolean): Bits =>
  withOctal(isSet ? mode | bit : mode & ~bit, mixed & ~bit, mask | bit)

export function typeOctal(bits: Bits, octal: string): Bits {
  const mode = octalStringToValue(octal)
  return mode === undefined ? { ...bits, octal } : { mode, mixed: 0, mask: PERM_MASK, octal }
}

export const isOctalValid = ({ octal, mixed }: Bits): boolean =>
  octalStringToValue(octal) !== undefined || (octal === '' && mixed !== 0)

/** The owner or group id that all items share. */
export function commonId([first, ...others]: readonly FsEntry[], id: 'uid' | 'gid'): number | undefined {
  return others.every((entry) => entry[id] === first?.[id]) ? first?.[id] : undefined
}

export const isIdValid = (text: string): boolean => /^\d{0,10}$/.test(text.trim())

/** Undefined if the field is blank or unchanged. */
export const changedId = (text: string, seed: number | undefined): number | undefined =>
  text.trim() === '' || Number(text) === seed ? undefined : Number(text)

const octalStringToValue = (text: string): number | undefined =>
  /^[0-7]{1,4}$/.test(text) ? Number.parseInt(text, 8) & PERM_MASK : undefined

const withOctal = (mode: number, mixed: number, mask: number): Bits => ({
  mode,
  mixed,
  mask,
  octal: mixed ? '' : modeToOctalString(mode),
})
