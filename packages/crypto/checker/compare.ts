import { canonicalJson } from '#core-model/canonical-json'
import { accessLiveAt } from '#core-model/expiry'
import type { TeamStatement } from '../statements/codec.ts'
import type { Access } from '../statements/shared-rows.ts'

export function eq(a: unknown, b: unknown): boolean {
  return a === b || canonicalJson(a) === canonicalJson(b)
}

export function indexBy<T>(rows: readonly T[], key: (row: T) => string): Map<string, T> {
  return new Map(rows.map((row) => [key(row), row]))
}

/** The fingerprint that a statement lists for a member. */
export function keyOf({ members }: TeamStatement, userId: string): string | undefined {
  return members.find((row) => row.userId === userId)?.fp
}

export function isLive({ expiresAt }: Access, at: number): boolean {
  return accessLiveAt(expiresAt, at)
}

/** Whether a changed row gives no more than the old one, and ends. */
export function isNarrower(next: Access, prev: Access): boolean {
  const { expiresAt: end = Infinity } = prev
  const mayDoLess = next.permission === prev.permission || next.permission === 'view'
  return mayDoLess && next.expiresAt !== undefined && next.expiresAt <= end
}
