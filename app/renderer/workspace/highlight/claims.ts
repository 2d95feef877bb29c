import type { Role } from './roles.ts'

/** A range of UTF-16 code units; `end` is exclusive. */
interface Piece {
  start: number
  end: number
}

/** The colour of a range: a role for the rule sets, a `color` for a keyword rule. */
export type HighlightSpan = Piece & ({ role: Role } | { color: string })

/** `inDiff`: the line is inside a unified diff. */
export type RuleSet = (text: string, claims: Claims, context: { inDiff: boolean }) => void

/** The most matches of one pattern in one line. */
const MAX_MATCHES = 256

/** Assigns the characters of one line to highlights: the first rule that claims a character keeps it. */
export class Claims {
  readonly spans: HighlightSpan[] = []
  /** The spans, and the ranges that must stay uncoloured. */
  readonly #taken: Piece[] = []

  /** Claims the whole range or nothing. Returns whether it was free. */
  claim(span: HighlightSpan): boolean {
    if (span.end <= span.start || this.#within(span.start, span.end).length > 0) return false
    this.spans.push(span)
    this.#taken.push(span)
    return true
  }

  add(start: number, length: number, role: Role): boolean {
    return this.claim({ start, end: start + length, role })
  }

  reserve(start: number, length: number): void {
    if (length > 0) this.#taken.push({ start, end: start + length })
  }

  /** Claims those parts of the range that are still free. */
  fill(start: number, length: number, role: Role): void {
    let at = start
    for (const piece of this.#within(start, start + length).sort((a, b) => a.start - b.start)) {
      this.add(at, piece.start - at, role)
      at = Math.max(at, piece.end)
    }
    this.add(at, start + length - at, role)
  }

  /** Claims every match of a global pattern. */
  addMatches(pattern: RegExp, text: string, role: Role): void {
    for (const { index, 0: found } of scan(pattern, text)) this.add(index, found.length, role)
  }

  #within(start: number, end: number): Piece[] {
    return this.#taken.filter((piece) => piece.start < end && start < piece.end)
  }
}

/** The non-empty matches of a global pattern. Empty ones count towards `most`. */
export function scan(pattern: RegExp, text: string, most = MAX_MATCHES): RegExpExecArray[] {
  const matches: RegExpExecArray[] = []
  pattern.lastIndex = 0
  for (let examined = 0; examined < most; examined++) {
    const match = pattern.exec(text)
    if (!match) break
    if (match[0] === '') pattern.lastIndex++
    else matches.push(match)
  }
  return matches
}
