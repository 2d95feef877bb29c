import { Fragment, type MouseEvent, type ReactNode, memo, useEffect, useLayoutEffect, useRef, useState } from 'react'
import { Button } from '../controls/Button.tsx'
import { EmptyState } from '../display/EmptyState.tsx'
import { LoadFailure } from '../display/LoadFailure.tsx'
import { useHandler } from '../handler.ts'
import type { ActionEntry, MenuEntry } from '../layers/menu-entries.ts'
import { useListScreenKeys } from './list-screen-keys.ts'
import type { ListRowProps } from './ListRow.tsx'
import { MasterDetail } from './MasterDetail.tsx'
import type { RecordListState } from './record-list.ts'
import { useHasRested } from './rested.ts'
import { SelectionBar } from './SelectionBar.tsx'
import { type VirtualListHandle, VirtualList } from './VirtualList.tsx'

/** Props that a row passes on to its `ListRow`. */
export type RecordRowProps = Pick<ListRowProps, 'selected' | 'current' | 'rowProps'> & {
  /** Missing on selected rows that have no action in common. */
  menu?: () => MenuEntry[]
  /** Whether its menu is for all selected rows. */
  isOneOfSeveral: boolean
}

export interface RecordListProps<Row extends { id: string }> {
  list: RecordListState<Row>
  /** The prefix of the rows' element ids. */
  name: string
  label: string
  rowHeight: number
  /** Pass a function that stays the same: otherwise a step of the cursor renders every visible row again. */
  renderRow: (row: Row, props: RecordRowProps) => ReactNode
  /** The menu of a row, called while it is open. */
  menuOf: (row: Row) => MenuEntry[]
  /** Actions for all selected rows, besides deleting. */
  actionsOfSeveral?: readonly ActionEntry[]
  canDelete: (row: Row) => boolean
  onDelete: (rows: Row[]) => void
  /** Called by the rename shortcut; returns false if there is nothing to edit. */
  onEdit?: () => boolean
  /** Called on a double click. Opens the detail by default. */
  onOpen?: (row: Row) => void
  /** Called on Enter with one selected row. Opens the detail by default. */
  onEnter?: () => void
  /** Without these texts, only one row can be selected. */
  selectionTexts?: Record<'bar' | 'count' | 'clear' | 'delete' | 'menuDelete', string>
  /** The query for the rows. */
  source: { isPending: boolean; error: Error | null; refetch: () => unknown }
  empty: ReactNode
  /** Shown when the search finds nothing, with a button to clear it. */
  noResults: { title: string; description?: string; clear: string }
  /** Removes filters other than the search, if there are any. */
  clearFilters?: () => void
  /** Renders a `DetailFrame`, which ends with the contents. */
  detail: (row: Row, onBack: () => void, contents: ReactNode) => ReactNode
  /** Replaces the detail while none or several rows are selected. */
  placeholder: ReactNode
  /** The long part of a record. It gets half of the width, and is only loaded for a person who chose the record. */
  contents?: { render: (row: Row) => ReactNode; show: string }
}

const GAP = 6

/** The row that was last looked at in each list, by the list's name. */
const lastShown = new Map<string, string>()

/** The body of a list screen: a list of any length beside the detail of one row, for pointer and keyboard. */
export function RecordList<Row extends { id: string }>(props: RecordListProps<Row>) {
  const { list, name, label, rowHeight, renderRow, menuOf, canDelete, onDelete, onEdit, onOpen } = props
  const { actionsOfSeveral = [], onEnter, selectionTexts, source, contents } = props
  const { empty, noResults, clearFilters, detail, placeholder } = props
  const { rows, selected, single, searchField } = list
  const nav = selectionTexts ? list.nav : oneAtATime(list.nav)
  const scroller = useRef<VirtualListHandle>(null)
  const detailPane = useRef<HTMLDivElement>(null)
  const rowDomId = (id: string) => `${name}-entry-${id}`
  const deleteSelected = selected.every(canDelete) ? () => onDelete(selected) : undefined
  const menuOfSeveral: MenuEntry[] = [...actionsOfSeveral]
  if (deleteSelected && selectionTexts)
    menuOfSeveral.push({
      id: 'delete',
      label: selectionTexts.menuDelete,
      danger: true,
      onSelect: deleteSelected,
    })

  // Until a row is chosen there is something to read beside the list, though nothing that a key could delete.
  const shownId = lastShown.get(name)
  const [wasChosen, setChosen] = useState(false)
  if (selected.length > 0 && !wasChosen) setChosen(true)
  const isUntouched = !wasChosen && selected.length === 0 && list.query === ''
  const shown = single ?? (isUntouched ? (rows.find(({ id }) => id === shownId) ?? rows[0]) : undefined)
  useEffect(() => {
    if (single) lastShown.set(name, single.id)
  }, [name, single])

  const hasRested = useHasRested(single?.id)

  function openDetail() {
    list.setDetailOpen(true)
    requestAnimationFrame(() => detailPane.current?.querySelector('section')?.focus())
  }

  function drawDetail(row: Row) {
    function choose() {
      nav.select(row.id)
      openDetail()
    }
    // Loads nothing until it is drawn.
    const whole = contents?.render(row)
    const unread = whole && (
      <Button className="self-start" onClick={choose}>
        {contents?.show}
      </Button>
    )
    return detail(row, () => list.setDetailOpen(false), row === single ? hasRested && whole : unread)
  }

  useListScreenKeys({
    nav,
    listAttr: `${name}-list`,
    rowDomId,
    openDetail: onEnter ?? openDetail,
    deleteSelected: () => deleteSelected?.(),
    focusSearch: () => {
      searchField.current?.focus()
      searchField.current?.select()
    },
    editCurrent: () => onEdit?.() ?? false,
  })

  const { cursorIndex } = nav
  useLayoutEffect(() => {
    if (cursorIndex >= 0) scroller.current?.scrollToIndex(cursorIndex)
  }, [cursorIndex])

  const isOneOfSeveral = ({ id }: Row) => selected.length > 1 && nav.isSelected(id)
  const onClick = useHandler((row: Row, { ctrlKey, metaKey, shiftKey }: MouseEvent) => {
    const toggle = ctrlKey || metaKey
    nav.click(row.id, { toggle, range: shiftKey })
    // In a narrow window, the detail would cover the rows that the person may want to add.
    list.setDetailOpen(!selectionTexts || (!toggle && !shiftKey))
  })
  const onDoubleClick = useHandler((row: Row) => (onOpen ? onOpen(row) : openDetail()))
  const onContextMenu = useHandler((row: Row) => nav.rightClick(row.id))
  const openMenu = useHandler((row: Row) => {
    if (!rows.some(({ id }) => id === row.id)) return []
    return isOneOfSeveral(row) ? menuOfSeveral : menuOf(row)
  })

  const nothingFound = (
    <EmptyState
      title={noResults.title}
      description={noResults.description}
      action={
        <Button
          onClick={() => {
            list.setQuery('')
            clearFilters?.()
          }}
        >
          {noResults.clear}
        </Button>
      }
    />
  )
  const failure = source.error && <LoadFailure error={source.error} onRetry={source.refetch} />
  const body = (
    <>
      <VirtualList
        ref={scroller}
        role="listbox"
        tabIndex={0}
        aria-label={label}
        aria-multiselectable={selectionTexts !== undefined}
        aria-activedescendant={nav.cursor === null ? undefined : rowDomId(nav.cursor)}
        {...{ [`data-${name}-list`]: '' }}
        className="flex-1 px-4"
        inset={12}
        overscan={2}
        items={rows}
        estimateSize={rowHeight + GAP}
        loading={source.isPending}
        empty={!list.isEmpty ? nothingFound : (failure ?? (clearFilters ? nothingFound : empty))}
        renderItem={(row, index) => (
          <ListedRow
            row={row}
            domId={rowDomId(row.id)}
            index={index}
            count={rows.length}
            isSelected={nav.isSelected(row.id)}
            isShown={row === shown}
            isCurrent={nav.cursor === row.id}
            isOneOfSeveral={isOneOfSeveral(row)}
            hasMenu={!isOneOfSeveral(row) || menuOfSeveral.length > 0}
            renderRow={renderRow}
            menuOf={openMenu}
            onClick={onClick}
            onDoubleClick={onDoubleClick}
            onContextMenu={onContextMenu}
          />
        )}
        onClick={({ target, currentTarget }) => target === currentTarget && nav.clear()}
      />
      {/* Below the rows: above, it would push the next row away from the pointer. */}
      {selectionTexts && selected.length > 1 && (
        <SelectionBar
          label={selectionTexts.bar}
          count={selectionTexts.count}
          clearLabel={selectionTexts.clear}
          onClear={nav.clear}
        >
          {actionsOfSeveral.map(({ id, label, onSelect }) => (
            <Button key={id} size="sm" onClick={() => onSelect()}>
              {label}
            </Button>
          ))}
          {deleteSelected && (
            <Button variant="caution" size="sm" onClick={deleteSelected}>
              {selectionTexts.delete}
            </Button>
          )}
        </SelectionBar>
      )}
    </>
  )
  return (
    <MasterDetail
      wide={contents !== undefined}
      empty={list.isEmpty && !source.isPending}
      showingDetail={list.isDetailOpen && single !== undefined}
      list={body}
      detail={
        <div ref={detailPane} className="contents">
          {shown ? <Fragment key={shown.id}>{drawDetail(shown)}</Fragment> : placeholder}
        </div>
      }
    />
  )
}

interface Listed {
  id: string
}

/** Its functions are methods, so that they take the rows of the list that they come from. */
interface ListedRowProps {
  row: Listed
  domId: string
  index: number
  count: number
  isSelected: boolean
  /** Whether the detail shows it. */
  isShown: boolean
  isCurrent: boolean
  isOneOfSeveral: boolean
  hasMenu: boolean
  renderRow(row: Listed, props: RecordRowProps): ReactNode
  menuOf(row: Listed): MenuEntry[]
  onClick(row: Listed, event: MouseEvent): void
  onDoubleClick(row: Listed): void
  onContextMenu(row: Listed): void
}

/** Renders only when one of its props changes, so that a step of the cursor costs two rows. */
const ListedRow = memo(function ListedRow(props: ListedRowProps) {
  const { row, index, count, isSelected, isShown, isCurrent, isOneOfSeveral, hasMenu } = props
  const menu = () => props.menuOf(row)
  return (
    <div style={{ paddingBottom: GAP }}>
      {props.renderRow(row, {
        selected: isSelected || isShown,
        current: isCurrent,
        menu: hasMenu ? menu : undefined,
        isOneOfSeveral,
        rowProps: {
          id: props.domId,
          role: 'option',
          'aria-selected': isSelected,
          'aria-posinset': index + 1,
          'aria-setsize': count,
          onClick: (event) => props.onClick(row, event),
          onDoubleClick: () => props.onDoubleClick(row),
          onContextMenu: () => props.onContextMenu(row),
        },
      })}
    </div>
  )
})

function oneAtATime(nav: RecordListState<never>['nav']): typeof nav {
  return {
    ...nav,
    click: (id) => nav.select(id),
    move: (to) => nav.move(to),
    toggleCursor: () => nav.cursor !== null && nav.select(nav.cursor),
    selectEverything: () => {},
  }
}
