import type { BrowseResult } from '../model/browse.ts'
import type { TagSection } from '../model/tags.ts'

/** A heading above the hosts of a tag, or between the folders and the hosts. */
export type Caption = TagSection | 'hosts'

/**
 * A line of the browser: a caption, or as many entries as there are columns. Its key counts folders and hosts apart: a
 * card stays while folders above it come and go, and a measured height, which is kept for the key, fits.
 */
export type Line = { key: string } & ({ caption: Caption } | { start: number; count: number })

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
      if (block.caption && index < block.firstLine) return { key: `caption ${index}`, caption: block.caption }
      const before = (index - block.firstLine) * columns
      const start = block.start + before
      const host = start - result.folders.length
      return {
        key: host < 0 ? `folder ${start}` : `host ${host}`,
        start,
        count: Math.min(columns, block.count - before),
      }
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
