import type { FsEntry } from '#core-model/files/fs-entry'
import { byName, compareNames } from '../../../format/collate.ts'
import { oncePerList } from '../../../state/once-per-list.ts'

export const SORT_KEYS = ['name', 'size', 'mtime', 'type'] as const
export type SortKey = (typeof SORT_KEYS)[number]
const SORT_DIRS = ['asc', 'desc'] as const
export type SortDir = (typeof SORT_DIRS)[number]

export const isDirLike = ({ type, linkTargetType }: FsEntry): boolean => type === 'dir' || linkTargetType === 'dir'
export const isFileLike = ({ type, linkTargetType }: FsEntry): boolean => type === 'file' || linkTargetType === 'file'
export const hasFolder = (entries: readonly FsEntry[]): boolean => entries.some(({ type }) => type === 'dir')
export const pathsOf = (entries: readonly FsEntry[]): string[] => entries.map(({ path }) => path)
/** The paths of a whole folder, computed once they are needed: for 40,000 files, sorting alone is slow enough. */
export const orderOf: (entries: readonly FsEntry[]) => readonly string[] = oncePerList(pathsOf)

/** Folders come first. Comparing names is the slow part of sorting, and `reorder` only needs it done once. */
export const sortByName = (entries: readonly FsEntry[]): FsEntry[] =>
  entries.toSorted((a, b) => Number(b.type === 'dir') - Number(a.type === 'dir') || byName(a, b))

const ORDERS = {
  size: (a: FsEntry, b: FsEntry) => a.size - b.size,
  mtime: (a: FsEntry, b: FsEntry) => a.mtime - b.mtime,
  type: (a: FsEntry, b: FsEntry) => (a.type === b.type ? 0 : compareNames(a.type, b.type)),
}

const ordersOf = oncePerList((_entries: readonly FsEntry[]) => new Map<string, readonly FsEntry[]>())

/** Takes entries sorted by name, which also decides between equal ones. Folders come first in both directions. */
export function reorder(entries: readonly FsEntry[], key: SortKey, direction: SortDir): readonly FsEntry[] {
  if (key === 'name' && direction === 'asc') return entries
  const [orders, name] = [ordersOf(entries), `${key} ${direction}`]
  const ordered = orders.get(name) ?? sortBy(entries, key, direction)
  orders.set(name, ordered)
  return ordered
}

/** Sorting 40,000 entries takes longer than a frame, so it is done while the window is idle, before anybody asks. */
export function prepareOrders(entries: readonly FsEntry[]): () => void {
  const waiting = SORT_KEYS.flatMap((key) =>
    SORT_DIRS.map((direction) => requestIdleCallback(() => reorder(entries, key, direction))),
  )
  return () => waiting.forEach(cancelIdleCallback)
}

function sortBy(entries: readonly FsEntry[], key: SortKey, direction: SortDir): FsEntry[] {
  const firstFile = entries.findIndex(({ type }) => type !== 'dir')
  const folders = firstFile < 0 ? entries : entries.slice(0, firstFile)
  return [folders, entries.slice(folders.length)].flatMap((group) => {
    if (key === 'name') return group.toReversed()
    const order = ORDERS[key]
    return group.toSorted(direction === 'asc' ? order : (a, b) => order(b, a))
  })
}
