/*
 * Draws one framed row of a list, as a card or in a denser form. The texts go into a button if
 * there is an `onSelect`, otherwise into a plain block, and the result is the same content for
 * both endings: a plain element, or a `RowMenu` when there is a menu. Trailing content stands
 * beside the button and not in it, so a control there is not nested in another one.
 */
import type { ComponentProps, ReactNode } from 'react'
import { cn } from '../cn.ts'
import { RowMenu, type RowMenuProps } from './RowMenu.tsx'
import { StateDot, type StateTone } from '../display/StateDot.tsx'

export interface ListRowProps {
  title: ReactNode
  subtitle?: ReactNode
  monoSubtitle?: boolean
  meta?: ReactNode
  state?: { tone: StateTone; label: string }
  /** Follows the state on its line, so that no row below moves when it appears. */
  problem?: string
  leading?: ReactNode
  badge?: ReactNode
  trailing?: ReactNode
  menu?: RowMenuProps['items']
  menuLabel?: string
  /** Turns the texts into a button. A list that handles clicks and keys itself passes `rowProps` instead. */
  onSelect?: () => void
  /**
   * Spread on the outer element before its class and selected mark, so neither can be set from
   * here. Passing it at all gives the row a pointer cursor and, while not selected, a hover
   * colour.
   */
  rowProps?: ComponentProps<'div'>
  selected?: boolean
  /** Whether the list's keyboard cursor is on it. */
  current?: boolean
  density?: 'card' | 'dense'
}

export function ListRow(props: ListRowProps) {
  const { trailing, menu = [], onSelect, rowProps, selected = false, current, density = 'card' } = props
  const isDense = density === 'dense'
  // A function counts as a menu without being called here, so its entries are built only when the
  // menu opens. An empty array, which is also the default, gives a row without a menu button.
  const hasMenu = menu.length > 0 || typeof menu === 'function'
  const className = cn(
    'grid grid-cols-[minmax(0,1fr)_auto] items-center gap-1.5 border pr-1.5',
    isDense ? 'min-h-row rounded-md py-1 pl-2 preset:border-line/40' : 'rounded-lg py-2 pl-3',
    selected ? 'border-primary/60 bg-primary-surface' : 'bg-surface',
    !selected && (onSelect || rowProps) && 'hover:bg-surface-hover',
    rowProps && 'cursor-pointer',
    current && 'outline-2 -outline-offset-1 outline-primary',
  )
  // The texts must be able to shrink below their natural width, or a long title would widen the
  // row instead of being cut off.
  const textsClass = cn('flex min-w-0 flex-1 items-center rounded-sm text-left', isDense ? 'gap-2.5' : 'gap-3')
  const content = (
    <div className="flex items-center gap-3">
      {onSelect ? (
        <button type="button" aria-current={selected || undefined} className={textsClass} onClick={onSelect}>
          <Texts {...props} />
        </button>
      ) : (
        <div className={textsClass}>
          <Texts {...props} />
        </div>
      )}
      {trailing}
    </div>
  )
  if (!hasMenu)
    return (
      <div {...rowProps} data-selected={selected || undefined} className={className}>
        {content}
      </div>
    )
  return (
    <RowMenu
      items={menu}
      label={props.menuLabel}
      moreClassName={cn('size-control-sm', !trailing && !isDense && '-mt-1 self-start')}
      rowProps={rowProps}
      selected={selected}
      className={className}
    >
      {content}
    </RowMenu>
  )
}

/**
 * Gets all props of the row but draws only what belongs to the texts. A `problem` is nested in the
 * line of the state, so it appears only together with a `state`.
 */
function Texts({ leading, title, badge, subtitle, monoSubtitle, meta, state, problem }: ListRowProps) {
  return (
    <>
      {leading}
      <span className="flex min-w-0 flex-1 flex-col">
        <span className="flex items-center gap-2">
          <span className="truncate font-semibold">{title}</span>
          {badge}
        </span>
        {subtitle && <span className={cn('truncate text-sm text-muted', monoSubtitle && 'font-mono')}>{subtitle}</span>}
        {meta && <span className="mt-0.5 truncate text-xs text-muted">{meta}</span>}
        {state && (
          <span className="mt-0.5 flex items-center gap-2">
            <StateDot {...state} className="shrink-0" />
            {problem && (
              <span role="alert" title={problem} className="truncate text-xs text-danger">
                {problem}
              </span>
            )}
          </span>
        )}
      </span>
    </>
  )
}
