import type { ComponentProps } from 'react'
import { cn } from '../cn.ts'

export interface PointerButtonProps extends Omit<ComponentProps<'span'>, 'tabIndex'> {
  /** Both the accessible name and the tooltip. */
  label: string
}

/**
 * An icon button inside an option or a tab, which must not contain focusable elements. The owner has to offer the same
 * action through a key or a menu. Clicks do not reach the owner. Screen readers would read it as a part of the owner's
 * name, so it is hidden from them, and the owner has to tell the state that it shows.
 */
export function PointerButton({ label, className, onClick, ...props }: PointerButtonProps) {
  return (
    <span
      role="button"
      aria-hidden
      aria-label={label}
      title={label}
      className={cn(
        'shrink-0 cursor-default items-center justify-center rounded-md hover:bg-hover active:bg-pressed preset:inline-flex preset:size-control-sm',
        className,
      )}
      {...props}
      onClick={(event) => {
        event.stopPropagation()
        onClick?.(event)
      }}
      onDoubleClick={(event) => event.stopPropagation()}
    />
  )
}
