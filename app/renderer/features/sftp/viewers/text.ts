export interface Match {
  start: number
  end: number
}

const MAX_MATCHES = 10_000

/** Of the text before `end`. */
export function lineCount(text: string, end = text.length): number {
  let lines = 1
  for (let at = text.indexOf('\n'); at >= 0 && at < end; at = text.indexOf('\n', at + 1)) lines++
  return lines
}

/** In any case, and never overlapping. By a pattern, because lower-casing "İ" would shift every match after it. */
export function findMatches(text: string, query: string): Match[] {
  if (query === '') return []
  return text
    .matchAll(new RegExp(RegExp.escape(query), 'giu'))
    .take(MAX_MATCHES)
    .map(({ index, 0: found }) => ({ start: index, end: index + found.length }))
    .toArray()
}
