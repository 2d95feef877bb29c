/*
 * Shows a pane's folder as a virtual listbox with sortable headers and handles its mouse and
 * keyboard input. The pane holds the state: rows, headers and keys dispatch to it or call its
 * actions, and the list renders again from the result. Keyboard focus stays on the list element,
 * while the cursor is a path in the state that is turned into a row index for highlighting,
 * scrolling and `aria-activedescendant`. `handleListKey` takes the pane as an argument, so a
 * caller outside the list can pass keys on to it.
 */
import { Link2 } from 'lucide-react'
import {
  type FocusEvent,
  type KeyboardEvent,
  type MouseEvent,
  memo,
  useEffect,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react'
import { useTranslation } from 'react-i18next'
import type { FsEntry } from '#core-model/files/fs-entry'
import { commandLetter } from '../../../commands/accelerators.ts'
import { formatBytes, formatMtime, formatMtimeShort } from '../../../format/bytes.ts'
import { shownName } from '#core-model/text/shown-name'
import { cn } from '../../../kit/cn.ts'
import { EmptyState } from '../../../kit/display/EmptyState.tsx'
import { FileIcon, FolderIcon, WarningIcon, icon } from '../../../kit/icons.tsx'
import { ContextMenu } from '../../../kit/layers/ContextMenu.tsx'
import { FLAT_ROW_HEIGHT, FlatRow } from '../../../kit/screens/FlatRow.tsx'
import { openMenuOfRow } from '../../../kit/screens/list-screen-keys.ts'
import { EMPTY_SELECTION } from '../../../kit/screens/selection.ts'
import { VirtualList, type VirtualListHandle } from '../../../kit/screens/VirtualList.tsx'
import { isRemote } from '../../../workspace/files/targets.ts'
import { otherPane, useOtherKind } from '../browsers.ts'
import { openFileDialog } from '../dialogs/file-dialog.ts'
import { modeToOctalString, modeToRwxString } from '../permissions.ts'
import { type SortKey, isDirLike, isFileLike, orderOf, prepareOrders } from './entries.ts'
import { focusList, listId, rowId } from './focus.ts'
import { goInto, openEntry, renameSelected } from './pane-actions.ts'
import { startDrag, useDrop } from './pane-drag.ts'
import { blankMenuItems, menuItemsFor } from './pane-menus.ts'
import { type PaneModel, usePane } from './pane-model.ts'
import { type Folder, cursorEntry, selectedEntries, shownFolder } from './pane-state.ts'

export function FileList({ pane }: { pane: PaneModel }) {
  const { t } = useTranslation('sftp')
  // Subscribes to the whole state, so every change renders the list again. The memo on FileRow
  // keeps that cheap for rows whose props are the same.
  const state = usePane(pane, (current) => current)
  const { target, status, folder, leaving, error } = state
  // Both parts in one string, such as "name asc", so that FilePlace can detect a change of either
  // with one comparison.
  const sorting = `${state.sortKey} ${state.sortDir}`
  const { path, entries, sortedEntries, selection, cursor } = shownFolder(state) ?? NOTHING_LISTED
  const hasOtherPane = useOtherKind(pane) !== 'none'
  const { dropDir, dropProps } = useDrop(pane)
  const list = useRef<VirtualListHandle>(null)
  // The state keeps the cursor as a path, so the same file stays current when sorting moves it.
  // The result is -1 both without a cursor and when its path is not listed.
  const cursorIndex = useMemo(
    () => (cursor === null ? -1 : orderOf(sortedEntries).indexOf(cursor)),
    [sortedEntries, cursor],
  )
  // Loading counts as busy only while there is no folder to show. A refresh leaves the present
  // rows on screen.
  const isBusy = status === 'connecting' || (status === 'loading' && path === null)

  // Depends on the unsorted entries, so a change of sort alone does not run it again.
  useEffect(() => prepareOrders(entries), [entries])
  // Must stay above the next effect. React runs layout effects in order, so when both fire, the
  // scroll to the cursor has the last word.
  useLayoutEffect(() => list.current?.scrollToTop(), [pane, path])
  // Also follows the cursor's file when sorting gives it another index.
  useLayoutEffect(() => {
    if (cursorIndex >= 0) list.current?.scrollToIndex(cursorIndex)
  }, [cursorIndex])

  // React also passes on events of the rows' menus, although they are in portals elsewhere.
  function onKeyDown(event: KeyboardEvent): void {
    // Takes only keys pressed on the list element itself. A key that is not handled keeps its
    // default action and travels on.
    if (event.target !== event.currentTarget || !handleListKey(pane, event)) return
    event.preventDefault()
    event.stopPropagation()
  }

  function onClick({ target: clicked, currentTarget }: MouseEvent): void {
    // Clears only for a click on blank space. The `contains` check leaves out clicks in menus,
    // which React passes on although their elements are not inside the list.
    if (clicked instanceof Element && currentTarget.contains(clicked) && !clicked.closest('[role=option]'))
      pane.dispatch({ type: 'clearSelection' })
  }

  // Not on a click: the list would scroll to its top between press and release.
  function onFocus({ currentTarget }: FocusEvent): void {
    // Someone who arrives by keyboard has no current row yet. One step in 'cursor' mode asks for
    // one without asking for a selection.
    if (cursor === null && currentTarget.matches(':focus-visible'))
      pane.dispatch({ type: 'moveCursor', delta: 1, mode: 'cursor' })
  }

  // The full hint is for a local folder or a pane with another beside it. A single remote pane
  // gets the plain one.
  const hint = target.kind === 'local' || hasOtherPane ? t('table.emptyHint') : t('table.emptyHintPlain')
  return (
    <ContextMenu items={blankMenuItems(pane, folder)}>
      <div {...dropProps} className="relative min-h-0 flex-1">
        <VirtualList
          ref={list}
          id={listId(pane)}
          role="listbox"
          tabIndex={0}
          aria-multiselectable
          aria-label={t('table.label', { place: isRemote(target) ? target.label : t('target.local') })}
          aria-activedescendant={cursorIndex >= 0 ? rowId(pane, cursorIndex) : undefined}
          // Only the focused list shows its cursor.
          className={cn(
            'px-1 [scrollbar-gutter:stable] not-focus:**:[.outline-1]:outline-transparent',
            // Not `inert`, which would take the focus from the list. A folder that opens at once does not flicker.
            leaving &&
              '**:[[role=option]]:pointer-events-none **:[[role=option]]:opacity-50 **:[[role=option]]:transition-opacity **:[[role=option]]:delay-150',
          )}
          items={sortedEntries}
          estimateSize={FLAT_ROW_HEIGHT}
          inset={4}
          loading={isBusy}
          empty={
            error ? <div /> : <EmptyState icon={<FolderIcon />} title={t('table.emptyTitle')} description={hint} />
          }
          renderItem={(entry, index) => (
            <FilePlace
              sorting={sorting}
              pane={pane}
              entry={entry}
              index={index}
              count={sortedEntries.length}
              isSelected={selection.ids.has(entry.path)}
              isCurrent={index === cursorIndex}
              isDropTarget={entry.path === dropDir}
            />
          )}
          onKeyDown={onKeyDown}
          onClick={onClick}
          onFocus={onFocus}
        />
        <div
          className={cn(
            'pointer-events-none absolute inset-1 rounded-md border-2 border-dashed border-primary bg-primary/5',
            (dropDir === undefined || dropDir !== path) && 'hidden',
          )}
        />
      </div>
    </ContextMenu>
  )
}

/**
 * Shared, so that the arrays keep their identity between renders and the memo and effects that
 * depend on them do not run for nothing. Its null cursor also stops `openMenuAtCursor` when there
 * is no folder.
 */
const NOTHING_LISTED = { path: null, entries: [], sortedEntries: [], selection: EMPTY_SELECTION, cursor: null }

/** Columns show by the width of the pane, not of the window. */
const COLUMNS = {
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
 * There is no header for sorting by 'type', so that sort leaves all headers unmarked.
 */
function ColumnHeader({ pane, column }: { pane: PaneModel; column: Exclude<SortKey, 'type'> }) {
  const { t } = useTranslation('sftp')
  // Serves as both the pressed state and the arrow, and is undefined for the columns that are not
  // sorted by.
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

interface FileRowProps {
  pane: PaneModel
  entry: FsEntry
  /**
   * The position in the sorted list, counted from 0. It makes the row's element id, and
   * `aria-posinset` adds 1 to it.
   */
  index: number
  /**
   * The length of the whole list. Assistive technology needs it stated, because a virtual list
   * does not keep every row in the document.
   */
  count: number
  isSelected: boolean
  isCurrent: boolean
  isDropTarget: boolean
}

/**
 * A new listing that puts another file here makes a new row: a press, a double click or an open menu would act on the
 * wrong file. None of these outlasts sorting, which fills the rows anew in place, in a third of the time.
 */
function FilePlace({ sorting, ...row }: FileRowProps & { sorting: string }) {
  const { path } = row.entry
  // Remembers what this place showed last. `key` rises each time a file is replaced without a
  // change of sorting.
  const [shown, setShown] = useState({ path, sorting, key: 0 })
  // Setting state while rendering makes React repeat this component at once, and the repeat finds
  // equal values and stops. If /a gives way to /b under "name asc", the key goes from 0 to 1 and
  // the row is mounted anew. If "name desc" then brings /c here, the key stays 1 and the row is
  // reused.
  if (shown.path !== path || shown.sorting !== sorting)
    setShown({ path, sorting, key: shown.sorting === sorting ? shown.key + 1 : shown.key })
  return <FileRow key={shown.key} {...row} />
}

const LinkIcon = icon(Link2)

/**
 * Skips rendering while all props are identical, so moving the cursor redraws the row it leaves
 * and the row it enters, not the whole list. New props should keep a stable identity, or this is
 * lost.
 */
const FileRow = memo(function FileRow(props: FileRowProps) {
  const { pane, entry, index, count, isSelected, isCurrent, isDropTarget } = props
  const { t } = useTranslation('sftp')
  const { path, type, size, mtime, mode, linkTarget, linkTargetType } = entry
  const name = shownName(entry.name)
  const fullTime = formatMtime(mtime)
  // The parts of the spoken description. A link can have two, for example when it counts as a
  // folder as well, and the false ones are filtered out below.
  const kind = [
    type === 'symlink' && t(linkTargetType === 'broken' ? 'table.brokenLink' : 'table.link'),
    isDirLike(entry) && t('table.folder'),
    type === 'file' && formatBytes(size),
  ]

  // Focus goes back to the list after each click, because its key handler ignores keys pressed on
  // any other element.
  function click(modifiers: { toggle?: boolean; range?: boolean }): void {
    pane.dispatch({ type: 'click', path, ...modifiers })
    focusList(pane)
  }

  return (
    <FlatRow
      selected={isSelected}
      current={isCurrent}
      dropTarget={isDropTarget}
      menu={() => menuItemsFor(pane, entry)}
      menuLabel={() => t('table.actions', { name })}
      rowProps={{
        id: rowId(pane, index),
        role: 'option',
        'aria-label': name,
        'aria-description': kind.filter(Boolean).join(', '),
        'aria-selected': isSelected,
        'aria-setsize': count,
        'aria-posinset': index + 1,
        ...(isDirLike(entry) && { 'data-folder': index }),
        title: linkTarget ? `${name} -> ${shownName(linkTarget)}` : name,
        draggable: true,
        // Ctrl and the meta key both toggle. With Shift held as well, both flags are sent and the
        // pane's state decides.
        onClick: ({ ctrlKey, metaKey, shiftKey }) => click({ toggle: ctrlKey || metaKey, range: shiftKey }),
        onDoubleClick: () => goInto(pane, entry),
        // A right click on a selected row leaves the selection alone, so several files stay
        // selected. On any other row it acts as a plain click first.
        onContextMenu: () => (isSelected ? focusList(pane) : click({})),
        onDragStart: (event) => startDrag(pane, entry, event),
      }}
    >
      <EntryIcon entry={entry} />
      <span className={`${COLUMNS.name} overflow-hidden text-ellipsis whitespace-pre`}>{name}</span>
      <span className={`${COLUMNS.size} text-sm text-muted tabular-nums`}>{type === 'file' && formatBytes(size)}</span>
      <span title={fullTime} className={`${COLUMNS.mtime} truncate text-sm text-muted tabular-nums`}>
        <span className="@4xl:hidden">{formatMtimeShort(mtime)}</span>
        <span className="hidden @4xl:inline">{fullTime}</span>
      </span>
      <span title={modeToOctalString(mode)} className={`${COLUMNS.mode} font-mono text-sm text-muted`}>
        {modeToRwxString(mode)}
      </span>
    </FlatRow>
  )
})

function EntryIcon({ entry: { type, linkTargetType } }: { entry: FsEntry }) {
  if (type === 'dir') return <FolderIcon className="fill-primary/20 text-primary" />
  if (type !== 'symlink') return <FileIcon className="text-muted" />
  // A working link looks the same whether it leads to a file or a folder. Only a broken one gets
  // the warning.
  return linkTargetType === 'broken' ? <WarningIcon className="text-warning" /> : <LinkIcon className="text-muted" />
}

/**
 * A page is a fixed number of rows, whatever the height of the list. `handleListKey` also
 * recognises the page keys by this number, so no other step may have the same size.
 */
const PAGE_ROWS = 10
/**
 * Rows to move for each key. Home and End send an infinite step, so whatever handles `moveCursor`
 * has to limit it to the ends of the list.
 */
const STEPS: Partial<Record<string, number>> = {
  ArrowDown: 1,
  ArrowUp: -1,
  PageDown: PAGE_ROWS,
  PageUp: -PAGE_ROWS,
  End: Infinity,
  Home: -Infinity,
}

/** Returns whether the list handled the key. All others go on to the window. */
export function handleListKey(pane: PaneModel, event: KeyboardEvent): boolean {
  const { key, shiftKey, altKey } = event
  const hasModifier = event.ctrlKey || event.metaKey
  // Null while no folder is open. Keys for the selection or the cursor's file are then left
  // unhandled, but going up and refreshing still work.
  const { folder } = pane.state
  const delta = STEPS[key]

  // Has to come before the steps, since ArrowUp is one of them and Alt+ArrowUp would otherwise
  // move the cursor.
  if (key === 'Backspace' || (key === 'ArrowUp' && altKey)) pane.goUp()
  else if (delta !== undefined) {
    // Ctrl+ArrowDown has a step of 1 and Ctrl+End an infinite one, so both move the cursor alone.
    // Ctrl+PageDown has a step of 10 and selects as it does without Ctrl. Shift takes precedence
    // over all of this and extends the selection.
    const movesOnly = hasModifier && Math.abs(delta) !== PAGE_ROWS
    pane.dispatch({ type: 'moveCursor', delta, mode: shiftKey ? 'extend' : movesOnly ? 'cursor' : 'select' })
  } else if (key === 'F5') void pane.refresh()
  else if (commandLetter(event) === 'a') pane.dispatch({ type: 'selectAll' })
  else if (key === 'Tab') return !hasModifier && !shiftKey && !altKey && focusOtherList(pane)
  else if (key === 'ContextMenu' || (key === 'F10' && shiftKey)) return openMenuAtCursor(pane)
  else if (key === 'F2') return renameSelected(pane)
  else return folder !== null && (handleSelectionKey(pane, folder, key) || handleCursorKey(pane, folder, key))
  // Reached by the branches that always act. The others return their own result, so that a key
  // without effect is not swallowed.
  return true
}

function handleSelectionKey(pane: PaneModel, folder: Folder, key: string): boolean {
  // With nothing selected, Delete and Escape count as unhandled and stay available to others.
  if (folder.selection.ids.size === 0) return false
  // Concerns the selection and not the cursor's file. The entries are picked out now, so the
  // dialog keeps them if the selection changes later.
  if (key === 'Delete') openFileDialog(pane, folder, { kind: 'delete', entries: selectedEntries(folder) })
  else if (key === 'Escape') pane.dispatch({ type: 'clearSelection' })
  else return false
  return true
}

/**
 * These keys concern the file under the cursor, selected or not. Space toggles it, which together
 * with Ctrl and the arrows allows picking scattered files by keyboard. F3 on something that is not
 * like a file stays unhandled.
 */
function handleCursorKey(pane: PaneModel, folder: Folder, key: string): boolean {
  const entry = cursorEntry(folder)
  if (!entry) return false
  if (key === 'Enter') openEntry(pane, folder, entry)
  else if (key === ' ') pane.dispatch({ type: 'click', path: entry.path, toggle: true })
  else if (key === 'F3' && isFileLike(entry)) openFileDialog(pane, folder, { kind: 'preview', path: entry.path })
  else return false
  return true
}

/**
 * False when there is no other pane or its list did not take the focus. Tab then does what it
 * normally does in the page.
 */
function focusOtherList(pane: PaneModel): boolean {
  const other = otherPane(pane)
  return other !== undefined && focusList(other)
}

/**
 * Finds the row by its element id, so the menu opens at the cursor's row and not at the pointer.
 */
function openMenuAtCursor(pane: PaneModel): boolean {
  const { sortedEntries, cursor } = pane.state.folder ?? NOTHING_LISTED
  return cursor !== null && openMenuOfRow(rowId(pane, orderOf(sortedEntries).indexOf(cursor)))
}
