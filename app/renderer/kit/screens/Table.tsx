import type { ReactNode } from 'react'
import { cn } from '../cn.ts'
import { captionClass } from '../styles.ts'
import { FLAT_ROW_HEIGHT } from './FlatRow.tsx'
import { VirtualList } from './VirtualList.tsx'

interface TableProps<Row> {
  label: string
  /** A `grid-cols-*` class for both headings and rows. */
  columns: string
  headings: readonly ReactNode[]
  rows: readonly Row[]
  /** The cells of a row, each with the role `cell`. */
  renderCells: (row: Row) => ReactNode
}

/** A long read-only table for a dialog. Its text can be selected. */
export function Table<Row>({ label, columns, headings, rows, renderCells }: TableProps<Row>) {
  const rowClass = cn('grid h-control-sm items-center gap-3 px-3 *:truncate', columns)
  return (
    <div
      role="table"
      aria-label={label}
      aria-rowcount={rows.length + 1}
      className="flex min-h-0 flex-col rounded-lg border"
    >
      {/* The same gutter as the rows, to keep the columns aligned. */}
      <div
        role="row"
        aria-rowindex={1}
        className={cn(rowClass, captionClass, 'shrink-0 overflow-hidden border-b [scrollbar-gutter:stable]')}
      >
        {headings.map((heading, index) => (
          <span key={index} role="columnheader" title={typeof heading === 'string' ? heading : undefined}>
            {heading}
          </span>
        ))}
      </div>
      <VirtualList
        role="rowgroup"
        tabIndex={0}
        className="h-auto max-h-112 select-text [scrollbar-gutter:stable]"
        items={rows}
        estimateSize={FLAT_ROW_HEIGHT}
        renderItem={(row, index) => (
          <div role="row" aria-rowindex={index + 2} className={cn(rowClass, 'hover:bg-hover')}>
            {renderCells(row)}
          </div>
        )}
      />
    </div>
  )
}
