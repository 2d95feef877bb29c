import { comparePolicy } from './policy.ts'
import type { PolicyRow, PolicyValue, PolicyValues } from './policy-catalogue.ts'
import { compareSemver, isSemver } from '../semver.ts'

const LABEL = String.raw`[a-z\d](?:[a-z\d-]{0,61}[a-z\d])?`
const PORT = String.raw`(?:[1-9]\d{0,3}|[1-5]\d{4}|6[0-4]\d{3}|65[0-4]\d\d|655[0-2]\d|6553[0-5])`

/** A web origin in its one form: lower case, no path, no port that goes without saying. http only to this computer. */
export const ORIGIN = new RegExp(
  String.raw`^(?:https://${LABEL}(?:\.${LABEL})*(?::(?!443$)${PORT})?|http://(?:localhost|127\.0\.0\.1)(?::(?!80$)${PORT})?)$`,
)
const ORIGIN_MAX = 'https://'.length + 253 + ':65535'.length

/** Whether a team may sign this value for a key with such values. */
export function isValidPolicy(values: PolicyValues, value: PolicyValue): boolean {
  switch (values.kind) {
    case 'switch':
      return typeof value === 'boolean'
    case 'choice':
      return typeof value === 'string' && values.values.includes(value)
    case 'range':
      return isInteger(value) && value >= values.min && value <= values.max
    case 'retention':
      return value === 0 || (isInteger(value) && value >= values.min)
    case 'semver':
      return isSemver(value) && !value.includes('+')
    case 'origins':
      return Array.isArray(value) && value.length <= values.max && value.every(isNextOrigin)
  }
}

export type PolicyOrder = 'stricter' | 'looser' | 'same' | 'apart' | 'lowered'

/**
 * What signing the first value in place of the second does. Two allow lists that each hold something the other lacks
 * are "apart". "lowered" is fewer days where only more days count as a change that others may make.
 */
export function orderPolicy({ key, values }: PolicyRow, a: PolicyValue, b: PolicyValue): PolicyOrder {
  const order = isSemver(a) && isSemver(b) ? compareSemver(b, a) : comparePolicy(key, a, b)
  if (Number.isNaN(order)) return 'apart'
  if (order === 0) return 'same'
  if (order > 0) return 'looser'
  return values.kind === 'range' && values.stricter === 'none' ? 'lowered' : 'stricter'
}

const isInteger = (value: PolicyValue): value is number => Number.isSafeInteger(value)

/** Ascending, so that no origin is there twice. */
const isNextOrigin = (origin: string, index: number, all: string[]): boolean =>
  origin.length <= ORIGIN_MAX && ORIGIN.test(origin) && (index === 0 || all[index - 1]! < origin)
