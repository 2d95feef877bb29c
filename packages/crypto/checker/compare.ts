import { canonicalJson } from '#core-model/canonical-json'
import { accessLiveAt } from '#core-model/expiry'
import type { TeamStatement } from '../statements/codec.ts'
import type { Access } from '../statements/shared-rows.ts'

/**
 * Whether two values have the same canonical JSON. Compares them directly, because a team can have thousands of rows.
 */
export function eq(a: unknown, b: unknown): boolean {
  if (a === b) return true
  if (Array.isArray(a) && Array.isArray(b)) return a.length === b.length && a.every((element, i) => eq(element, b[i]))
  if (!isRecord(a) || !isRecord(b)) return canonicalJson(a) === canonicalJson(b)
  // An undefined property counts as missing.
  const isSame = (name: string): boolean => {
    const [one, other] = [own(a, name), own(b, name)]
    return one === other || (one !== undefined && other !== undefined && eq(one, other))
  }
  return Object.keys(a).every(isSame) && Object.keys(b).every((name) => Object.hasOwn(a, name) || b[name] === undefined)
}

const own = (record: Record<string, unknown>, name: string): unknown =>
  Object.hasOwn(record, name) ? record[name] : undefined
const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

export function indexBy<T>(rows: readonly T[], key: (row: T) => string): Map<string, T> {
  return new Map(rows.map((row) => [key(row), row]))
}

/** The fingerprint of a member's keys in a statement. */
export function keyOf({ members }: TeamStatement, userId: string): string | undefined {
  return members.find((row) => row.userId === userId)?.fp
}

export function isLive({ expiresAt }: Access, at: number): boolean {
  return accessLiveAt(expiresAt, at)
}

/** Whether the changed access allows no more than the old one, and has an expiry time. */
export function isNarrower(next: Access, prev: Access): boolean {
  const { expiresAt: end = Infinity } = prev
  const mayDoLess = next.permission === prev.permission || next.permission === 'view'
  return mayDoLess && next.expiresAt !== undefined && next.expiresAt <= end
}
