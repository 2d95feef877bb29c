/*
 * Draws the header row above a pane's files. The headers for name, size and time are buttons that
 * dispatch `setSort` to the pane and read the sort state back from it, while the permissions
 * header is a plain label. The classes in COLUMNS set each column's width and the pane width from
 * which it shows.
 */
import { useTranslation } from 'react-i18next'
import { cn } from '../../../kit/cn.ts'
import type { SortKey } from './entries.ts'
import { type PaneModel, usePane } from './pane-model.ts'

/** Columns show by the width of the pane, not of the window. */
export const COLUMNS = {
  name: 'min-w-0 flex-1',
  size: 'w-16 shrink-0 text-right @lg:mr-2',
  mtime: 'hidden w-28 shrink-0 @lg:block @4xl:w-40',
  mode: 'hidden w-20 shrink-0 @2xl:block',
}

export const SORT_MARKS = { asc: '▲', desc: '▼' }

export function ColumnHeaders({ pane }: { pane: PaneModel }) {
  const { t } = useTranslation('sftp')
  return (
    // The padding matches the rows: icon, menu button and scroll bar.
    <div className="flex h-control-sm shrink-0 items-center gap-3 overflow-hidden border-b pr-10 pl-10 text-sm font-medium text-muted [scrollbar-gutter:stable]">
      <ColumnHeader pane={pane} column="name" />
      <ColumnHeader pane={pane} column="size" />
      <ColumnHeader pane={pane} column="mtime" />
      <span className={COLUMNS.mode}>{t('table.permissions')}</span>
    </div>
  )
}

/**
 * 'type' is a sort key without a column, so while the pane sorts by it no header is marked.
 */
function ColumnHeader({ pane, column }: { pane: PaneModel; column: Exclude<SortKey, 'type'> }) {
  const { t } = useTranslation('sftp')
  // Undefined unless the pane sorts by this column. With size descending, the size header gets
  // 'desc' and shows ▼, and the others stay unpressed.
  const direction = usePane(pane, ({ sortKey, sortDir }) => (sortKey === column ? sortDir : undefined))
  const key = t(`toolbar.sortKey.${column}`)
  return (
    <button
      type="button"
      aria-label={t('table.sortBy', { key })}
      aria-pressed={direction !== undefined}
      className={cn(
        COLUMNS[column],
        'h-full truncate rounded-sm -outline-offset-2 hover:text-text aria-pressed:text-text preset:text-left',
      )}
      onClick={() => pane.dispatch({ type: 'setSort', key: column })}
    >
      {key} {direction && <span className="text-[0.5625rem]">{SORT_MARKS[direction]}</span>}
    </button>
  )
}
