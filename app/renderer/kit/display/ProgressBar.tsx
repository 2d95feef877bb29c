import { cn } from '../cn.ts'

export interface ProgressBarProps {
  /** In percent. */
  value: number
  label: string
  tone?: keyof typeof TONES
  /** Read by screen readers instead of the percentage. */
  steps?: { current: number; total: number }
  /** Use "meter" to show how full something is. */
  role?: 'progressbar' | 'meter'
  className?: string
}

const TONES = { primary: 'bg-primary', danger: 'bg-danger', muted: 'bg-subtle' }

export function ProgressBar({
  value,
  label,
  tone = 'primary',
  steps,
  role = 'progressbar',
  className,
}: ProgressBarProps) {
  // A percentage of nothing, as for an empty file, is NaN.
  const percent = Math.min(100, Math.max(0, Math.round(value) || 0))
  return (
    <div
      role={role}
      aria-label={label}
      aria-valuemin={steps ? 1 : 0}
      aria-valuemax={steps?.total ?? 100}
      aria-valuenow={steps?.current ?? percent}
      className={cn('shrink-0 overflow-hidden rounded-full bg-pressed preset:h-1', className)}
    >
      <div className={cn('h-full rounded-full transition-[width]', TONES[tone])} style={{ width: `${percent}%` }} />
    </div>
  )
}
