import { ContextMenu as Primitive } from 'radix-ui'
import { type ReactElement, useRef } from 'react'
import { noteFocus } from './focus.ts'
import type { ActionEntry, MenuEntry } from './menu-entries.ts'
import { MenuEntries, menuClass } from './MenuEntries.tsx'
import { FLOATING_OFFSETS } from '../styles.ts'

export interface ContextMenuProps {
  items: readonly MenuEntry[]
  /** The element that opens the menu on a right click. */
  children: ReactElement
  onOpenChange?: (open: boolean) => void
  /** Where the focus goes when the menu closes, if not back to where it was. */
  returnFocus?: () => HTMLElement | null | undefined
}

export function ContextMenu({ items, children, onOpenChange, returnFocus }: ContextMenuProps) {
  // An entry that takes the focus elsewhere waits until the menu has let go of it.
  const waiting = useRef<ActionEntry>(undefined)

  function toggled(isOpen: boolean): void {
    if (isOpen) noteFocus()
    onOpenChange?.(isOpen)
  }

  function choose(entry: ActionEntry): void {
    if (entry.movesFocus) waiting.current = entry
    else entry.onSelect()
  }

  function closed(event: Event): void {
    const entry = waiting.current
    waiting.current = undefined
    const wanted = returnFocus?.()
    if (wanted) event.preventDefault()
    wanted?.focus()
    // The primitive puts the focus back right after this call.
    if (entry) queueMicrotask(entry.onSelect)
  }

  return (
    <Primitive.Root onOpenChange={toggled}>
      <Primitive.Trigger asChild>{children}</Primitive.Trigger>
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
