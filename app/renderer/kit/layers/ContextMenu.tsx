import { ContextMenu as Primitive } from 'radix-ui'
import { type KeyboardEvent, type ReactElement, useRef } from 'react'
import { openContextMenu } from './context-menu.ts'
import { noteFocus } from './focus.ts'
import { usesKeyboard } from './keyboard.ts'
import type { ActionEntry, MenuEntry } from './menu-entries.ts'
import { MenuEntries, menuClass } from './MenuEntries.tsx'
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
  // An entry that moves the focus runs after the menu has restored it.
  const waiting = useRef<ActionEntry>(undefined)
  /** Who has opened it with a key and chooses nothing goes on from there. */
  const staysInPlace = useRef(false)

  function toggled(isOpen: boolean): void {
    if (isOpen) {
      noteFocus()
      staysInPlace.current = usesKeyboard()
    }
    onOpenChange?.(isOpen)
  }

  function choose(entry: ActionEntry): void {
    staysInPlace.current = false
    if (entry.movesFocus) waiting.current = entry
    else entry.onSelect()
  }

  function closed(event: Event): void {
    const entry = waiting.current
    waiting.current = undefined
    const wanted = staysInPlace.current ? undefined : returnFocus?.()
    if (wanted) event.preventDefault()
    wanted?.focus()
    // Radix restores the focus right after this call.
    if (entry) queueMicrotask(entry.onSelect)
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
          onCloseAutoFocus={closed}
        >
          <MenuEntries parts={Primitive} items={items} onChoose={choose} />
        </Primitive.Content>
      </Primitive.Portal>
    </Primitive.Root>
  )
}

/** For keyboards without a menu key. */
function openByKey(event: KeyboardEvent): void {
  const { key, shiftKey, target, currentTarget } = event
  if (key !== 'F10' || !shiftKey || target !== currentTarget) return
  event.preventDefault()
  openContextMenu(currentTarget)
}
