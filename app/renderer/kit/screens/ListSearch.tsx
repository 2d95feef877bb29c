import { SearchField } from '../controls/SearchField.tsx'
import type { RecordListState } from './record-list.ts'

export interface ListSearchProps {
  list: Pick<RecordListState<never>, 'query' | 'setQuery' | 'searchField'> & { rows: readonly unknown[] }
  label: string
  placeholder: string
  /** A text with the number of results. */
  results?: string
}

/** The search field of a `RecordList`, for the tool bar above it. */
export function ListSearch({ list, label, placeholder, results }: ListSearchProps) {
  const { rows, query, setQuery, searchField } = list
  return (
    <>
      <SearchField
        ref={searchField}
        aria-label={label}
        placeholder={placeholder}
        value={query}
        onChange={setQuery}
        className="w-80"
      />
      {results && query.trim() !== '' && rows.length > 0 && (
        <p role="status" className="order-last px-1 text-sm text-muted">
          {results}
        </p>
      )}
    </>
  )
}
