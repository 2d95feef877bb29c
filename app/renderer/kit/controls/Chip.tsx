/*
 * Draws a short label in a pill that can be plain text, a toggle, removable, or both of the last
 * two. The callbacks that are passed decide which parts exist; the chip keeps no state. Toggle and
 * remove are sibling buttons inside a span, because a button may not contain another one.
 */
import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'
import { cn } from '../cn.ts'
import { CloseIcon } from '../icons.tsx'

export interface ChipProps {
  children: ReactNode
  /**
   * Without `onClick` this changes the colours but is not announced, as `aria-pressed` sits on the
   * toggle button.
   */
  selected?: boolean
  /** Turns it into a toggle button. */
  onClick?: () => void
  onRemove?: () => void
  removeLabel?: string
}

export function Chip({ children, selected = false, onClick, onRemove, removeLabel }: ChipProps) {
  const { t } = useTranslation()
  // The padding belongs to the text and not to the pill, so that the toggle can be clicked up to
  // the pill's edge.
  const textClass = cn('min-w-0 truncate rounded-full py-0.5 pl-2.5', onRemove ? 'pr-1' : 'pr-2.5')
  return (
    <span
      className={cn(
        'inline-flex h-6 max-w-full items-center rounded-full border text-sm font-medium',
        selected ? 'border-primary/60 bg-primary-surface' : 'border-control bg-surface',
        !selected && onClick && 'hover:bg-surface-hover',
      )}
    >
      {onClick ? (
        <button type="button" aria-pressed={selected} className={textClass} onClick={onClick}>
          {children}
        </button>
      ) : (
        <span className={textClass}>{children}</span>
      )}
      {onRemove && (
        <button
          type="button"
          aria-label={removeLabel ?? t('actions.clear')}
          className="mr-0.5 rounded-full p-0.75 text-muted hover:bg-pressed hover:text-text"
          onClick={onRemove}
        >
          <CloseIcon className="size-3" />
        </button>
      )}
    </span>
  )
}
