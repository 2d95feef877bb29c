import { parseForeignJson } from '#core-model/foreign-json'
import { CryptoError } from '../provider.ts'

/**
 * Signed documents are parsed with tests that change nothing and add no defaults, because a document is valid only if
 * encoding it again returns the same bytes. A test returns false, or throws with a specific reason.
 */
export type Test<T> = (value: unknown) => value is T

const LIST_MAX = 100_000

/** Undefined if the bytes are not JSON in UTF-8. */
export function parseJson(bytes: Uint8Array): unknown {
  try {
    return parseForeignJson(bytes)
  } catch {
    return undefined
  }
}

function malformed(reason: string): CryptoError {
  return new CryptoError('CRYPTO_BAD_SIGNATURE', `Team statement is malformed: ${reason}`)
}

export function must(holds: boolean, reason: string): asserts holds {
  if (!holds) throw malformed(reason)
}

export function read<T>(test: Test<T>, value: unknown, reason: string): T {
  must(test(value), reason)
  return value
}

/** Adds a specific reason to a test. */
export function named<T>(reason: string, test: Test<T>): Test<T> {
  return (value): value is T => {
    must(test(value), reason)
    return true
  }
}

/** Adds a rule that involves several properties. */
export function where<T>(test: Test<T>, reason: string, holds: (value: T) => boolean): Test<T> {
  return (value): value is T => {
    if (!test(value)) return false
    must(holds(value), reason)
    return true
  }
}

/** Requires that the keys of the rows are unique. */
export function once<T>(what: string, key: (row: T) => unknown, test: Test<T[]>): Test<T[]> {
  return (value): value is T[] => {
    if (!test(value)) return false
    mustListOnce(what, value, key)
    return true
  }
}

export function mustListOnce<T>(what: string, rows: T[], key: (row: T) => unknown): void {
  must(new Set(rows.map(key)).size === rows.length, `${what} listed twice`)
}

/** An object whose properties pass their tests, which run in this order. Other properties are allowed. */
export function record<T>(members: { [K in keyof T]: Test<T[K]> }): Test<T> {
  const tests = Object.entries<Test<unknown>>(members)
  return (value): value is T => isObject(value) && tests.every(([name, test]) => test(value[name]))
}

export function list<T>(test: Test<T>, max = LIST_MAX): Test<T[]> {
  return (value): value is T[] => Array.isArray(value) && value.length <= max && value.every(test)
}

/** A list of such objects. If a test fails without a specific reason, this one is used. */
export function rows<T>(reason: string, members: { [K in keyof T]: Test<T[K]> }, max?: number): Test<T[]> {
  return list(named(reason, record(members)), max)
}

export function both<A, B>(first: Test<A>, second: Test<B>): Test<A & B> {
  return (value): value is A & B => first(value) && second(value)
}

export function either<A, B>(first: Test<A>, second: Test<B>): Test<A | B> {
  return (value): value is A | B => first(value) || second(value)
}

export function optional<T>(test: Test<T>): Test<T | undefined> {
  return either(isAbsent, test)
}

export function nullable<T>(test: Test<T>): Test<T | null> {
  return either(oneOf(null), test)
}

/** Lengths are in UTF-16 code units. */
export function text(min = 0, max = Infinity): Test<string> {
  return (value): value is string => typeof value === 'string' && value.length >= min && value.length <= max
}

export function pattern(form: RegExp): Test<string> {
  return (value): value is string => typeof value === 'string' && form.test(value)
}

export function integer(min: number, max = Infinity): Test<number> {
  return (value): value is number => Number.isSafeInteger(value) && Number(value) >= min && Number(value) <= max
}

export function oneOf<const T extends string | number | boolean | null>(...values: T[]): Test<T> {
  return (value): value is T => values.some((allowed) => allowed === value)
}

export const isObject: Test<Record<string, unknown>> = (value): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value)
export const isBoolean: Test<boolean> = (value) => typeof value === 'boolean'
export const isAbsent: Test<undefined> = (value) => value === undefined
export const isList: Test<unknown[]> = (value): value is unknown[] => Array.isArray(value) && value.length <= LIST_MAX
export const isTextId = text(1, 256)
export const isUuid = pattern(/^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/)
/** SHA-256 in lower-case hexadecimal, of a member's keys or of a statement. */
export const isFingerprint = pattern(/^[0-9a-f]{64}$/)

/** Sorts in ascending order, by the first key that differs. Strings are compared by UTF-16 code units. */
export function sortedBy<T>(rows: T[], ...keys: ((row: T) => string | number)[]): T[] {
  return rows.toSorted((a, b) => {
    const key = keys.find((differs) => differs(a) !== differs(b))
    if (!key) return 0
    return key(a) < key(b) ? -1 : 1
  })
}
