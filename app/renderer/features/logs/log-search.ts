/** Counted one by one, and marked in the text. */
export const MAX_MARKS = 1000

/** The text as a search compares it: without case, and with each character where it was. */
export function foldCase(text: string): string {
  // The one letter that becomes two in lower case.
  return text.replaceAll('İ', 'i').toLowerCase()
}

/** Where the query stands in a folded text, from the start and without overlaps; one more than `MAX_MARKS` at most. */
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
