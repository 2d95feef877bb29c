import type { FsEntry } from '#core-model/files/fs-entry'
import { byName, compareNames } from '../../../format/collate.ts'

export const SORT_KEYS = ['name', 'size', 'mtime', 'type'] as const
export type SortKey = (typeof SORT_KEYS)[number]
export type SortDir = 'asc' | 'desc'

export const isDirLike = ({ type, linkTargetType }: FsEntry): boolean => type === 'dir' || linkTargetType === 'dir'
export const isFileLike = ({ type, linkTargetType }: FsEntry): boolean => type === 'file' || linkTargetType === 'file'
export const hasFolder = (entries: readonly FsEntry[]): boolean => entries.some(({ type }) => type === 'dir')
export const pathsOf = (entries: readonly FsEntry[]): string[] => entries.map(({ path }) => path)

/** Folders come first. Comparing names is the slow part of sorting, and `reorder` only needs it done once. */
export const sortByName = (entries: readonly FsEntry[]): FsEntry[] =>
  entries.toSorted((a, b) => Number(b.type === 'dir') - Number(a.type === 'dir') || byName(a, b))

/** Takes entries sorted by name, which also decides between equal ones. Folders come first in both directions. */
export function reorder(entries: readonly FsEntry[], key: SortKey, direction: SortDir): readonly FsEntry[] {
  if (key === 'name' && direction === 'asc') return entries
  const firstFile = entries.findIndex(({ type }) => type !== 'dir')
  const folders = firstFile < 0 ? entries : entries.slice(0, firstFile)
  return [folders, entries.slice(folders.length)].flatMap((group) => {
    if (key === 'name') return group.toReversed()
    return key === 'type' ? sortByType(group, direction) : sortByNumber(group, key, direction)
  })
}

function sortByType(entries: readonly FsEntry[], direction: SortDir): FsEntry[] {
  const sign = direction === 'asc' ? 1 : -1
  return entries.toSorted((a, b) => (a.type === b.type ? 0 : sign * compareNames(a.type, b.type)))
}

const DIGIT = 2 ** 16

/** A radix sort: comparing 40,000 entries with each other would take longer than a frame. */
function sortByNumber(entries: readonly FsEntry[], key: 'size' | 'mtime', direction: SortDir): readonly FsEntry[] {
  let [least, most] = [Infinity, 0]
  for (const { [key]: number } of entries) {
    least = Math.min(least, number)
    most = Math.max(most, number)
  }
  let sorted = entries
  for (let unit = 1; unit <= most - least; unit *= DIGIT) {
    const digitOf = ({ [key]: number }: FsEntry) =>
      Math.floor((direction === 'asc' ? number - least : most - number) / unit) % DIGIT
    const next = new Uint32Array(DIGIT + 1)
    for (const entry of sorted) next[digitOf(entry) + 1]!++
    for (let digit = 1; digit < DIGIT; digit++) next[digit]! += next[digit - 1]!
    const placed = sorted.slice()
    for (const entry of sorted) placed[next[digitOf(entry)]!++] = entry
    sorted = placed
  }
  return sorted
}
