import type { ComponentProps } from 'react'
import { cn } from '../cn.ts'
import { CheckIcon } from '../icons.tsx'

export interface PickRowProps extends ComponentProps<'button'> {
  selected: boolean
  /** Read by screen readers for the check mark. */
  selectedLabel: string
  /** Shown while an unselected row is hovered or focused. */
  hoverHint?: string
}

/** An option that shows what it stands for, such as a theme. The check mark and the hint are at its top right. */
export function PickRow({ selected, selectedLabel, hoverHint, className, children, ...button }: PickRowProps) {
  return (
    <button
      type="button"
      aria-pressed={selected}
      {...button}
      className={cn(
        'group/pick relative flex w-full min-w-0 flex-col gap-1.5 rounded-lg border p-2 text-left -outline-offset-1',
        selected ? 'border-primary bg-primary-surface font-semibold' : 'border-transparent hover:bg-hover',
        className,
      )}
    >
      {children}
      <span className="absolute top-2.5 right-2 text-xs text-muted">
        {selected ? (
          <>
            <CheckIcon className="size-3.5 text-primary" />
            <span className="sr-only">{selectedLabel}</span>
          </>
        ) : (
          <span className="invisible group-hover/pick:visible group-focus-visible/pick:visible">{hoverHint}</span>
        )}
      </span>
    </button>
  )
}
