/*
 * Translates key presses in a file list into cursor moves, selection changes, navigation and
 * dialogs. `handleListKey` tries the keys that need no entry first, then those for the selection,
 * then those for the entry under the cursor. Its boolean result tells the caller whether the key
 * was used up, so helpers return false when they have nothing to act on.
 */
import type { KeyboardEvent } from 'react'
import { otherPane } from '../browsers.ts'
import { openFileDialog } from '../dialogs/file-dialog.ts'
import { isFileLike } from './entries.ts'
import { focusList, rowId } from './focus.ts'
import { openEntry, renameSelected } from './pane-actions.ts'
import type { PaneModel } from './pane-model.ts'
import { cursorEntry, isUsable, selectedEntries } from './pane-state.ts'

const PAGE_ROWS = 10
const STEPS: Partial<Record<string, number>> = {
  ArrowDown: 1,
  ArrowUp: -1,
  PageDown: PAGE_ROWS,
  PageUp: -PAGE_ROWS,
  End: Infinity,
  Home: -Infinity,
}
/** A row's menu opens beside its icon, this many pixels from the left edge. */
const MENU_INDENT = 24

/** Returns whether the list handled the key. All others go on to the window. */
export function handleListKey(pane: PaneModel, event: KeyboardEvent): boolean {
  const { key, shiftKey, altKey } = event
  const hasModifier = event.ctrlKey || event.metaKey
  const { state } = pane
  const delta = STEPS[key]

  // Must come before the cursor moves, because Alt+ArrowUp also has an entry in `STEPS`.
  if (key === 'Backspace' || (key === 'ArrowUp' && altKey)) {
    if (isUsable(state)) pane.goUp()
  } else if (delta !== undefined) {
    // Ctrl or Cmd with an arrow, Home or End moves the cursor without selecting. The page keys,
    // whose delta is 10 or -10, select even then. Shift takes precedence and extends.
    const movesOnly = hasModifier && Math.abs(delta) !== PAGE_ROWS
    pane.dispatch({ type: 'moveCursor', delta, mode: shiftKey ? 'extend' : movesOnly ? 'cursor' : 'select' })
  } else if (key === 'F5') void pane.refresh()
  else if (hasModifier && key.toLowerCase() === 'a') pane.dispatch({ type: 'selectAll' })
  else if (key === 'Tab') return !hasModifier && !shiftKey && !altKey && focusOtherList(pane)
  else if (key === 'ContextMenu' || (key === 'F10' && shiftKey)) return openMenuAtCursor(pane)
  else if (key === 'F2') return renameSelected(pane)
  else return handleSelectionKey(pane, key) || handleCursorKey(pane, key)
  return true
}

function handleSelectionKey(pane: PaneModel, key: string): boolean {
  // With nothing selected, Delete and Escape remain unhandled and reach the window.
  if (pane.state.selection.ids.size === 0) return false
  if (key === 'Delete') openFileDialog(pane, { kind: 'delete', entries: selectedEntries(pane.state) })
  else if (key === 'Escape') pane.dispatch({ type: 'clearSelection' })
  else return false
  return true
}

function handleCursorKey(pane: PaneModel, key: string): boolean {
  const entry = cursorEntry(pane.state)
  if (!entry) return false
  if (key === 'Enter') openEntry(pane, entry)
  else if (key === ' ') pane.dispatch({ type: 'click', path: entry.path, toggle: true })
  else if (key === 'F3' && isFileLike(entry)) openFileDialog(pane, { kind: 'preview', path: entry.path })
  else return false
  return true
}

function focusOtherList(pane: PaneModel): boolean {
  const other = otherPane(pane)
  return other !== undefined && focusList(other)
}

function openMenuAtCursor(pane: PaneModel): boolean {
  const { order, cursor } = pane.state
  // A cursor that is missing from `order` gives index -1, for which no row exists, so the key
  // counts as unhandled.
  const row = cursor !== null && document.getElementById(rowId(pane, order.indexOf(cursor)))
  if (!row) return false
  const { left, bottom } = row.getBoundingClientRect()
  const point = { clientX: left + MENU_INDENT, clientY: bottom }
  // The event bubbles like a real right-click, so the same handlers open the menu. A row at left
  // 200 and bottom 340 gives the point 224, 340.
  row.dispatchEvent(new MouseEvent('contextmenu', { bubbles: true, cancelable: true, ...point }))
  return true
}
