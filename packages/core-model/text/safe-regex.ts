const SAFE_REGEX_MAX_PATTERN = 200
/** Text after this position is not searched. */
const SAFE_REGEX_MAX_INPUT = 1000
/** A pattern that takes longer is disabled. */
const SAFE_REGEX_TRIP_MS = 25

export type UnsafeShape = 'nested-repeat' | 'ambiguous-repeat'
export type SafeRegexProblem = 'empty' | 'too-long' | 'invalid' | UnsafeShape

export interface SafeMatcher {
  readonly expression: RegExp
  /** The pattern is permanently disabled, because a search took too long. */
  tripped: boolean
}

/**
 * Searches all texts with all expressions, and returns the first match of each. Null if this takes longer than
 * `limitMs`. Only the main process can interrupt a running search.
 */
export type LimitedSearch = (
  expressions: readonly RegExp[],
  texts: readonly string[],
  limitMs: number,
) => (string | null)[][] | null

/** Compiles a user's pattern. Refuses shapes that take exponential time with backtracking. */
export function compileSafeRegex(
  source: string,
  { caseSensitive = false } = {},
): { ok: true; matcher: SafeMatcher } | { ok: false; problem: SafeRegexProblem } {
  if (source.trim() === '') return { ok: false, problem: 'empty' }
  if (source.length > SAFE_REGEX_MAX_PATTERN) return { ok: false, problem: 'too-long' }
  let expression: RegExp
  try {
    expression = new RegExp(source, caseSensitive ? '' : 'i')
  } catch {
    return { ok: false, problem: 'invalid' }
  }
  const problem = unsafeRegexShape(source)
  return problem ? { ok: false, problem } : { ok: true, matcher: { expression, tripped: false } }
}

/**
 * The matches of each matcher in each text, except for empty ones. A search with a time limit costs more than most
 * patterns, so all patterns run in one. Only if that takes too long, each runs separately, and the slow one is
 * disabled. The limit applies to all texts together: with more than a few hundred, harmless patterns would be disabled
 * too.
 */
export function matchTexts(
  matchers: readonly SafeMatcher[],
  texts: readonly string[],
  search: LimitedSearch,
): (string | null)[][] {
  const inputs = texts.map((text) => text.slice(0, SAFE_REGEX_MAX_INPUT))
  const active = matchers.filter((matcher) => !matcher.tripped)
  const expressions = active.map((matcher) => matcher.expression)
  const found =
    search(expressions, inputs, SAFE_REGEX_TRIP_MS) ??
    active.map((matcher) => {
      const alone = search([matcher.expression], inputs, SAFE_REGEX_TRIP_MS)
      matcher.tripped = alone === null
      return alone?.[0] ?? []
    })
  return matchers.map((matcher) => {
    const matches = found[active.indexOf(matcher)]
    return texts.map((_, index) => matches?.[index] || null)
  })
}

interface Group {
  /** Whether the group contains an unlimited repetition. */
  repeats: boolean
  /** The beginning of each alternative. */
  heads: string[]
  atHead: boolean
}

/**
 * Finds a repetition inside another one, and a repeated choice with alternatives that can begin alike. The pattern must
 * be valid.
 */
export function unsafeRegexShape(source: string): UnsafeShape | null {
  const groups = [newGroup()]
  let at = 0
  while (at < source.length) {
    const group = groups.at(-1)!
    const quantifier = quantifierAt(source, at)
    if (quantifier) {
      group.repeats ||= quantifier.isOpen
      at += quantifier.length
    } else if (source[at] === '|') {
      group.atHead = true
      at++
    } else if (source[at] === ')') {
      at++
      groups.pop()
      const outer = groups.at(-1)
      if (!outer) return null
      if (quantifierAt(source, at)?.isOpen) {
        if (group.repeats) return 'nested-repeat'
        if (headsOverlap(group.heads)) return 'ambiguous-repeat'
      }
      outer.repeats ||= group.repeats
    } else {
      const token = tokenAt(source, at)
      if (group.atHead) group.heads.push(token)
      group.atHead = false
      at += token.length
      if (token.startsWith('(')) groups.push(newGroup())
    }
  }
  return null
}

function newGroup(): Group {
  return { repeats: false, heads: [], atHead: true }
}

const QUANTIFIER = /(?:[*+?]|\{(\d*)(,?)(\d*)\})\??/y
/** More repetitions than this count as unlimited. */
const MAX_CLOSED_REPEAT = 16

function quantifierAt(source: string, at: number): { length: number; isOpen: boolean } | null {
  QUANTIFIER.lastIndex = at
  const match = QUANTIFIER.exec(source)
  if (!match) return null
  const [text, from, comma, to] = match
  const isOpen = /^[*+]/.test(text) || (comma === ',' && to === '') || Number(comma ? to : from) > MAX_CLOSED_REPEAT
  return { length: text.length, isOpen }
}

/** An escape, a class, the start of a group, or a single character. */
const TOKEN = /\\[^]|\[\^?\]?(?:[^\]\\]|\\[^])*\]?|\((?:\?(?:[:=!]|<[=!]|<[\w$]+>)?)?|[^]/y

function tokenAt(source: string, at: number): string {
  TOKEN.lastIndex = at
  return TOKEN.exec(source)?.[0] ?? ''
}

function headsOverlap(heads: readonly string[]): boolean {
  const letters = heads.filter((head) => head.length === 1 && !'.[('.includes(head)).map((head) => head.toLowerCase())
  return heads.length > 1 && new Set(letters).size < heads.length
}
