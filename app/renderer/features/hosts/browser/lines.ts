import type { BrowseResult } from '../model/browse.ts'
import type { TagSection } from '../model/tags.ts'

/** A heading above the hosts of a tag, or between the folders and the hosts. */
export type Caption = TagSection | 'hosts'

/** A line of the browser: a caption, or as many entries as there are columns. */
export type Line = { caption: Caption } | { start: number; count: number; areFolders: boolean }

/** Cards of folders and hosts differ in height, and a measured height is kept for the key. */
export function lineKey(line: Line, index: number): string {
  return `${'caption' in line ? 'caption' : line.areFolders ? 'folders' : 'hosts'} ${index}`
}

/** Each line is computed on demand, so that a new result costs nothing for those out of view. */
export interface Lines {
  length: number
  at: (index: number) => Line | undefined
  lineOfEntry: (entryIndex: number) => number
}

/** Consecutive entries that start on a new line. */
interface Block {
  caption?: Caption
  start: number
  count: number
}

export function layOut(
  result: Pick<BrowseResult, 'folders' | 'hosts' | 'sections'>,
  columns: number,
  partsFolders: boolean,
): Lines {
  let length = 0
  const blocks = blocksOf(result, partsFolders).map((block) => {
    const firstLine = length + (block.caption ? 1 : 0)
    length = firstLine + Math.ceil(block.count / columns)
    return { ...block, firstLine, endLine: length }
  })
  return {
    length,
    at(index) {
      const block = blocks.find(({ endLine }) => index < endLine)
      if (!block) return undefined
      if (block.caption && index < block.firstLine) return { caption: block.caption }
      const before = (index - block.firstLine) * columns
      const start = block.start + before
      return { start, count: Math.min(columns, block.count - before), areFolders: start < result.folders.length }
    },
    lineOfEntry(entryIndex) {
      const block = blocks.findLast(({ start }) => start <= entryIndex)
      return block ? block.firstLine + Math.floor((entryIndex - block.start) / columns) : 0
    },
  }
}

function blocksOf({ folders, hosts, sections }: Parameters<typeof layOut>[0], partsFolders: boolean): Block[] {
  const start = folders.length
  const ofHosts: Block[] =
    sections.length > 0
      ? sections.map((section) => ({ caption: section, start: start + section.start, count: section.count }))
      : [{ caption: partsFolders && start > 0 ? 'hosts' : undefined, start, count: hosts.length }]
  return [{ start: 0, count: folders.length }, ...ofHosts].filter(({ count }) => count > 0)
}
