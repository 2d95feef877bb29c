/*
 * Turns keys pressed anywhere in the document into cursor moves, selection changes and calls of
 * the screen's callbacks. An event first passes the guards of the hook, then one chain of
 * conditions, whose result decides whether the browser's default action is prevented. Find and
 * rename do not go through that chain but arrive as action overrides. The cursor and selection
 * live in `nav`, and nothing is remembered here between two keys.
 */
import { useEffect, useEffectEvent } from 'react'
import { commandLetter } from '../../commands/accelerators.ts'
import { registerActionOverride } from '../../commands/actions.ts'
import { openContextMenu } from '../layers/context-menu.ts'
import { isEditable, overlayOpen } from '../layers/key-target.ts'
import { isOnTitle } from './screen-focus.ts'
import type { useListNav } from './selection.ts'
import { stopAll } from '../../state/subscriptions.ts'
import { isAppBlocked } from '../../state/lock.ts'

export interface ListScreenKeys {
  nav: Pick<
    ReturnType<typeof useListNav>,
    'selectedIds' | 'cursor' | 'move' | 'clear' | 'toggleCursor' | 'selectEverything'
  >
  /** The name of the list element's attribute, without its prefix "data-". */
  listAttr: string
  /**
   * Must give the id that the rendered row has in the document, because the row menu looks the
   * element up by it.
   */
  rowDomId: (id: string) => string
  /**
   * Called with Enter only while exactly one row is selected.
   */
  openDetail: () => void
  deleteSelected: () => void
  focusSearch: () => void
  /** Returns false if there is nothing to edit. */
  editCurrent: () => boolean
}

/** The keyboard commands of a list screen while mounted. Find focuses its search, and rename opens its editor. */
export function useListScreenKeys(options: ListScreenKeys): void {
  // An effect event sees the options of the latest render, so the listener can be added once and
  // still act on the current selection.
  const onKey = useEffectEvent((event: KeyboardEvent) => {
    // What handles a key nearer to the focus goes first, and typing in a field never moves the
    // cursor.
    if (event.defaultPrevented || isAppBlocked() || isEditable(event.target) || overlayOpen()) return
    if (handleKey(event, options)) event.preventDefault()
  })
  const find = useEffectEvent(() => !overlayOpen() && options.focusSearch())
  const rename = useEffectEvent(() => !overlayOpen() && options.editCurrent())
  useEffect(() => {
    const listener = (event: KeyboardEvent) => onKey(event)
    // On the document and not on the list, since without any focus the events go to the body.
    document.addEventListener('keydown', listener)
    return stopAll(
      () => document.removeEventListener('keydown', listener),
      registerActionOverride('terminal.find', () => find()),
      registerActionOverride('tab.rename', () => rename()),
    )
  }, [])
}

/** Returns whether the key was handled. */
function handleKey(event: KeyboardEvent, options: ListScreenKeys): boolean {
  const { key, shiftKey, altKey } = event
  const { nav } = options
  const hasCommand = event.ctrlKey || event.metaKey
  // Shift is allowed, as some keyboard layouts need it to type a slash.
  const isPlain = !hasCommand && !altKey
  // Without a focused element the body stands in, which `isOnTitle` accepts, so the arrow keys
  // work at once.
  const focus = document.activeElement ?? document.body

  // Tested before the place of the focus, so that the slash also works from a button outside the
  // list.
  if (key === '/' && isPlain) options.focusSearch()
  else if (!isOnTitle(focus) && !focus.closest(`[data-${options.listAttr}]`)) return false
  else if ((key === 'ArrowDown' || key === 'ArrowUp') && !altKey) nav.move(key === 'ArrowDown' ? 1 : -1, shiftKey)
  else if (key === 'Home' || key === 'End') nav.move(key === 'Home' ? 'first' : 'last', shiftKey)
  else if (key === 'Enter' && nav.selectedIds.length === 1 && !focus.ariaHasPopup) options.openDetail()
  else if (key === 'Delete' && nav.selectedIds.length > 0) options.deleteSelected()
  else if (key === ' ' && isPlain && nav.cursor !== null && !focus.closest('button')) nav.toggleCursor()
  else if (commandLetter(event) === 'a') nav.selectEverything()
  else if (key === 'ContextMenu' || (key === 'F10' && shiftKey && isPlain)) return openRowMenu(options)
  else {
    // Otherwise the surrounding screen gets Escape.
    if (key === 'Escape' && (nav.selectedIds.length > 0 || nav.cursor !== null)) nav.clear()
    return false
  }
  // An arrow key counts as handled even if the cursor is at the end already, so that the browser
  // does not scroll instead.
  return true
}

function openRowMenu({ nav, rowDomId }: ListScreenKeys): boolean {
  // The cursor wins over the selection. With three rows selected and no cursor there is no single
  // row to open a menu for, and the key is left to the browser.
  const id = nav.cursor ?? (nav.selectedIds.length === 1 ? nav.selectedIds[0] : undefined)
  return id !== undefined && openMenuOfRow(rowDomId(id))
}

/** Opens the same menu as a right click. Returns false if the row is not rendered. */
export function openMenuOfRow(domId: string): boolean {
  const row = document.getElementById(domId)
  if (row) openContextMenu(row)
  return row !== null
}
