export interface Match {
  start: number
  end: number
}

const MAX_MATCHES = 10_000

/** In any case, and never overlapping. By a pattern, because lower-casing "İ" would shift every match after it. */
export function findMatches(text: string, query: string): Match[] {
  if (query === '') return []
  return text
    .matchAll(new RegExp(RegExp.escape(query), 'giu'))
    .take(MAX_MATCHES)
    .map(({ index, 0: found }) => ({ start: index, end: index + found.length }))
    .toArray()
}
