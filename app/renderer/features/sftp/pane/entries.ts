import type { FsEntry } from '#core-model/files/fs-entry'
import { byName, compareNames } from '../../../format/collate.ts'

export const SORT_KEYS = ['name', 'size', 'mtime', 'type'] as const
export type SortKey = (typeof SORT_KEYS)[number]
export type SortDir = 'asc' | 'desc'

export const isDirLike = ({ type, linkTargetType }: FsEntry): boolean => type === 'dir' || linkTargetType === 'dir'
export const isFileLike = ({ type, linkTargetType }: FsEntry): boolean => type === 'file' || linkTargetType === 'file'
export const hasFolder = (entries: readonly FsEntry[]): boolean => entries.some(({ type }) => type === 'dir')
export const pathsOf = (entries: readonly FsEntry[]): string[] => entries.map(({ path }) => path)

/** Folders come first in both directions. The sort is stable. */
export function sortEntries(entries: readonly FsEntry[], key: SortKey, direction: SortDir): FsEntry[] {
  const sign = direction === 'asc' ? 1 : -1
  const orders: Record<SortKey, (a: FsEntry, b: FsEntry) => number> = {
    name: (a, b) => sign * byName(a, b),
    size: (a, b) => sign * (a.size - b.size),
    mtime: (a, b) => sign * (a.mtime - b.mtime),
    type: (a, b) => (a.type === b.type ? byName(a, b) : sign * compareNames(a.type, b.type)),
  }
  const order = orders[key]
  return entries.toSorted((a, b) => Number(b.type === 'dir') - Number(a.type === 'dir') || order(a, b))
}
