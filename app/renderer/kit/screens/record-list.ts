import { useMemo, useRef, useState } from 'react'
import { useListNav } from './selection.ts'

export type RecordListState<Row extends { id: string }> = ReturnType<typeof useRecordList<Row>>

/** A row with all that a search finds it by, in lower case. */
export interface Searchable<Row> {
  row: Row
  text: string
}

/** The search, selection and detail pane of a `RecordList`. Rows are shown in the order given. */
export function useRecordList<Row extends { id: string }>(all: readonly Searchable<Row>[]) {
  const [query, setQuery] = useState('')
  const [isDetailOpen, setDetailOpen] = useState(false)
  const searchField = useRef<HTMLInputElement>(null)
  const rows = useMemo(() => {
    const words = query.toLowerCase().match(/\S+/g) ?? []
    return all.filter(({ text }) => words.every((word) => text.includes(word))).map(({ row }) => row)
  }, [all, query])
  const nav = useListNav(useMemo(() => rows.map(({ id }) => id), [rows]))
  const selected = useMemo(() => {
    const ids = new Set(nav.selectedIds)
    return ids.size === 0 ? [] : rows.filter(({ id }) => ids.has(id))
  }, [rows, nav.selectedIds])

  return {
    isEmpty: all.length === 0,
    rows,
    query,
    setQuery,
    /** For its `ListSearch`, which the keyboard of the list goes to. */
    searchField,
    nav,
    selected,
    /** The row that the detail pane is about. */
    single: selected.length === 1 ? selected[0] : undefined,
    isDetailOpen,
    setDetailOpen,
    /** An id that the list lacks as yet is shown as soon as it comes. */
    reveal: (id: string): void => {
      setQuery('')
      nav.select(id)
      setDetailOpen(true)
    },
    deselect: (): void => {
      nav.clear()
      setDetailOpen(false)
    },
  }
}
