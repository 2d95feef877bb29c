/*
 * Draws the bar for a selection of rows: the button that clears it comes first, then the count,
 * whose automatic margin pushes the caller's buttons to the far end. It keeps no state, so the
 * caller decides when it is mounted.
 */
import type { ReactNode } from 'react'
import { IconButton } from '../controls/IconButton.tsx'
import { CloseIcon } from '../icons.tsx'

export interface SelectionBarProps {
  label: string
  /** A text with the number of selected rows. */
  count: string
  clearLabel: string
  onClear: () => void
  /** Buttons that act on all of them. */
  children?: ReactNode
}

export function SelectionBar({ label, count, clearLabel, onClear, children }: SelectionBarProps) {
  return (
    <div
      role="toolbar"
      aria-label={label}
      className="flex flex-wrap items-center gap-2 border-t bg-surface px-3 py-1.5"
    >
      <IconButton size="sm" label={clearLabel} onClick={onClear}>
        <CloseIcon />
      </IconButton>
      <span role="status" className="mr-auto font-medium">
        {count}
      </span>
      {children}
    </div>
  )
}
