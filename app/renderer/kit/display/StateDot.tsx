import { cn } from '../cn.ts'

export type StateTone = keyof typeof DOT

export interface StateDotProps {
  tone: StateTone
  label: string
  /** Shows only the dot; the label becomes the tooltip and is still read by screen readers. */
  compact?: boolean
  className?: string
}

const DOT = { on: 'bg-success', busy: 'animate-pulse bg-warning', off: 'bg-subtle', error: 'bg-danger' }

export function StateDot({ tone, label, compact = false, className }: StateDotProps) {
  return (
    <span
      data-tone={tone}
      title={compact ? label : undefined}
      // Each positioned element costs a long list time.
      className={cn('inline-flex min-w-0 items-center gap-1.5', compact && 'relative', className)}
    >
      <span aria-hidden className={cn('size-2 shrink-0 rounded-full forced-color-adjust-none', DOT[tone])} />
      <span className={compact ? 'sr-only' : cn('truncate text-xs', tone === 'off' ? 'text-subtle' : 'font-medium')}>
        {label}
      </span>
    </span>
  )
}
