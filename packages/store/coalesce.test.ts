/*
 * Checks on fake timers how changes pushed in a burst become one event. Each test gathers what is
 * sent in an array, so it sees the number of events as well as their content. Time moves only when
 * a test advances it, which makes the delay exact to the millisecond.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { coalesceChanges } from './coalesce.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

function collected() {
  const sent: unknown[] = []
  return { sent, changes: coalesceChanges((event) => sent.push(event)) }
}

test('the changes of a burst are sent together, 50 ms after the first one', () => {
  const { sent, changes } = collected()
  changes.push({ types: ['host'], ids: ['a'] })
  vi.advanceTimersByTime(30)
  changes.push({ types: ['group', 'host'], ids: ['b', 'a'] })
  // Now 49 ms after the first change. The second one, at 30 ms, has not restarted the delay.
  vi.advanceTimersByTime(19)
  expect(sent).toEqual([])
  vi.advanceTimersByTime(1)
  expect(sent).toEqual([{ types: ['host', 'group'], ids: ['a', 'b'] }])

  changes.push({ types: ['tag'], ids: ['c'] })
  vi.advanceTimersByTime(50)
  expect(sent).toHaveLength(2)
})

test('`flush` sends pending changes immediately, `dispose` drops them', () => {
  const { sent, changes } = collected()
  changes.push({ types: ['host'], ids: [] })
  changes.flush()
  // Nothing is pending any more, so this sends no empty event.
  changes.flush()
  changes.push({ types: ['tag'], ids: ['c'] })
  changes.dispose()
  vi.advanceTimersByTime(100)
  expect(sent).toEqual([{ types: ['host'], ids: [] }])
})

test('a change of single records does not hide one that affects all', () => {
  const { sent, changes } = collected()
  changes.push({ types: ['host', 'tag'], ids: [], affectsAll: true })
  changes.push({ types: ['host'], ids: ['a'] })
  changes.flush()
  // The same change again, now with its id, because the flush has also reset the mark for all
  // records.
  changes.push({ types: ['host'], ids: ['a'] })
  changes.flush()
  expect(sent).toEqual([
    { types: ['host', 'tag'], ids: [] },
    { types: ['host'], ids: ['a'] },
  ])
})

test('whoever still has the first id of a record that moves on, or back, is told the last one', () => {
  const { sent, changes } = collected()
  // `a` goes to `b`, then `c`, then back to `a`. Each step redirects the earlier ids, so `a`, `b`
  // and `c` all end at `a`, while `x` keeps `y`.
  const steps: Record<string, string>[] = [{ a: 'b', x: 'y' }, { b: 'c' }, { c: 'a' }]
  for (const moved of steps) changes.push({ types: [], ids: [], moved: new Map(Object.entries(moved)) })
  changes.flush()
  expect(sent).toEqual([{ types: [], ids: [], moved: { a: 'a', b: 'a', c: 'a', x: 'y' } }])
})

test('of a change of thousands, windows hear only its types', () => {
  const { sent, changes } = collected()
  // One more than the 500 ids up to which single records and moves are passed on.
  const ids = Array.from({ length: 501 }, (_, at) => `${at}`)
  changes.push({ types: ['host'], ids, moved: new Map(ids.map((id) => [id, `new ${id}`])) })
  changes.flush()
  expect(sent).toEqual([{ types: ['host'], ids: [] }])
})
