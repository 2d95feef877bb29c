/*
 * Turns key presses on the hosts screen into moves of the cursor, selections and actions. One
 * document listener filters out keys meant for others, then handleListKey works out a destination
 * or an action. Rename and edit arrive as action overrides instead and go through editTarget. The
 * screen is read through `getScreen` at each press, so the listener need not be replaced when the
 * state changes.
 */
import { type RefObject, useEffect } from 'react'
import { commandLetter } from '../../../commands/accelerators.ts'
import { registerActionOverride } from '../../../commands/actions.ts'
import { isEditable, overlayOpen } from '../../../kit/layers/key-target.ts'
import { openMenuOfRow } from '../../../kit/screens/list-screen-keys.ts'
import { isOnTitle } from '../../../kit/screens/screen-focus.ts'
import { isAppBlocked } from '../../../state/lock.ts'
import { stopAll } from '../../../state/subscriptions.ts'
import { entryAt, entryCount, entryDomId, entryKey } from '../model/entries.ts'
import { activate, askToDeleteGroup, askToDeleteHosts, edit } from './actions.ts'
import type { Screen } from './screen.ts'
import { chooseEntry, clearSelection, currentTarget, openFolder, selectAllHosts, stepFrom } from './selecting.ts'

/**
 * The keyboard commands of the hosts screen while it is shown. Find focuses its search, and rename opens its editors.
 */
export function useScreenKeys(getScreen: () => Screen, search: RefObject<HTMLInputElement | null>): void {
  useEffect(() => {
    const focusSearch = () => search.current?.select()
    function onKey(event: KeyboardEvent): void {
      // Keys that something else has handled, or that belong to a text field, an overlay or the
      // lock, are left alone.
      if (event.defaultPrevented || isAppBlocked() || isEditable(event.target) || overlayOpen()) return
      if (event.key === '/' && isPlain(event)) focusSearch()
      else if (!isForList(event) || !handleListKey(getScreen(), event)) return
      // Reached only for handled keys. Without it, the slash could be typed into the search that
      // it has just focused.
      event.preventDefault()
    }
    const editCurrent = () => editTarget(getScreen())
    document.addEventListener('keydown', onKey)
    return stopAll(
      () => document.removeEventListener('keydown', onKey),
      registerActionOverride('terminal.find', () => overlayOpen() || focusSearch()),
      registerActionOverride('tab.rename', editCurrent),
      registerActionOverride('hosts.edit', editCurrent),
    )
  }, [getScreen, search])
}

/** Returns whether the key was handled. */
function handleListKey(screen: Screen, event: KeyboardEvent): boolean {
  const { key, shiftKey, altKey } = event
  const target = currentTarget(screen)
  const atCursor = entryAt(screen.result, screen.cursorIndex)
  // With Alt, the arrows do not move the cursor, so that Alt+Up can open the parent folder below.
  const destination = altKey && key !== 'Home' && key !== 'End' ? undefined : destinationOf(screen, key)

  if (destination !== undefined) {
    // Brings the index into range: among 10 entries, 12 becomes 9 and -3 becomes 0. In an empty
    // list it becomes 0, where there is no entry, and the key does nothing.
    const entry = entryAt(screen.result, Math.max(0, Math.min(destination, entryCount(screen.result) - 1)))
    if (entry) chooseEntry(screen, entry, { range: shiftKey })
  } else if (key === 'Backspace' || (key === 'ArrowUp' && altKey)) return openParent(screen) || altKey
  else if (key === 'Enter' && target) activate(screen, target)
  else if (key === ' ' && isPlain(event) && atCursor?.type === 'host') chooseEntry(screen, atCursor, { toggle: true })
  else if (commandLetter(event) === 'a') selectAllHosts(screen)
  else if (key === 'ContextMenu' || (key === 'F10' && shiftKey && isPlain(event))) {
    // The menu belongs to the row under the cursor, and to the current target only if there is
    // none.
    const entry = atCursor ?? target
    return entry !== undefined && openMenuOfRow(entryDomId(entryKey(entry)))
  } else {
    if (key === 'Escape') clearSelection(screen)
    if (key === 'Delete' && target?.type === 'group') askToDeleteGroup(screen, target)
    else if (key === 'Delete') askToDeleteHosts(screen, screen.selected)
    // Escape and Delete act but count as not handled, so their default behaviour is not prevented.
    return false
  }
  return true
}

/** The index to which a key moves the cursor. It may be out of range. */
function destinationOf(screen: Screen, key: string): number | undefined {
  // The drawn list says how many columns it has, so up and down move by a whole row. Without that
  // value, a row is one entry.
  const columns = Number(document.querySelector<HTMLElement>('[data-hosts-list]')?.dataset['columns'] ?? 1)
  if (key === 'ArrowDown') return stepFrom(screen, columns)
  if (key === 'ArrowUp') return stepFrom(screen, -columns)
  if (key === 'ArrowRight' && screen.view === 'grid') return stepFrom(screen, 1)
  if (key === 'ArrowLeft' && screen.view === 'grid') return stepFrom(screen, -1)
  if (key === 'Home') return 0
  return key === 'End' ? entryCount(screen.result) - 1 : undefined
}

function openParent(screen: Screen): boolean {
  const { flat, trail } = screen.result
  // A flat result has no parent to open, nor does the top level. The key then counts as handled
  // only if Alt is held.
  if (flat || trail.length === 0) return false
  // With the trail A, B this opens A; with only A it opens the top level, which is null.
  openFolder(screen, trail.at(-2)?.id ?? null)
  return true
}

/** Returns false to leave the action to its default handler. */
function editTarget(screen: Screen): boolean {
  // Counts as handled, so that the default action does not run behind an open dialog or menu.
  if (screen.dialog || overlayOpen()) return true
  const target = currentTarget(screen)
  if (target) edit(screen, target)
  return target !== undefined
}

/**
 * Shift is left out on purpose: some keyboard layouts need it to type a slash, and Shift+F10 opens
 * the menu.
 */
const isPlain = ({ ctrlKey, metaKey, altKey }: KeyboardEvent): boolean => !ctrlKey && !metaKey && !altKey

/** The list may contain the button of an empty state, which handles its own keys. */
const isForList = ({ target }: KeyboardEvent): boolean =>
  !(target instanceof Element) || isOnTitle(target) || target.matches('[data-hosts-list]')
