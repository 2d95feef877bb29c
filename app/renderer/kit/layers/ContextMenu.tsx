/*
 * Gives one element a menu that opens with a right click or Shift+F10. Choosing an entry only
 * notes it in a ref; its action runs from `ReturnFocus`, after the focus has been dealt with, so
 * an action that moves the focus itself has the last word.
 */
import { ContextMenu as Primitive } from 'radix-ui'
import { type KeyboardEvent, type ReactElement, useRef } from 'react'
import { openContextMenu } from './context-menu.ts'
import { keepFocus } from './focus.ts'
import { usesKeyboard } from './keyboard.ts'
import type { ActionEntry, MenuEntry } from './menu-entries.ts'
import { moveInMenu } from './menu-keys.ts'
import { MenuEntries, menuClass } from './MenuEntries.tsx'
import { ReturnFocus } from './ReturnFocus.tsx'
import { FLOATING_OFFSETS } from '../styles.ts'

export interface ContextMenuProps {
  items: readonly MenuEntry[]
  /** The element whose right click opens the menu. */
  children: ReactElement
  onOpenChange?: (open: boolean) => void
  /** The element to focus when the menu closes, if not the previously focused one. */
  returnFocus?: () => HTMLElement | null | undefined
}

export function ContextMenu({ items, children, onOpenChange, returnFocus }: ContextMenuProps) {
  // A ref, because the choice must outlast the closing of the menu and nothing on the screen
  // depends on it.
  const chosen = useRef<ActionEntry>(undefined)
  /** Who has opened it with a key and chooses nothing goes on from there. */
  const staysInPlace = useRef(false)

  function toggled(isOpen: boolean): void {
    // Noted on opening only, so the way in which the menu is closed doesn't change it.
    if (isOpen) staysInPlace.current = usesKeyboard()
    onOpenChange?.(isOpen)
  }

  function choose(entry: ActionEntry): void {
    // After a choice, the focus goes to the caller's `returnFocus` element even if a key opened
    // the menu.
    staysInPlace.current = false
    chosen.current = entry
  }

  function runChosen(): void {
    const entry = chosen.current
    // Cleared before the action runs, so that closing the menu next time without a choice doesn't
    // repeat it.
    chosen.current = undefined
    entry?.onSelect()
  }

  return (
    <Primitive.Root onOpenChange={toggled}>
      <Primitive.Trigger asChild onKeyDown={openByKey}>
        {children}
      </Primitive.Trigger>
      <Primitive.Portal>
        <Primitive.Content
          loop
          collisionPadding={FLOATING_OFFSETS.collisionPadding}
          className={menuClass}
          onCloseAutoFocus={keepFocus}
          onKeyDownCapture={moveInMenu}
        >
          <ReturnFocus to={() => [staysInPlace.current ? undefined : returnFocus?.()]} then={runChosen} />
          <MenuEntries parts={Primitive} items={items} onChoose={choose} />
        </Primitive.Content>
      </Primitive.Portal>
    </Primitive.Root>
  )
}

/** For keyboards without a menu key. */
function openByKey(event: KeyboardEvent): void {
  const { key, shiftKey, target, currentTarget } = event
  // A key press that bubbles up from a control inside the element is left alone; the element
  // itself must have the focus.
  if (key !== 'F10' || !shiftKey || target !== currentTarget) return
  // Keeps the browser from answering the same keys with a context menu event of its own.
  event.preventDefault()
  openContextMenu(currentTarget)
}
