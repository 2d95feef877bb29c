/*
 * Finds snippets by name or script and turns them into palette entries. The lower-cased texts are
 * kept for each list of snippets, so a further letter only scores and sorts them again.
 */
import { byName } from '../../format/collate.ts'
import { type Snippet, sendToFocusedTerminal } from '../../workspace/snippets/sending.ts'
import type { EntryList } from './entry-list.ts'
import { DETAIL_WEIGHT, type PaletteEntry, scorerFor } from './ranking.ts'

/** A snippet with its searchable texts in lower case. */
interface Indexed {
  snippet: Snippet
  name: string
  script: string
}

/**
 * Keyed by the array itself: a changed list must come as a new array, or the old texts are used.
 * An index goes when its list does.
 */
const indexes = new WeakMap<Snippet[], Indexed[]>()

/** The matching snippets, best first and equal ones by name. */
export function snippetEntries(snippets: Snippet[], query: string): EntryList {
  const score = scorerFor(query)
  // The better of the two scores counts, not their sum.
  const ranked = indexOf(snippets)
    .map(({ snippet, name, script }) => ({ snippet, score: Math.max(score(name), DETAIL_WEIGHT * score(script)) }))
    .filter((found) => found.score > 0)
    .sort((a, b) => b.score - a.score)
  return {
    length: ranked.length,
    // Undefined past the end.
    at: (index) => ranked[index] && snippetEntry(ranked[index].snippet),
    indexOf: (id) => ranked.findIndex(({ snippet }) => id === `snippet:${snippet.id}`),
  }
}

/** Sorted by name. Computed once for a list, not for each letter. */
function indexOf(snippets: Snippet[]): Indexed[] {
  const known = indexes.get(snippets)
  if (known) return known
  const rows = snippets.toSorted(byName).map((snippet) => ({
    snippet,
    name: snippet.name.toLowerCase(),
    script: snippet.script.toLowerCase(),
  }))
  indexes.set(snippets, rows)
  return rows
}

const snippetEntry = (snippet: Snippet): PaletteEntry => ({
  id: `snippet:${snippet.id}`,
  group: 'snippet',
  label: snippet.name,
  detail: snippet.script.split('\n', 1)[0],
  run: () => sendToFocusedTerminal(snippet, 'paste'),
  runWithModifier: () => sendToFocusedTerminal(snippet, 'run'),
})
