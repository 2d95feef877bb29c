import { useMemo, useRef, useState } from 'react'
import { filterTexts, searchable } from '#core-model/text/search'
import { useListNav } from './selection.ts'

export type RecordListState<Row extends { id: string }> = ReturnType<typeof useRecordList<Row>>

/** A row with everything that it is found by. */
export interface Searchable<Row> {
  row: Row
  text: string
}

/** The search, selection and detail pane of a `RecordList`. Rows keep the given order. */
export function useRecordList<Row extends { id: string }>(all: readonly Searchable<Row>[]) {
  const [query, setQuery] = useState('')
  const [isDetailOpen, setDetailOpen] = useState(false)
  const searchField = useRef<HTMLInputElement>(null)
  // Not for each letter: there may be 20,000.
  const comparable = useMemo(() => all.map(({ row, text }) => ({ row, text: searchable(text) })), [all])
  const rows = useMemo(() => filterTexts(comparable, query).map(({ row }) => row), [comparable, query])
  const nav = useListNav(
    useMemo(() => rows.map(({ id }) => id), [rows]),
    query,
  )
  const selected = useMemo(() => nav.selectedIndexes.map((index) => rows[index]!), [rows, nav.selectedIndexes])

  return {
    isEmpty: all.length === 0,
    rows,
    query,
    setQuery,
    /** Passed to its `ListSearch`, so that the list's shortcuts can focus it. */
    searchField,
    nav,
    selected,
    /** The row for the detail pane. */
    single: selected.length === 1 ? selected[0] : undefined,
    isDetailOpen,
    setDetailOpen,
    /** If the list does not have this id yet, the row is shown as soon as it arrives. */
    reveal: (id: string): void => {
      setQuery('')
      nav.select(id)
      setDetailOpen(true)
    },
    deselect: (): void => {
      nav.leave()
      setDetailOpen(false)
    },
  }
}
