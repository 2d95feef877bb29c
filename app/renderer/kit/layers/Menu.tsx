import { DropdownMenu } from 'radix-ui'
import { type FocusEvent, type ReactElement, useRef } from 'react'
import type { ActionEntry, MenuEntry } from './menu-entries.ts'
import { cn } from '../cn.ts'
import { keepFocus } from './focus.ts'
import { usesKeyboard } from './keyboard.ts'
import { focusedTerminal } from './lost-focus.ts'
import { moveInMenu } from './menu-keys.ts'
import { MenuEntries, menuClass } from './MenuEntries.tsx'
import { ReturnFocus } from './ReturnFocus.tsx'
import { FLOATING_OFFSETS } from '../styles.ts'

export interface MenuProps {
  trigger: ReactElement
  /** A function is only called while the menu is open. */
  items: readonly MenuEntry[] | (() => readonly MenuEntry[])
  align?: 'start' | 'center' | 'end'
  /** Classes of the list. */
  className?: string
  side?: 'bottom' | 'right'
  open?: boolean
  onOpenChange?: (open: boolean) => void
  /**
   * The element to focus when the menu closes, if not the trigger. A menu that was opened with a key on its trigger and
   * is dismissed returns there anyway.
   */
  returnFocus?: () => HTMLElement | null | undefined
}

export function Menu({ trigger, items, align = 'start', side, className, open, onOpenChange, returnFocus }: MenuProps) {
  const triggerElement = useRef<HTMLButtonElement>(null)
  const chosen = useRef<ActionEntry>(undefined)
  /** Who has reached the button with the keyboard and chooses nothing goes on from there. */
  const staysOnTrigger = useRef(false)
  const terminal = useRef<HTMLElement>(undefined)

  function toggled(isOpen: boolean) {
    if (isOpen) {
      staysOnTrigger.current = usesKeyboard() && document.activeElement === triggerElement.current
      terminal.current = focusedTerminal()
    }
    onOpenChange?.(isOpen)
  }

  function choose(entry: ActionEntry) {
    staysOnTrigger.current = false
    chosen.current = entry
  }

  function runChosen() {
    const entry = chosen.current
    chosen.current = undefined
    entry?.onSelect()
  }

  return (
    <DropdownMenu.Root open={open} onOpenChange={toggled}>
      <DropdownMenu.Trigger ref={triggerElement} asChild>
        {trigger}
      </DropdownMenu.Trigger>
      <DropdownMenu.Portal>
        <DropdownMenu.Content
          {...FLOATING_OFFSETS}
          loop
          align={align}
          side={side}
          className={cn(menuClass, className)}
          onCloseAutoFocus={keepFocus}
          onFocus={enterByKeyboard}
          onKeyDownCapture={moveInMenu}
        >
          <ReturnFocus
            to={() => [staysOnTrigger.current ? undefined : returnFocus?.(), terminal.current, triggerElement.current]}
            then={runChosen}
          />
          <MenuEntries parts={DropdownMenu} items={items} onChoose={choose} />
        </DropdownMenu.Content>
      </DropdownMenu.Portal>
    </DropdownMenu.Root>
  )
}

/** Radix does this too, but only for a menu that was already mounted when the key was pressed. */
function enterByKeyboard({ target, currentTarget: menu, relatedTarget }: FocusEvent<HTMLElement>): void {
  if (target !== menu || relatedTarget?.closest('[role=menu]') || !menu.matches(':focus-visible')) return
  menu.querySelector<HTMLElement>('[role^=menuitem]:not([data-disabled])')?.focus()
}
