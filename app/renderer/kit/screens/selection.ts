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

/** Stops at both ends. Without a cursor, starts at the first or last item, depending on the direction. */
export function stepCursor(keys: readonly string[], current: string | null, delta: number): string | null {
  const at = current === null ? -1 : keys.indexOf(current)
  if (at < 0) return keys.at(delta < 0 ? -1 : 0) ?? null
  return keys[Math.max(0, Math.min(keys.length - 1, at + delta))]!
}

/** Sorted. One or two ids, as while a cursor moves, are found faster one by one than by looking at every row. */
function indexesOf(ids: ReadonlySet<string>, order: readonly string[]): number[] {
  if (ids.size > 2) return [...order.keys()].filter((index) => ids.has(order[index]!))
  return [...ids]
    .map((id) => order.indexOf(id))
    .filter((index) => index >= 0)
    .sort((a, b) => a - b)
}

/** The selection and cursor of a list. Ids that are no longer in `order` are ignored. */
export function useListNav(order: readonly string[]) {
  const [{ selection, at }, setState] = useState({ selection: EMPTY_SELECTION, at: null as string | null })
  const selectedIndexes = useMemo(() => indexesOf(selection.ids, order), [order, selection])
  const selectedIds = useMemo(() => selectedIndexes.map((index) => order[index]!), [order, selectedIndexes])
  // Only of the selected ids: a set of all 20,000 would be created again for each letter of a search.
  const selected = useMemo(() => new Set(selectedIds), [selectedIds])
  const cursorIndex = useMemo(() => (at === null ? -1 : order.indexOf(at)), [order, at])
  const cursor = cursorIndex < 0 ? null : at

  const isSelected = (id: string) => selected.has(id)
  const click = (id: string, modifiers: ClickModifiers) =>
    setState((state) => ({ selection: applyClick(state.selection, id, modifiers, order), at: id }))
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
    /** If the row is selected, the whole selection stays, for the menu to act on. */
    rightClick: (id: string) => (isSelected(id) ? setState({ selection, at: id }) : select(id)),
    move: (to: 'first' | 'last' | number, extend = false) => {
      const target = typeof to === 'number' ? stepCursor(order, cursor, to) : order.at(to === 'first' ? 0 : -1)
      if (target != null) click(target, { range: extend })
    },
    toggleCursor: () => {
      if (cursor !== null) click(cursor, { toggle: true })
    },
    selectEverything: () => setState({ selection: selectAll(order), at }),
  }
}
