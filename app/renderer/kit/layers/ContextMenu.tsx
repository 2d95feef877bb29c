import { ContextMenu as Primitive } from 'radix-ui'
import type { ReactElement } from 'react'
import { noteFocus } from './focus.ts'
import type { MenuEntry } from './menu-entries.ts'
import { MenuEntries, menuClass } from './MenuEntries.tsx'
import { FLOATING_OFFSETS } from '../styles.ts'

export interface ContextMenuProps {
  items: readonly MenuEntry[]
  /** The element that opens the menu on a right click. */
  children: ReactElement
}

export function ContextMenu({ items, children }: ContextMenuProps) {
  return (
    <Primitive.Root onOpenChange={(isOpen) => isOpen && noteFocus()}>
      <Primitive.Trigger asChild>{children}</Primitive.Trigger>
      <Primitive.Portal>
        <Primitive.Content loop collisionPadding={FLOATING_OFFSETS.collisionPadding} className={menuClass}>
          <MenuEntries parts={Primitive} items={items} onChoose={(entry) => entry.onSelect()} />
        </Primitive.Content>
      </Primitive.Portal>
    </Primitive.Root>
  )
}
