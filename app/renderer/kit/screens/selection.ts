import { useMemo, useState } from 'react'

export interface Selection {
  ids: ReadonlySet<string>
  /** The start of a range selection. */
  anchor: string | null
}

export interface ClickModifiers {
  /** Whether Ctrl or Cmd is held. */
  toggle?: boolean
  /** Whether Shift is held. */
  range?: boolean
}

export const EMPTY_SELECTION: Selection = { ids: new Set(), anchor: null }

/** `order` has the ids in the order of the list. */
export function applyClick(
  { ids, anchor }: Selection,
  id: string,
  { toggle, range }: ClickModifiers,
  order: readonly string[],
): Selection {
  const from = range && anchor !== null ? order.indexOf(anchor) : -1
  if (from >= 0) {
    const to = order.indexOf(id)
    const between = to < 0 ? [] : order.slice(Math.min(from, to), Math.max(from, to) + 1)
    return { ids: new Set(toggle ? [...ids, ...between] : between), anchor }
  }
  const only = new Set([id])
  return { ids: toggle ? only.symmetricDifference(ids) : only, anchor: id }
}

export const selectAll = (order: readonly string[]): Selection => ({ ids: new Set(order), anchor: order[0] ?? null })

/** What had the cursor and is no longer listed, with the order in which it was. */
export interface Gone {
  id: string
  order: readonly string[]
}

/**
 * Stops at both ends. Without a cursor, starts at the first or last item, depending on the direction. If the item is
 * gone, the step leads where it would have led a moment ago: people delete one and go on without looking.
 */
export function stepCursor(keys: readonly string[], current: string | null, delta: number, gone?: Gone): string | null {
  const at = current === null ? -1 : keys.indexOf(current)
  if (at >= 0) return keys[Math.max(0, Math.min(keys.length - 1, at + delta))]!
  const next = gone && neighbourOf(gone, keys, delta)
  return next === undefined ? (keys.at(delta < 0 ? -1 : 0) ?? null) : stepCursor(keys, next, delta - Math.sign(delta))
}

function neighbourOf({ id, order }: Gone, keys: readonly string[], delta: number): string | undefined {
  const at = order.indexOf(id)
  const left = new Set(keys)
  const isLeft = (key: string) => left.has(key)
  return delta < 0 ? order.slice(0, Math.max(at, 0)).findLast(isLeft) : order.slice(at + 1).find(isLeft)
}

/** Sorted. One or two ids, as while a cursor moves, are found faster one by one than by looking at every row. */
function indexesOf(ids: ReadonlySet<string>, order: readonly string[]): number[] {
  if (ids.size > 2) return [...order.keys()].filter((index) => ids.has(order[index]!))
  return [...ids]
    .map((id) => order.indexOf(id))
    .filter((index) => index >= 0)
    .sort((a, b) => a - b)
}

interface ListMarks {
  selection: Selection
  at: string | null
  /** The last row with the cursor, and what was listed then. */
  last?: Gone & { query: string }
}

/** The selection and cursor of a list, of which `query` shows a part. Ids that are no longer in `order` are ignored. */
export function useListNav(order: readonly string[], query: string) {
  const [{ selection, at, last }, setState] = useState<ListMarks>({ selection: EMPTY_SELECTION, at: null })
  const selectedIndexes = useMemo(() => indexesOf(selection.ids, order), [order, selection])
  const selectedIds = useMemo(() => selectedIndexes.map((index) => order[index]!), [order, selectedIndexes])
  // Only of the selected ids: a set of all 20,000 would be created again for each letter of a search.
  const selected = useMemo(() => new Set(selectedIds), [selectedIds])
  const cursorIndex = useMemo(() => (at === null ? -1 : order.indexOf(at)), [order, at])
  const cursor = cursorIndex < 0 ? null : at

  const isSelected = (id: string) => selected.has(id)
  const click = (id: string, modifiers: ClickModifiers) =>
    setState((state) => ({
      selection: applyClick(state.selection, id, modifiers, order),
      at: id,
      last: { id, order, query },
    }))
  const select = (id: string) => click(id, {})

  return {
    selectedIds,
    /** In the order of the list. */
    selectedIndexes,
    cursor,
    /** -1 without a cursor. */
    cursorIndex,
    isSelected,
    click,
    select,
    clear: () => setState({ selection: EMPTY_SELECTION, at: null }),
    /** For rows that were deleted. The next step goes on from there. */
    leave: () => setState({ selection: EMPTY_SELECTION, at: null, last }),
    /** If the row is selected, the whole selection stays, for the menu to act on. */
    rightClick: (id: string) =>
      isSelected(id) ? setState({ selection, at: id, last: { id, order, query } }) : select(id),
    move: (to: 'first' | 'last' | number, extend = false) => {
      // A new search starts at its first result.
      const from = last?.query === query ? last : undefined
      const target =
        typeof to === 'number'
          ? stepCursor(order, cursor ?? from?.id ?? null, to, from)
          : order.at(to === 'first' ? 0 : -1)
      if (target != null) click(target, { range: extend })
    },
    toggleCursor: () => {
      if (cursor !== null) click(cursor, { toggle: true })
    },
    selectEverything: () => setState({ selection: selectAll(order), at, last }),
  }
}
