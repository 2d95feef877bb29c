/** The most matches that are counted and marked. */
export const MAX_MARKS = 1000

/** Text for a case-insensitive search, with each character at its original index. */
export function foldCase(text: string): string {
  // The only letter that becomes two in lower case.
  return text.replaceAll('İ', 'i').toLowerCase()
}

/** The start of each match in a folded text, without overlaps; at most one more than `MAX_MARKS`. */
export function findMatches(folded: string, query: string): number[] {
  const wanted = foldCase(query)
  const matches: number[] = []
  if (wanted === '') return matches
  let at = folded.indexOf(wanted)
  while (at >= 0 && matches.length <= MAX_MARKS) {
    matches.push(at)
    at = folded.indexOf(wanted, at + wanted.length)
  }
  return matches
}
