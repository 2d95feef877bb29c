import { MAX_PANES_PER_TAB } from '#core-model/records/workspace-limits'

/**
 * How a tab arranges its panes. A split has at least two children, none of them a split in the same direction, and a
 * size in percent for each. Trees are immutable: every function here returns a new one.
 */
export type Layout = Leaf | Split
export interface Leaf {
  type: 'pane'
  paneId: string
}
export interface Split {
  type: 'split'
  direction: 'row' | 'column'
  sizes: number[]
  children: Layout[]
}

export type SplitSide = 'right' | 'down'
export type Direction = 'left' | 'right' | 'up' | 'down'

/** Coordinates from 0 to 1. */
interface Rect {
  x: number
  y: number
  w: number
  h: number
}

export const MAX_PANES = MAX_PANES_PER_TAB

/** The tolerance for comparing edges, which have rounding errors. */
const EPS = 1e-6

export const leaf = (paneId: string): Leaf => ({ type: 'pane', paneId })

/** Depth first. Panes of a tab are always in this order. */
export const leafIds = (tree: Layout): string[] =>
  tree.type === 'pane' ? [tree.paneId] : tree.children.flatMap(leafIds)

export const countLeaves = (tree: Layout): number => leafIds(tree).length

/** Invalid sizes, as from a damaged saved workspace, are replaced by equal ones. */
export function normalizeSizes(sizes: readonly number[], count: number): number[] {
  const isUsable = sizes.length === count && sizes.every((size) => Number.isFinite(size) && size > 0)
  if (!isUsable) return Array.from({ length: count }, () => 100 / count)
  const sum = sizes.reduce((total, size) => total + size, 0)
  return sizes.map((size) => (size * 100) / sum)
}

/** Merges a row inside a row, and replaces a split of one child by that child. */
export function makeSplit(direction: Split['direction'], children: Layout[], sizes: number[] = []): Layout {
  const parts = sharesOf({ children, sizes }).flatMap(({ child, share }) =>
    child.type === 'split' && child.direction === direction
      ? sharesOf(child).map((inner) => ({ child: inner.child, share: (inner.share * share) / 100 }))
      : [{ child, share }],
  )
  if (parts.length === 1) return parts[0]!.child
  const shares = parts.map(({ share }) => share)
  return {
    type: 'split',
    direction,
    sizes: normalizeSizes(shares, parts.length),
    children: parts.map(({ child }) => child),
  }
}

/** The new pane takes half of the target's space. */
export function splitPane(tree: Layout, target: string, newPane: string, side: SplitSide): Layout {
  if (!leafIds(tree).includes(target)) throw new Error(`Pane ${target} is not in the layout`)
  const pair = makeSplit(side === 'right' ? 'row' : 'column', [leaf(target), leaf(newPane)])
  return replaceLeaf(tree, target, pair)!
}

/** Null if it was the only pane. */
export const removePane = (tree: Layout, paneId: string): Layout | null => replaceLeaf(tree, paneId, null)

export function swapPanes(tree: Layout, a: string, b: string): Layout {
  return a === b ? tree : mapPaneIds(tree, (paneId) => (paneId === a ? b : paneId === b ? a : paneId))
}

/** `path` has the child indexes from the root to the split. */
export function setSplitSizes(tree: Layout, [index, ...rest]: readonly number[], sizes: number[]): Layout {
  if (tree.type === 'pane') return tree
  if (index === undefined) return { ...tree, sizes: normalizeSizes(sizes, tree.children.length) }
  return {
    ...tree,
    children: tree.children.map((child, at) => (at === index ? setSplitSizes(child, rest, sizes) : child)),
  }
}

export function mapPaneIds(tree: Layout, rename: (paneId: string) => string): Layout {
  if (tree.type === 'split') return { ...tree, children: tree.children.map((child) => mapPaneIds(child, rename)) }
  const paneId = rename(tree.paneId)
  return paneId === tree.paneId ? tree : leaf(paneId)
}

/** Places both side by side, with widths in proportion to their number of panes. */
export const mergeLayouts = (a: Layout, b: Layout): Layout => makeSplit('row', [a, b], [countLeaves(a), countLeaves(b)])

function paneRects(tree: Layout, room: Rect = { x: 0, y: 0, w: 1, h: 1 }): Map<string, Rect> {
  if (tree.type === 'pane') return new Map([[tree.paneId, room]])
  const [start, extent] = AXES[tree.direction]
  let offset = room[start]
  return new Map(
    sharesOf(tree).flatMap(({ child, share }) => {
      const rect = { ...room, [start]: offset, [extent]: (room[extent] * share) / 100 }
      offset += rect[extent]
      return [...paneRects(child, rect)]
    }),
  )
}

/** The nearest pane on that side; of several equally near ones, the one with the longest common edge. */
export function neighbor(tree: Layout, paneId: string, direction: Direction): string | null {
  const rects = paneRects(tree)
  const from = rects.get(paneId)
  if (!from) return null
  const isSideways = direction === 'left' || direction === 'right'
  const [along, length] = AXES[isSideways ? 'row' : 'column']
  const [across, breadth] = AXES[isSideways ? 'column' : 'row']

  let best = { id: null as string | null, distance: Infinity, overlap: 0 }
  for (const [id, to] of rects) {
    const [first, second] = direction === 'right' || direction === 'down' ? [from, to] : [to, from]
    const distance = second[along] - (first[along] + first[length])
    const overlap =
      Math.min(from[across] + from[breadth], to[across] + to[breadth]) - Math.max(from[across], to[across])
    if (id === paneId || distance < -EPS || overlap <= EPS) continue
    const isAsNear = Math.abs(distance - best.distance) <= EPS
    if (isAsNear ? overlap > best.overlap + EPS : distance < best.distance) best = { id, distance, overlap }
  }
  return best.id
}

/** As square as possible; the last row may have fewer panes. */
export function gridLayout(paneIds: readonly string[]): Layout {
  if (paneIds.length === 0) throw new Error('gridLayout needs at least one pane')
  const perRow = Math.ceil(Math.sqrt(paneIds.length))
  const rows = Array.from({ length: Math.ceil(paneIds.length / perRow) }, (_, row) =>
    makeSplit('row', paneIds.slice(row * perRow, (row + 1) * perRow).map(leaf)),
  )
  return makeSplit('column', rows)
}

const AXES = { row: ['x', 'w'], column: ['y', 'h'] } as const

function sharesOf({ children, sizes }: Pick<Split, 'children' | 'sizes'>): { child: Layout; share: number }[] {
  return normalizeSizes(sizes, children.length).map((share, at) => ({ child: children[at]!, share }))
}

function replaceLeaf(tree: Layout, paneId: string, replacement: Layout | null): Layout | null {
  if (tree.type === 'pane') return tree.paneId === paneId ? replacement : tree
  const kept = sharesOf(tree).flatMap(({ child, share }) => {
    const next = replaceLeaf(child, paneId, replacement)
    return next ? [{ next, share }] : []
  })
  if (kept.length === 0) return null
  return makeSplit(
    tree.direction,
    kept.map(({ next }) => next),
    kept.map(({ share }) => share),
  )
}
