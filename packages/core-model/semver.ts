/**
 * Validates version strings and orders them, with one pattern for both. `compareSemver` has each
 * text split into three core numbers and an optional list of pre-release identifiers, then
 * compares the lists from left to right until one pair differs. Build metadata is matched but not
 * captured, so versions that differ only there are equal.
 */
const SEMVER =
  /^(0|[1-9]\d*)\.(0|[1-9]\d*)\.(0|[1-9]\d*)(?:-([\dA-Za-z-]+(?:\.[\dA-Za-z-]+)*))?(?:\+[\dA-Za-z-]+(?:\.[\dA-Za-z-]+)*)?$/

export function isSemver(value: unknown): value is string {
  return typeof value === 'string' && value.length <= 64 && SEMVER.test(value)
}

/** -1, 0 or 1 according to the precedence of Semantic Versioning 2.0.0. */
export function compareSemver(a: string, b: string): number {
  const [left, right] = [parse(a), parse(b)]
  const order = compareLists(left.core, right.core)
  if (order !== 0) return order
  // A release comes after its pre-releases.
  if (!left.pre || !right.pre) return Number(!left.pre) - Number(!right.pre)
  return compareLists(left.pre, right.pre)
}

function parse(text: string): { core: string[]; pre: string[] | undefined } {
  const match = SEMVER.exec(text)
  // The limit of 64 characters in `isSemver` does not apply here; only the pattern decides what
  // throws.
  if (!match) throw new TypeError(`not a semver: ${text}`)
  return { core: match.slice(1, 4), pre: match[4]?.split('.') }
}

function compareLists(a: string[], b: string[]): number {
  for (const [i, identifier] of a.entries()) {
    const other = b[i]
    // All identifiers so far were equal, so the longer list comes later: `alpha.1` after `alpha`.
    if (other === undefined) return 1
    const order = compareIdentifiers(identifier, other)
    if (order !== 0) return order
  }
  return a.length < b.length ? -1 : 0
}

function compareIdentifiers(a: string, b: string): number {
  const [isNumberA, isNumberB] = [NUMBER.test(a), NUMBER.test(b)]
  // A number comes before a word, so `10` precedes `alpha`. An identifier such as `01` does not
  // match `NUMBER` and counts as a word.
  if (isNumberA !== isNumberB) return isNumberA ? -1 : 1
  // BigInt, because numbers can have any size.
  return isNumberA ? compare(BigInt(a), BigInt(b)) : compare(a, b)
}

const NUMBER = /^(?:0|[1-9]\d*)$/
const compare = <T extends string | bigint>(a: T, b: T): number => (a < b ? -1 : Number(a > b))
