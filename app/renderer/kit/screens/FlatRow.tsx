import type { ComponentProps, ReactNode } from 'react'
import { cn } from '../cn.ts'
import { RowMenu, type RowMenuProps } from './RowMenu.tsx'

export interface FlatRowProps {
  /** The cells, side by side. */
  children: ReactNode
  /** The cells need the class `pr-9`, which leaves space for the menu button of the current row. */
  menu?: RowMenuProps['items']
  menuLabel?: RowMenuProps['label']
  rowProps?: ComponentProps<'div'>
  selected?: boolean
  /** Whether the list's keyboard cursor is on it. */
  current?: boolean
  /** Whether the current drag would be dropped on it. */
  dropTarget?: boolean
  className?: string
}

/** At the default scale, for the estimate of a `VirtualList`. */
export const FLAT_ROW_HEIGHT = 28

/** A single line without a frame, for long tables such as files and logs. */
export function FlatRow(props: FlatRowProps) {
  const { children, menu, menuLabel, rowProps, selected = false, current, dropTarget } = props
  const className = cn(
    'relative flex items-center gap-3 rounded-sm pl-2 preset:h-control-sm',
    menu ? 'pr-9' : 'pr-2',
    selected || dropTarget ? 'bg-primary-surface' : 'hover:bg-hover',
    (current || dropTarget) && '-outline-offset-1 outline-primary',
    dropTarget ? 'outline-2 outline-dashed' : current && 'outline-1',
    props.className,
  )
  if (!menu)
    return (
      <div {...rowProps} data-selected={selected || undefined} className={className}>
        {children}
      </div>
    )
  return (
    <RowMenu
      items={menu}
      label={menuLabel}
      moreClassName="absolute right-1 size-6"
      moreOnHover={!current}
      rowProps={rowProps}
      selected={selected}
      className={className}
    >
      {children}
    </RowMenu>
  )
}
