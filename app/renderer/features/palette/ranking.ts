import { CLOSENESS, type Found, indexTexts, search } from '#core-model/text/search'
import { byLabel } from '../../format/collate.ts'
import { oncePerList } from '../../state/once-per-list.ts'

export interface PaletteEntry {
  id: string
  group: 'quick' | 'host' | 'folder' | 'tab' | 'snippet' | 'workspace' | 'action' | 'setting'
  label: string
  detail?: string
  /** Where the entry is a record. */
  vaultId?: string
  /** What its keys do, in place of the general hint. */
  hint?: string
  /** Searched like `detail`, but not shown. */
  keywords?: readonly string[]
  /** An accelerator. */
  shortcut?: string
  /** The saved host that it opens. Several of them can be selected together. */
  hostId?: string
  /** May return a promise of false if it has opened nothing. */
  run: () => unknown
  /** Runs instead for Enter with Ctrl or Cmd. */
  runWithModifier?: () => unknown
}

/** A letter may match 40,000 rows, of which a dozen are visible, so entries are created on demand. */
export interface EntryList {
  length: number
  at(index: number): PaletteEntry | undefined
  /** -1 if it is not in the list. */
  indexOf(id: string): number
  /** How well the first entry matches. */
  closeness: number
}

/** The entries of what a search has found. Each has the id of its item behind a prefix. */
export function listOf<Item extends { id: string }>(
  { items, closeness }: Found<Item>,
  prefix: string,
  entryOf: (item: Item) => PaletteEntry,
): EntryList {
  return {
    length: items.length,
    at: (index) => items[index] && entryOf(items[index]),
    indexOf: (id) => (id.startsWith(prefix) ? items.findIndex((item) => id === prefix + item.id) : -1),
    closeness,
  }
}

const indexOf = oncePerList((entries: readonly PaletteEntry[]) => {
  const sorted = entries.toSorted(byLabel)
  return { sorted, index: indexTexts(sorted, ({ label, detail, keywords = [] }) => [label, detail, ...keywords]) }
})

/** The matching entries, best first and equal ones in alphabetical order. */
export function rankItems(entries: readonly PaletteEntry[], query: string): EntryList {
  const { sorted, index } = indexOf(entries)
  return listOf(search(query, sorted, index), '', (entry) => entry)
}

/**
 * The lists one after the other. Those whose best entry has words that begin as typed come first, then those that have
 * them only in a tag or group, then those that merely contain them.
 */
export function closestFirst(lists: readonly EntryList[]): EntryList {
  const steps = Object.values(CLOSENESS)
  const rankOf = ({ closeness }: EntryList) => steps.filter((step) => closeness >= step).length
  return lists.toSorted((a, b) => rankOf(b) - rankOf(a)).reduce(joined)
}

export function joined(first: EntryList, second: EntryList): EntryList {
  return {
    length: first.length + second.length,
    at: (index) => (index < first.length ? first.at(index) : second.at(index - first.length)),
    indexOf(id) {
      const inSecond = second.indexOf(id)
      return inSecond < 0 ? first.indexOf(id) : first.length + inSecond
    },
    closeness: first.length > 0 ? first.closeness : second.closeness,
  }
}
