import { byLabel } from '../../format/collate.ts'

const GROUP_ORDER = ['quick', 'host', 'tab', 'snippet', 'workspace', 'action'] as const

/** The weight of a match outside the label. */
export const DETAIL_WEIGHT = 0.9

const WORD_BREAK = /[\s@._:/-]/

export interface PaletteEntry {
  id: string
  group: (typeof GROUP_ORDER)[number]
  label: string
  detail?: string
  /** Where the entry is a record. */
  vaultId?: string
  /** Searched like `detail`, but not shown. */
  keyword?: string
  /** An accelerator. */
  shortcut?: string
  /** The saved host that it opens. Several of them can be selected together. */
  hostId?: string
  run: () => unknown
  /** Runs instead for Enter with Ctrl or Cmd. */
  runWithModifier?: () => unknown
}

/**
 * Scores lower-case texts from 0 to 100: highest for the whole text, then its start, the start of a word, anywhere, and
 * lowest for the letters in order. Runs about 80,000 times for each key press, so it allocates nothing.
 */
export function scorerFor(query: string): (text: string) => number {
  const wanted = query.trim().toLowerCase()
  const letters = wanted.split('')
  const isOneWord = !WORD_BREAK.test(wanted)
  if (wanted === '') return () => 1

  return (text) => {
    const found = text.indexOf(wanted)
    if (found < 0) {
      const first = text.indexOf(letters[0]!)
      let end = first + 1
      for (let at = 1; at < letters.length && end > 0; at++) end = text.indexOf(letters[at]!, end) + 1
      return end === 0 ? 0 : 10 + (10 * wanted.length) / (end - first)
    }
    if (found === 0) return text.length === wanted.length ? 100 : 80 - Math.min(20, text.length - wanted.length) / 10
    for (let at = found; isOneWord && at > 0; at = text.indexOf(wanted, at + 1))
      if (WORD_BREAK.test(text[at - 1]!)) return 60
    return 40 - Math.min(10, found) / 10
  }
}

/** Scores of long lists are integers, for the counting sort. */
const STEPS_PER_POINT = 100

/** What the last search in a list has found, as indexes. */
const searches = new WeakMap<readonly unknown[], { wanted: string; ways: number; found: Uint32Array }>()

/**
 * Ranks a long list. A row can match in several `ways`, and `score` sets the score of each. A resulting index below the
 * list's length is the first way, and so on. Whatever matches a query also matches its beginning, so that each letter
 * looks only at what the one before has found.
 */
export function rankRows<Row>(
  rows: readonly Row[],
  query: string,
  ways: number,
  score: (row: Row, scores: number[]) => void,
): Uint32Array {
  const wanted = query.trim().toLowerCase()
  const last = searches.get(rows)
  const before = last?.ways === ways && wanted.startsWith(last.wanted) ? last.found : undefined
  const scores = new Uint16Array(ways * rows.length)
  const found = new Uint32Array(before?.length ?? rows.length)
  const ofRow = Array.from({ length: ways }, () => 0)
  let count = 0
  for (let next = 0; next < found.length; next++) {
    const at = before ? before[next]! : next
    score(rows[at]!, ofRow)
    for (let way = 0; way < ways; way++) scores[way * rows.length + at] = STEPS_PER_POINT * ofRow[way]!
    if (ofRow.some(Boolean)) found[count++] = at
  }
  searches.set(rows, { wanted, ways, found: found.slice(0, count) })
  return bestFirst(scores)
}

/** The indexes of all scores above 0, best first. A counting sort: linear and stable. */
function bestFirst(scores: Uint16Array): Uint32Array {
  // Holds the number of entries for each score, then the position of the next one.
  const next = new Uint32Array(100 * STEPS_PER_POINT + 1)
  for (let at = 0; at < scores.length; at++) next[scores[at]!]!++
  let total = 0
  for (let score = next.length - 1; score > 0; score--) {
    const count = next[score]!
    next[score] = total
    total += count
  }
  const ranked = new Uint32Array(total)
  for (let at = 0; at < scores.length; at++) if (scores[at] !== 0) ranked[next[scores[at]!]!++] = at
  return ranked
}

/** The matching entries by group, best first and equal ones in alphabetical order. */
export function rankItems(entries: PaletteEntry[], query: string): PaletteEntry[] {
  const score = scorerFor(query)
  const beside = (text?: string) => (text ? DETAIL_WEIGHT * score(text.toLowerCase()) : 0)
  return entries
    .map((entry) => ({
      entry,
      group: GROUP_ORDER.indexOf(entry.group),
      score: Math.max(score(entry.label.toLowerCase()), beside(entry.detail), beside(entry.keyword)),
    }))
    .filter(({ score }) => score > 0)
    .sort((a, b) => a.group - b.group || b.score - a.score || byLabel(a.entry, b.entry))
    .map(({ entry }) => entry)
}

/** A letter may match 40,000 rows, of which a dozen are visible, so entries are created on demand. */
export interface EntryList {
  length: number
  at(index: number): PaletteEntry | undefined
  /** -1 if it is not in the list. */
  indexOf(id: string): number
}

export const listOf = (entries: PaletteEntry[]): EntryList => ({
  length: entries.length,
  at: (index) => entries[index],
  indexOf: (id) => entries.findIndex((entry) => entry.id === id),
})

/** Lists whose best entry contains the query come before those that merely have its letters in order. */
export function closestFirst(lists: readonly EntryList[], query: string): EntryList {
  const wanted = query.trim().toLowerCase()
  const isClose = (list: EntryList): boolean => {
    const best = list.at(0)
    return [best?.label, best?.detail, best?.keyword].some((text) => text?.toLowerCase().includes(wanted))
  }
  const { close = [], loose = [] } = Object.groupBy(lists, (list) => (isClose(list) ? 'close' : 'loose'))
  return [...close, ...loose].reduce(joined)
}

function joined(first: EntryList, second: EntryList): EntryList {
  return {
    length: first.length + second.length,
    at: (index) => (index < first.length ? first.at(index) : second.at(index - first.length)),
    indexOf(id) {
      const inSecond = second.indexOf(id)
      return inSecond < 0 ? first.indexOf(id) : first.length + inSecond
    },
  }
}
