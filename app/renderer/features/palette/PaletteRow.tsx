/*
 * Renders one option of the result list, with the heading of its group above it where one is
 * given. It keeps no state: the highlight and the pick come in as props, and pointer moves, clicks
 * and ticks go back through callbacks. The checkbox stays out of the tab order, and its clicks
 * stop before they reach the row, so ticking a host does not also choose it.
 */
import { Kbd } from '../../commands/Kbd.tsx'
import { shortcutPlatform } from '../../commands/shortcuts.ts'
import { cn } from '../../kit/cn.ts'
import { ChevronIcon, HostsIcon, PlugIcon, SessionsIcon, SnippetsIcon, SplitIcon } from '../../kit/icons.tsx'
import type { PaletteEntry } from './ranking.ts'

interface PaletteRowProps {
  id: string
  entry: PaletteEntry
  /** The index and the total, for screen readers, since most rows are not rendered. */
  position: [number, number]
  /** Shown above the first row of a group. */
  heading?: string
  /**
   * Sets `aria-selected` too, which therefore means the highlight and not a ticked checkbox.
   */
  isHighlighted: boolean
  /**
   * When false or absent, the row shows the icon of its group in place of a checkbox.
   */
  pick?: false | { label: string; isPicked: boolean; toggle: () => void }
  onHighlight: () => void
  onChoose: () => void
}

/**
 * In rem, so that it follows the UI scale: at a root size of 16 px, the list estimates 2 * 16 = 32
 * px for a row. A heading adds to that.
 */
export const ROW_REM = 2

/**
 * The headings are translation keys that `PaletteSearch` resolves. `as const` keeps them as
 * literal types, so that `t` can check them.
 */
export const GROUPS = {
  quick: { heading: 'groups.quick', Icon: PlugIcon },
  host: { heading: 'groups.hosts', Icon: HostsIcon },
  tab: { heading: 'groups.tabs', Icon: SessionsIcon },
  snippet: { heading: 'groups.snippets', Icon: SnippetsIcon },
  workspace: { heading: 'groups.workspaces', Icon: SplitIcon },
  action: { heading: 'groups.actions', Icon: ChevronIcon },
} as const

export function PaletteRow({
  id,
  entry,
  position,
  heading,
  isHighlighted,
  pick,
  onHighlight,
  onChoose,
}: PaletteRowProps) {
  const { label, detail, shortcut, group } = entry
  const { Icon } = GROUPS[group]
  return (
    <>
      {heading && <div className="px-2.5 pt-2 pb-1 text-xs font-medium text-muted">{heading}</div>}
      <div
        id={id}
        role="option"
        aria-selected={isHighlighted}
        aria-posinset={position[0]}
        aria-setsize={position[1]}
        // Not `onPointerEnter`: rows that scroll below a resting pointer must not take the highlight from the keyboard.
        onPointerMove={onHighlight}
        onClick={onChoose}
        className={cn('flex h-control items-center gap-2.5 rounded-md px-2.5', isHighlighted && 'bg-primary-surface')}
      >
        {pick ? (
          <input
            type="checkbox"
            tabIndex={-1}
            aria-label={pick.label}
            checked={pick.isPicked}
            onChange={pick.toggle}
            onClick={(event) => event.stopPropagation()}
            className="mx-px size-3.5 shrink-0 accent-primary"
          />
        ) : (
          <Icon className={isHighlighted ? 'text-primary' : 'text-subtle'} />
        )}
        <span className="truncate tabular-nums">{label}</span>
        <span className="min-w-0 flex-1 truncate text-sm text-muted">{detail}</span>
        {shortcut && <Kbd accelerator={shortcut} platform={shortcutPlatform()} />}
      </div>
    </>
  )
}
