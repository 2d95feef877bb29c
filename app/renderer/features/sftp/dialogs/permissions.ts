import type { FsEntry } from '#core-model/connect/prompts'
import { PERM_MASK, modeToOctalString, octalStringToValue } from '../mode.ts'

export interface PermissionChange {
  /** The bits to set, of those in `mask`. Every other bit stays as each item has it. */
  mode: number
  mask: number
  recursive: boolean
  only: 'all' | 'files' | 'dirs'
  uid?: number
  gid?: number
}

/** The nine boxes and the octal field that goes with them. */
export interface Bits {
  /** Set on every item. */
  mode: number
  /** Set on some items only. */
  mixed: number
  /** Changed by the person. */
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

/** The owner or group that all have. */
export function commonId([first, ...others]: readonly FsEntry[], id: 'uid' | 'gid'): number | undefined {
  return others.every((entry) => entry[id] === first?.[id]) ? first?.[id] : undefined
}

export const isIdValid = (text: string): boolean => /^\d{0,10}$/.test(text.trim())

/** None where the field is blank or holds what it began with. */
export const changedId = (text: string, seed: number | undefined): number | undefined =>
  text.trim() === '' || Number(text) === seed ? undefined : Number(text)

const withOctal = (mode: number, mixed: number, mask: number): Bits => ({
  mode,
  mixed,
  mask,
  octal: mixed ? '' : modeToOctalString(mode),
})
