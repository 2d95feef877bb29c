export interface Match {
  start: number
  end: number
}

const MAX_MATCHES = 10_000

/**
 * Case-insensitive, without overlaps. Uses a regular expression, because lower-casing "İ" would shift all later
 * matches.
 */
export function findMatches(text: string, query: string): Match[] {
  if (query === '') return []
  return text
    .matchAll(new RegExp(RegExp.escape(query), 'giu'))
    .take(MAX_MATCHES)
    .map(({ index, 0: found }) => ({ start: index, end: index + found.length }))
    .toArray()
}
