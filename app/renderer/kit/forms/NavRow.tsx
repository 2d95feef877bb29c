/*
 * A settings row that is one large button, with the label on the left and the current value and a
 * chevron on the right.
 */
import type { ReactNode } from 'react'
import { ChevronIcon } from '../icons.tsx'
import { rowClass } from '../styles.ts'
import { RowText } from './RowText.tsx'

export interface NavRowProps {
  label: ReactNode
  description?: ReactNode
  value?: ReactNode
  /**
   * A key "theme" gives the element id "setting-theme", the same pattern that `Group` uses.
   */
  settingKey?: string
  /** Set when the person returns from the page that it opened. */
  autoFocus?: boolean
  onSelect: () => void
}

/** A row that opens another page or dialog. */
export function NavRow({ label, description, value, settingKey, autoFocus, onSelect }: NavRowProps) {
  // The outer element carries the id and the hover colour, rounded only at the first and last row
  // to follow the frame. The button inside is rounded on all corners, and its outline is drawn
  // inwards.
  return (
    <div
      id={settingKey && `setting-${settingKey}`}
      className="first:rounded-t-lg last:rounded-b-lg hover:bg-surface-hover"
    >
      <button
        type="button"
        autoFocus={autoFocus}
        className={`${rowClass} rounded-lg text-left -outline-offset-2`}
        onClick={onSelect}
      >
        <RowText label={label} description={description} />
        <span className="ml-auto flex max-w-full items-center gap-2 text-right wrap-anywhere text-muted">
          {value}
          <ChevronIcon direction="right" className="size-3.5 shrink-0" />
        </span>
      </button>
    </div>
  )
}
