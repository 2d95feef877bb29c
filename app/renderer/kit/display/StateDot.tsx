import type { ReactNode } from 'react'
import { cn } from '../cn.ts'

export type StateTone = keyof typeof SIGNS

/**
 * What each state looks like, wherever it is shown. The shapes alone tell them apart, for those who see no colours.
 * There are:
 * - `on`: it works, such as a connected session or a running forward
 * - `off`: it has ended or waits to be started, and nothing is wrong
 * - `busy`: it will be on or off soon, by itself
 * - `waiting`: it cannot go on without the person
 * - `error`: it has failed
 * - `news`: it works, and has printed something that nobody has seen
 */
const SIGNS = {
  on: <circle cx="6" cy="6" r="4" className="fill-success" />,
  off: <circle cx="6" cy="6" r="3.25" strokeWidth="1.5" className="stroke-subtle" />,
  busy: <circle cx="6" cy="6" r="4" strokeWidth="2" strokeDasharray="17 9" className="stroke-primary" />,
  waiting: <path d="M6 2 10.5 10h-9Z" strokeWidth="1.5" className="fill-warning stroke-warning" />,
  error: (
    <>
      <circle cx="6" cy="6" r="5.5" className="fill-danger" />
      {/* A cross would look like a button that closes the tab. */}
      <path d="M6 3v3m0 3v0" strokeWidth="1.75" className="stroke-surface" />
    </>
  ),
  news: <path d="M1.5 2.5h9m-9 3.5h9m-9 3.5h5" strokeWidth="1.75" className="stroke-success" />,
} satisfies Record<string, ReactNode>

/** The sign alone. Whoever shows it also says what it means. */
export const StateSign = ({ tone }: { tone: StateTone }) => (
  <svg
    aria-hidden
    data-tone={tone}
    viewBox="0 0 12 12"
    fill="none"
    strokeLinecap="round"
    strokeLinejoin="round"
    className={cn('size-3 shrink-0 forced-color-adjust-none', tone === 'busy' && 'animate-spin')}
  >
    {SIGNS[tone]}
  </svg>
)

export interface StateDotProps {
  /** Omitted for what is no state, such as when something was last used. */
  tone?: StateTone | undefined
  label: string
  /** Shows only the sign; the label becomes the tooltip and is still read by screen readers. */
  compact?: boolean
  className?: string
}

export function StateDot({ tone, label, compact = false, className }: StateDotProps) {
  return (
    <span
      title={compact ? label : undefined}
      // Each positioned element costs a long list time.
      className={cn('inline-flex min-w-0 items-center gap-1.5', compact && 'relative', className)}
    >
      {tone && <StateSign tone={tone} />}
      <span
        className={
          compact ? 'sr-only' : cn('truncate text-xs', !tone || tone === 'off' ? 'text-subtle' : 'font-medium')
        }
      >
        {label}
      </span>
    </span>
  )
}
