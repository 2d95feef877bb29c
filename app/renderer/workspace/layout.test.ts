/*
 * Checks the layout functions by drawing trees as short text and comparing it, then tests errors
 * and neighbours. The sample trees are shared between cases, which works because the functions
 * return new trees.
 */
import { expect, test } from 'vitest'
import {
  type Layout,
  gridLayout,
  leaf,
  makeSplit,
  mergeLayouts,
  neighbor,
  removePane,
  setSplitSizes,
  splitPane,
  swapPanes,
} from './layout.ts'

/**
 * Sizes are rounded for the text, so three thirds read 33 each. Null becomes "nothing".
 */
function drawn(tree: Layout | null): string {
  if (tree?.type !== 'split') return tree?.paneId ?? 'nothing'
  return `${tree.direction}(${tree.children.map((child, at) => `${drawn(child)} ${Math.round(tree.sizes[at]!)}`).join(', ')})`
}

const pair = splitPane(leaf('A'), 'A', 'B', 'right')
const row = splitPane(pair, 'B', 'C', 'right')
const nested = splitPane(pair, 'B', 'C', 'down')
/**
 * Neither size is usable, so both panes count as 50. Splitting A then gives 25, 25 and 50.
 */
const damaged: Layout = { type: 'split', direction: 'row', sizes: [0, NaN], children: [leaf('A'), leaf('B')] }

// Removing B from 50, 25, 25 leaves 50 and 25, scaled to 67 and 33. Two sizes for three panes do
// not fit and become equal thirds.
test.each<[string, Layout | null]>([
  ['row(A 50, B 25, C 25)', row],
  ['row(column(A 50, D 50) 50, B 25, C 25)', splitPane(row, 'A', 'D', 'down')],
  ['row(A 67, C 33)', removePane(row, 'B')],
  ['B', removePane(pair, 'A')],
  ['nothing', removePane(leaf('A'), 'A')],
  // The remaining inner row is merged into the outer one.
  ['row(A 50, C 25, D 25)', removePane(splitPane(nested, 'C', 'D', 'right'), 'B')],
  ['row(C 50, column(B 50, A 50) 50)', swapPanes(nested, 'A', 'C')],
  ['row(A 50, column(B 25, C 75) 50)', setSplitSizes(nested, [1], [1, 3])],
  ['row(A 33, B 33, C 33)', setSplitSizes(row, [], [30, 70])],
  ['row(A 33, B 33, C 33)', mergeLayouts(pair, leaf('C'))],
  ['row(A 25, C 25, B 50)', splitPane(damaged, 'A', 'C', 'right')],
  ['A', gridLayout(['A'])],
  ['column(row(A 50, B 50) 50, C 50)', gridLayout(['A', 'B', 'C'])],
])('%s', (expected, tree) => {
  expect(drawn(tree)).toBe(expected)
})

test('only a pane of the layout can be split', () => {
  expect(() => splitPane(pair, 'X', 'Y', 'down')).toThrow('Pane X is not in the layout')
})

test('a neighbour has a common edge with the pane; the longest one wins, then the first pane', () => {
  // B and C share equally long edges with A, so B wins as the first.
  expect((['right', 'left', 'up'] as const).map((side) => neighbor(nested, 'A', side))).toEqual(['B', null, null])
  expect((['left', 'up', 'down'] as const).map((side) => neighbor(nested, 'C', side))).toEqual(['A', 'B', null])
  // With C three times as high as B, its edge is longer.
  expect(neighbor(setSplitSizes(nested, [1], [1, 3]), 'A', 'right')).toBe('C')
  expect(neighbor(gridLayout(['A', 'B', 'C', 'D']), 'D', 'up')).toBe('B')
  // Thirds have rounding errors when added up.
  const thirds = makeSplit('row', [leaf('A'), makeSplit('column', ['B', 'C', 'D'].map(leaf))])
  // The three edges differ by rounding at most, which must not beat the first pane.
  expect(neighbor(thirds, 'A', 'right')).toBe('B')
})
