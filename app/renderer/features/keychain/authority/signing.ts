import type { KeyView } from '../../../keys/key-facts.ts'

export const HOUR_SEC = 3600
const DEFAULT_MAX_VALIDITY_SEC = 7 * 24 * HOUR_SEC

/** The longest validity of a certificate that a key signs, or would sign as an authority. */
export const maxValiditySec = ({ ca }: KeyView): number => ca?.maxValiditySec ?? DEFAULT_MAX_VALIDITY_SEC

export const parsePrincipals = (text: string): string[] => [...new Set(text.match(/[^\s,]+/g))]
