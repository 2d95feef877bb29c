import { canonicalJson } from '#core-model/canonical-json'
import type { Access } from '../statements/shared-rows.ts'

export function eq(a: unknown, b: unknown): boolean {
  return a === b || canonicalJson(a) === canonicalJson(b)
}

export function indexBy<T>(rows: readonly T[], key: (row: T) => string): Map<string, T> {
  return new Map(rows.map((row) => [key(row), row]))
}

export function isLive({ expiresAt = Infinity }: Access, at: number): boolean {
  return expiresAt > at
}

/** Whether a changed row gives no more than the old one, and ends. */
export function isNarrower(next: Access, prev: Access): boolean {
  const { expiresAt: end = Infinity } = prev
  const mayDoLess = next.permission === prev.permission || next.permission === 'view'
  return mayDoLess && next.expiresAt !== undefined && next.expiresAt <= end
}
