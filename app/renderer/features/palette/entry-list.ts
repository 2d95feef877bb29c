import type { PaletteEntry } from './ranking.ts'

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

export function joined(first: EntryList, second: EntryList): EntryList {
  return {
    length: first.length + second.length,
    at: (index) => (index < first.length ? first.at(index) : second.at(index - first.length)),
    indexOf(id) {
      const inSecond = second.indexOf(id)
      return inSecond < 0 ? first.indexOf(id) : first.length + inSecond
    },
  }
}
