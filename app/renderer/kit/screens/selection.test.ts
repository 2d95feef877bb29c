/*
 * Checks the rules for clicks and cursor steps as pure functions, without rendering a list.
 */
import { expect, test } from 'vitest'
import { type ClickModifiers, applyClick, stepCursor } from './selection.ts'

const order = ['a', 'b', 'c', 'd']

// Each letter is an id. From anchor d, a range click on b selects b to d and keeps the anchor. The
// anchor x is not listed, so that click counts as a plain one.
test.each<[string, string | null, string, ClickModifiers, string, string]>([
  ['ab', 'a', 'c', {}, 'c', 'c'],
  ['a', 'a', 'a', { toggle: true }, '', 'a'],
  ['ad', 'd', 'b', { range: true }, 'bcd', 'd'],
  ['ac', 'c', 'd', { range: true, toggle: true }, 'acd', 'c'],
  ['', null, 'b', { range: true }, 'b', 'b'],
  ['x', 'x', 'b', { range: true }, 'b', 'b'],
])(
  'the selection %j from %s after a click on %s with %j',
  (ids, anchor, id, modifiers, expectedIds, expectedAnchor) => {
    const next = applyClick({ ids: new Set(ids), anchor }, id, modifiers, order)
    expect(next).toEqual({ ids: new Set(expectedIds), anchor: expectedAnchor })
  },
)

test('a cursor stops at both ends, and without one a step selects the first or last item', () => {
  // From c, index 2, three steps would reach 5 and stop at 3.
  const steps = [
    stepCursor(order, 'c', 3),
    stepCursor(order, null, -1),
    stepCursor(order, 'gone', 2),
    stepCursor([], null, 1),
  ]
  expect(steps).toEqual(['d', 'd', 'a', null])
})
