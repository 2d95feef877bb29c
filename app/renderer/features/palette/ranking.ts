export const GROUP_ORDER = ['quick', 'host', 'tab', 'action'] as const

export interface PaletteEntry {
  id: string
  group: (typeof GROUP_ORDER)[number]
  label: string
  detail?: string
  /** An accelerator. */
  shortcut?: string
  /** The saved host that it opens, which can be picked together with others. */
  host?: { id: string; label: string }
  run: () => unknown
}

/** From 0 to 100: the whole text, its beginning, a word's beginning, anywhere, and last its letters in order. */
export function matchScore(query: string, text: string): number {
  const wanted = query.trim().toLowerCase()
  const lower = text.toLowerCase()
  if (wanted === '') return 1
  if (lower === wanted) return 100
  if (lower.startsWith(wanted)) return 80 - Math.min(20, lower.length - wanted.length) / 10
  if (lower.split(/[\s@._:/-]+/).some((word) => word.startsWith(wanted))) return 60
  if (lower.includes(wanted)) return 40 - Math.min(10, lower.indexOf(wanted)) / 10

  let end = 0
  for (const letter of wanted.split('')) {
    end = lower.indexOf(letter, end) + 1
    if (end === 0) return 0
  }
  return 10 + (10 * wanted.length) / (end - lower.indexOf(wanted[0]!))
}

export const itemScore = (query: string, { label, detail }: PaletteEntry): number =>
  Math.max(matchScore(query, label), detail ? 0.9 * matchScore(query, detail) : 0)

/** Those that match: by group, the best first, equal ones in alphabetical order. */
export function rankItems(entries: PaletteEntry[], query: string, collator: Intl.Collator): PaletteEntry[] {
  return entries
    .map((entry) => ({ entry, group: GROUP_ORDER.indexOf(entry.group), score: itemScore(query, entry) }))
    .filter(({ score }) => score > 0)
    .sort((a, b) => a.group - b.group || b.score - a.score || collator.compare(a.entry.label, b.entry.label))
    .map(({ entry }) => entry)
}
