/**
 * Turns the source of a regular expression into a tree of `PatternNode`s by recursive descent:
 * alternatives consist of sequences, these of repeated atoms, and a group starts again with
 * alternatives. The parser methods share the position `#at`, which only moves forward, and each
 * leaves it just behind what it has read. Literals, classes and escapes become `CodePointTest`
 * functions, so that the tree holds no pattern text. Whatever cannot be parsed is thrown as a
 * `ParseError`, whose `problem` tells the caller the reason.
 */
export type LinearRegexProblem = 'empty' | 'too-long' | 'invalid' | 'unsupported' | 'too-complex'

export class ParseError extends Error {
  readonly problem: LinearRegexProblem

  constructor(problem: LinearRegexProblem) {
    super(problem)
    this.problem = problem
  }
}

export type CodePointTest = (codePoint: number) => boolean

export type PatternNode =
  | { kind: 'char'; accepts: CodePointTest }
  | { kind: 'bol' | 'eol' | 'empty' }
  | { kind: 'cat' | 'alt'; items: PatternNode[] }
  /** `max` is Infinity if there is no upper limit. */
  | { kind: 'rep'; node: PatternNode; min: number; max: number }

export const NL = 10
const MAX_REPEAT = 255
const MAX_CODE_POINT = 0x10ffff

/**
 * Both ends are included. `complement` needs its ranges sorted and without overlaps, so the tables
 * below must stay in ascending order.
 */
type Range = readonly [from: number, to: number]

const DIGIT: Range[] = [[48, 57]]
const WORD: Range[] = [
  [48, 57],
  [65, 90],
  [95, 95],
  [97, 122],
]
const SPACE: Range[] = [
  [9, 13],
  [32, 32],
  [160, 160],
  [8192, 8202],
  [8232, 8233],
  [12288, 12288],
  [65279, 65279],
]
/**
 * `complement` already runs while the module loads, so `MAX_CODE_POINT` must be declared above
 * this table.
 */
const CLASS_ESCAPES: Readonly<Record<string, Range[]>> = {
  d: DIGIT,
  D: complement(DIGIT),
  w: WORD,
  W: complement(WORD),
  s: SPACE,
  S: complement(SPACE),
}
const SIMPLE_ESCAPES: Readonly<Record<string, number>> = { t: 9, n: NL, r: 13, f: 12, v: 11, 0: 0 }

/** Parses a pattern. Throws a ParseError if it is invalid or not supported. */
export function parsePattern(source: string, ignoreCase: boolean): PatternNode {
  return new Parser(source, ignoreCase).parse()
}

class Parser {
  readonly #source: string
  readonly #ignoreCase: boolean
  #at = 0

  constructor(source: string, ignoreCase: boolean) {
    this.#source = source
    this.#ignoreCase = ignoreCase
  }

  parse(): PatternNode {
    const node = this.#alternatives()
    // Only a `)` without an open group can be left over here, as in `a)`, because `#alternatives`
    // reads everything else.
    if (this.#at < this.#source.length) throw new ParseError('invalid')
    return node
  }

  #alternatives(): PatternNode {
    const items = [this.#sequence()]
    while (this.#skip('|')) items.push(this.#sequence())
    return items.length === 1 ? items[0]! : { kind: 'alt', items }
  }

  #sequence(): PatternNode {
    const items: PatternNode[] = []
    while (this.#at < this.#source.length && !/[|)]/.test(this.#source[this.#at]!)) items.push(this.#repeated())
    // An alternative without content is valid, like the second one in `(a|)`.
    if (items.length === 0) return { kind: 'empty' }
    return items.length === 1 ? items[0]! : { kind: 'cat', items }
  }

  #repeated(): PatternNode {
    let node = this.#atom()
    // Quantifiers can be stacked: `a{2}{3}` puts one `rep` into another, and matches six times
    // "a".
    for (let bounds = this.#quantifier(); bounds; bounds = this.#quantifier()) {
      // A group returns its content as it is, so that `()+` is refused here just like `^*`.
      if (node.kind === 'bol' || node.kind === 'eol' || node.kind === 'empty') throw new ParseError('invalid')
      node = { kind: 'rep', node, ...bounds }
    }
    return node
  }

  #quantifier(): { min: number; max: number } | null {
    let bounds: { min: number; max: number }
    if (this.#skip('*')) bounds = { min: 0, max: Infinity }
    else if (this.#skip('+')) bounds = { min: 1, max: Infinity }
    else if (this.#skip('?')) bounds = { min: 0, max: 1 }
    else if (this.#source[this.#at] === '{') bounds = this.#braces()
    else return null
    // Lazy quantifiers are accepted, because they do not change where the first match ends.
    if (!this.#skip('?') && this.#skip('+')) throw new ParseError('unsupported')
    return bounds
  }

  #braces(): { min: number; max: number } {
    // Four digits or a missing minimum do not fit this expression, so `a{1000}` and `a{,3}` are
    // invalid, while `a{256}` gets as far as the limit below and is too complex.
    const match = this.#read(/\{(\d{1,3})(?:(,)(\d{0,3}))?\}/y)
    if (!match) throw new ParseError('invalid')
    const min = Number(match[1])
    // `{2}` gives 2 to 2, `{2,}` gives 2 to Infinity, and `{2,5}` gives 2 to 5. A maximum of "0"
    // is a non-empty string and therefore counts, so that `{2,0}` is refused by the next check.
    const max = match[3] ? Number(match[3]) : match[2] ? Infinity : min
    if (max < min) throw new ParseError('invalid')
    if (min > MAX_REPEAT || (max > MAX_REPEAT && max !== Infinity)) throw new ParseError('too-complex')
    return { min, max }
  }

  #atom(): PatternNode {
    const character = this.#take()
    switch (character) {
      case '.':
        // Only a line feed is left out. A carriage return is accepted.
        return { kind: 'char', accepts: (codePoint) => codePoint !== NL }
      case '^':
        return { kind: 'bol' }
      case '$':
        return { kind: 'eol' }
      case '(':
        return this.#group()
      case '[':
        return { kind: 'char', accepts: this.#class() }
      case '\\': {
        const escape = this.#escape()
        return { kind: 'char', accepts: typeof escape === 'number' ? this.#literal(escape) : rangeTest(escape) }
      }
      case '*':
      case '+':
      case '?':
      case '{':
        throw new ParseError('invalid')
      // `]` and `}` also arrive here when they close nothing, and stand for themselves.
      default:
        return { kind: 'char', accepts: this.#literal(character.codePointAt(0)!) }
    }
  }

  #group(): PatternNode {
    // Nothing is captured, so `(a)` and `(?:a)` give the same node. Any other `(?` is refused,
    // such as a lookahead or a named group.
    if (this.#skip('?') && !this.#skip(':')) throw new ParseError('unsupported')
    const node = this.#alternatives()
    if (!this.#skip(')')) throw new ParseError('invalid')
    return node
  }

  #literal(codePoint: number): CodePointTest {
    if (!this.#ignoreCase) return (other) => other === codePoint
    const lower = lowerCase(codePoint)
    const upper = upperCase(codePoint)
    return lower === upper ? (other) => other === codePoint : (other) => other === lower || other === upper
  }

  #class(): CodePointTest {
    const isNegated = this.#skip('^')
    const ranges: Range[] = []
    // The first round does not look for the end, so that a `]` directly after `[` or `[^` is a
    // member, as in `[]a]`.
    for (let isFirst = true; isFirst || !this.#skip(']'); isFirst = false) {
      const from = this.#member()
      // A set cannot begin a range. In `[\d-z]`, the next round therefore reads the `-` as an
      // ordinary member.
      if (typeof from !== 'number') ranges.push(...from)
      else if (this.#read(/-(?!\])/y)) ranges.push(rangeOf(from, this.#member()))
      else ranges.push([from, from])
    }
    const has = rangeTest(ranges)
    const accepts: CodePointTest = this.#ignoreCase
      ? (codePoint) => has(codePoint) || has(lowerCase(codePoint)) || has(upperCase(codePoint))
      : has
    // The negation must come after both cases were tried. Otherwise `[^a-c]` would accept "B" when
    // case is ignored, because "B" itself is not in the range.
    return asciiTable((codePoint) => accepts(codePoint) !== isNegated)
  }

  #member(): number | Range[] {
    if (this.#read(/\[:/y)) throw new ParseError('unsupported')
    // Inside a class, `\b` is a backspace. Elsewhere it reaches `#escape`, which refuses it.
    if (this.#read(/\\b/y)) return 8
    const character = this.#take()
    return character === '\\' ? this.#escape() : character.codePointAt(0)!
  }

  /** The meaning of an escape: one code point or a set of them. */
  #escape(): number | Range[] {
    const character = this.#take()
    if (character === 'x') {
      const digits = this.#read(/[0-9A-Fa-f]{2}/y)
      if (!digits) throw new ParseError('invalid')
      return Number.parseInt(digits[0], 16)
    }
    // Escaped punctuation stands for itself. A letter or digit without a known meaning is refused
    // below instead of being taken literally.
    if (!/[A-Za-z0-9]/.test(character)) return character.codePointAt(0)!
    const escape = CLASS_ESCAPES[character] ?? SIMPLE_ESCAPES[character]
    // The comparison is with undefined because `\0` yields 0, which is a valid code point.
    if (escape === undefined) throw new ParseError('unsupported')
    return escape
  }

  /**
   * Takes a whole code point, so that the quantifier in `😀{2}` repeats the emoji and not half of
   * its surrogate pair.
   */
  #take(): string {
    const codePoint = this.#source.codePointAt(this.#at)
    if (codePoint === undefined) throw new ParseError('invalid')
    const character = String.fromCodePoint(codePoint)
    this.#at += character.length
    return character
  }

  #skip(character: string): boolean {
    if (this.#source[this.#at] !== character) return false
    this.#at++
    return true
  }

  /**
   * The pattern needs the `y` flag. Without it, `lastIndex` is ignored, and `#at` would advance by
   * the length of a match found elsewhere.
   */
  #read(pattern: RegExp): RegExpExecArray | null {
    pattern.lastIndex = this.#at
    const match = pattern.exec(this.#source)
    this.#at += match?.[0].length ?? 0
    return match
  }
}

function rangeOf(from: number, to: number | Range[]): Range {
  // This refuses a set as the upper end, as in `[a-\d]`, and a reversed range such as `[z-a]`.
  if (typeof to !== 'number' || to < from) throw new ParseError('invalid')
  return [from, to]
}

function lowerCase(codePoint: number): number {
  return String.fromCodePoint(codePoint).toLowerCase().codePointAt(0)!
}

function upperCase(codePoint: number): number {
  return String.fromCodePoint(codePoint).toUpperCase().codePointAt(0)!
}

/**
 * Collects the gaps between the ranges. For digits, 48 to 57, these are 0 to 47 and 58 to
 * `MAX_CODE_POINT`. The last gap is added without a check, so no range may reach the maximum.
 */
function complement(ranges: readonly Range[]): Range[] {
  const gaps: Range[] = []
  let from = 0
  for (const [start, end] of ranges) {
    if (start > from) gaps.push([from, start - 1])
    from = end + 1
  }
  return [...gaps, [from, MAX_CODE_POINT]]
}

function rangeTest(ranges: readonly Range[]): CodePointTest {
  return asciiTable((codePoint) => ranges.some(([from, to]) => codePoint >= from && codePoint <= to))
}

/** The same test with a lookup table for ASCII, which is most of the output. */
function asciiTable(accepts: CodePointTest): CodePointTest {
  const answers = Array.from({ length: 128 }, (_, codePoint) => accepts(codePoint))
  // A stored false is an answer too, which `??` keeps. Only code points from 128 have no entry and
  // run the test itself.
  return (codePoint) => answers[codePoint] ?? accepts(codePoint)
}
