/*
 * Draws the navigation column: destinations at the top and bottom, then the footer. Each button
 * shows its label, its shortcut in a tooltip and an optional count, and goes to its destination on
 * a click. Key presses bubble up to the nav element, where one handler moves the focus between all
 * the destination buttons. When the column is collapsed, labels stay available to screen readers
 * and counts move onto the icons.
 */
import { type KeyboardEvent, memo, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { ariaKeyShortcuts, formatAccelerator } from '../commands/accelerators.ts'
import { isTakenByTerminal, shortcutPlatform, useShortcut } from '../commands/shortcuts.ts'
import { cn } from '../kit/cn.ts'
import { Tooltip } from '../kit/layers/Tooltip.tsx'
import { navActionId, navigateTo, useCurrentDestination } from './navigation.ts'
import type { NavItem } from './registry.ts'
import { useSidebarCollapsed } from './sidebar-state.ts'
import { SidebarFooter } from './SidebarFooter.tsx'

export function Sidebar({ items }: { items: NavItem[] }) {
  const { t } = useTranslation()
  const collapsed = useSidebarCollapsed()
  const current = useCurrentDestination(items)
  // An item without a placement belongs to the top list.
  const buttonsAt = (placement: NavItem['placement']) =>
    items
      .filter((item) => (item.placement ?? 'top') === placement)
      .map((item) => (
        <li key={item.id}>
          <NavButton item={item} selected={item.id === current} collapsed={collapsed} />
        </li>
      ))

  return (
    <nav
      aria-label={t('app.sidebar')}
      // The self-check of a build looks for this to know that the page has rendered.
      data-testid="sidebar"
      onKeyDown={moveFocus}
      className={cn(
        'flex shrink-0 flex-col overflow-hidden border-r bg-surface transition-[width] duration-150',
        collapsed ? 'w-14' : 'w-sidebar',
      )}
    >
      <ul
        className={cn(
          'flex min-h-0 flex-1 flex-col gap-0.5 overflow-x-hidden overflow-y-auto p-2',
          // A scroll bar would cover the icons.
          collapsed && '[scrollbar-width:none]',
        )}
      >
        {buttonsAt('top')}
      </ul>
      <div className="flex flex-col gap-0.5 border-t p-2">
        <ul className="flex flex-col gap-0.5 empty:hidden">{buttonsAt('bottom')}</ul>
        <SidebarFooter collapsed={collapsed} />
      </div>
    </nav>
  )
}

interface NavButtonProps {
  item: NavItem
  selected: boolean
  collapsed: boolean
}

/**
 * Memoised, so that choosing another destination redraws just the button that loses the selection
 * and the one that gains it, provided the item objects stay the same.
 */
const NavButton = memo(function NavButton({ item, selected, collapsed }: NavButtonProps) {
  const { t } = useTranslation(['common'])
  const id = navActionId(item.id)
  const shortcut = useShortcut(id)
  const label = t(item.titleKey)
  // A focused terminal gets some of the keys itself.
  const [isKeyTaken, setKeyTaken] = useState(false)
  // Asked when the pointer or the focus arrives, because the answer depends on what has the focus
  // then, and a change of focus alone does not draw the button again.
  const findOut = () => setKeyTaken(isTakenByTerminal(id))
  // Empty when a terminal would get the key, since the shortcut would not work from there. An
  // expanded button then needs no tooltip, as its label is already visible.
  const hint = isKeyTaken ? '' : formatAccelerator(shortcut, shortcutPlatform())

  // useBadge is a hook that only some items have, so it runs in a component of its own and not
  // conditionally here. The key makes sure that one instance never switches to the hook of another
  // item.
  const count = item.useBadge && <Count key={item.id} useBadge={item.useBadge} isOnIcon={collapsed} />
  return (
    <Tooltip
      side="right"
      disabled={!collapsed && hint === ''}
      content={<span className="whitespace-pre">{hint ? `${label}  ${hint}` : label}</span>}
    >
      <button
        type="button"
        data-destination={item.id}
        aria-current={selected ? 'page' : undefined}
        aria-keyshortcuts={ariaKeyShortcuts(shortcutPlatform(), shortcut)}
        onClick={() => navigateTo(item.id)}
        onPointerEnter={findOut}
        onFocus={findOut}
        className={cn(
          'relative flex h-control w-full items-center gap-2.5 rounded-md pr-2 pl-3 font-medium -outline-offset-2',
          selected ? 'bg-primary-surface text-primary' : 'text-muted hover:bg-hover hover:text-text active:bg-pressed',
        )}
      >
        {selected && <span className="absolute inset-y-2 left-0 w-0.5 rounded-full bg-primary" />}
        <item.icon />
        <span className={collapsed ? 'sr-only' : 'truncate'}>{label}</span>
        {count}
      </button>
    </Tooltip>
  )
})

function Count({ useBadge, isOnIcon }: { useBadge: () => number; isOnIcon: boolean }) {
  const count = useBadge()
  // Zero draws nothing, so an item without news has no empty bubble.
  if (count <= 0) return null
  return (
    <span
      className={cn(
        'min-w-4 shrink-0 rounded-full px-1 text-center text-xs font-semibold tabular-nums',
        isOnIcon ? 'absolute top-0 right-0 scale-85 bg-primary text-on-primary' : 'bg-pressed',
      )}
    >
      {count}
    </span>
  )
}

function moveFocus(event: KeyboardEvent<HTMLElement>): void {
  // Found in document order, so the bottom list follows the top one and the arrows pass from one
  // to the other.
  const buttons = [...event.currentTarget.querySelectorAll<HTMLElement>('[data-destination]')]
  const at = buttons.findIndex((button) => button === event.target)
  // With five buttons, down from the last gives (4 + 1) % 5 = 0, the first. Up from the first
  // gives -1, which at() below reads as the last, as it does for End. Other keys give undefined.
  const to = { ArrowDown: (at + 1) % buttons.length, ArrowUp: at - 1, Home: 0, End: -1 }[event.key]
  // The footer's buttons are not destinations, so keys pressed there give -1 and are left alone.
  // So are combinations with Alt, Control or Meta, which may be shortcuts.
  if (at < 0 || to === undefined || event.altKey || event.ctrlKey || event.metaKey) return
  // Otherwise the arrows, Home and End would scroll the list as well.
  event.preventDefault()
  buttons.at(to)?.focus()
}
