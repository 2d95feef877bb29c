import { comparePolicy } from './policy.ts'
import type { PolicyRow, PolicyValue, PolicyValues } from './policy-catalogue.ts'
import { compareSemver, isSemver } from '../semver.ts'

const LABEL = String.raw`[a-z\d](?:[a-z\d-]{0,61}[a-z\d])?`
const PORT = String.raw`(?:[1-9]\d{0,3}|[1-5]\d{4}|6[0-4]\d{3}|65[0-4]\d\d|655[0-2]\d|6553[0-5])`

/** A normalized web origin: lower case, without a path or the default port. http is allowed only for this computer. */
export const ORIGIN = new RegExp(
  String.raw`^(?:https://${LABEL}(?:\.${LABEL})*(?::(?!443$)${PORT})?|http://(?:localhost|127\.0\.0\.1)(?::(?!80$)${PORT})?)$`,
)
const ORIGIN_MAX = 'https://'.length + 253 + ':65535'.length

/** Whether a team may sign this value for a policy with these possible values. */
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
 * Compares a new value `a` with the previous value `b`. Two allow lists that each have an entry of their own are
 * "apart". "lowered" means fewer days, for policies where others than the owner may only increase them.
 */
export function orderPolicy({ key, values }: PolicyRow, a: PolicyValue, b: PolicyValue): PolicyOrder {
  const order = isSemver(a) && isSemver(b) ? compareSemver(b, a) : comparePolicy(key, a, b)
  if (Number.isNaN(order)) return 'apart'
  if (order === 0) return 'same'
  if (order > 0) return 'looser'
  return values.kind === 'range' && values.stricter === 'none' ? 'lowered' : 'stricter'
}

const isInteger = (value: PolicyValue): value is number => Number.isSafeInteger(value)

/** Ensures ascending order, so that each origin occurs only once. */
const isNextOrigin = (origin: string, index: number, all: string[]): boolean =>
  origin.length <= ORIGIN_MAX && ORIGIN.test(origin) && (index === 0 || all[index - 1]! < origin)
