import type { Role } from './roles.ts'

/** UTF-16 code units from `start` up to, and without, `end`. */
interface Piece {
  start: number
  end: number
}

/** A rule set claims by `role`, a keyword rule by its own `color`. */
export type HighlightSpan = Piece & ({ role: Role } | { color: string })

/** `inDiff`: the line lies in the body of a unified diff. */
export type RuleSet = (text: string, claims: Claims, context: { inDiff: boolean }) => void

/** Of one pattern in one line. */
const MAX_MATCHES = 256

/** Hands out the pieces of one line: whoever claims a character first keeps it. */
export class Claims {
  readonly spans: HighlightSpan[] = []
  /** The spans, and what is to stay uncoloured. */
  readonly #taken: Piece[] = []

  /** The whole piece or nothing; tells which. */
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

  /** Whatever of the piece is still free. */
  fill(start: number, length: number, role: Role): void {
    let at = start
    for (const piece of this.#within(start, start + length).sort((a, b) => a.start - b.start)) {
      this.add(at, piece.start - at, role)
      at = Math.max(at, piece.end)
    }
    this.add(at, start + length - at, role)
  }

  /** Every match of a global pattern. */
  addMatches(pattern: RegExp, text: string, role: Role): void {
    for (const { index, 0: found } of scan(pattern, text)) this.add(index, found.length, role)
  }

  #within(start: number, end: number): Piece[] {
    return this.#taken.filter((piece) => piece.start < end && start < piece.end)
  }
}

/** The matches of a global pattern that are not empty. Empty ones count toward `most`. */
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
