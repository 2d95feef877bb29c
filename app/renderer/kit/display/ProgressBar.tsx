import { cn } from '../cn.ts'

export interface ProgressBarProps {
  /** In percent. */
  value: number
  label: string
  tone?: keyof typeof TONES
  /** What is read out in place of the percentage. */
  steps?: { current: number; total: number }
  /** A meter shows how full something is, not how far it has come. */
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
  // Nothing of nothing, as of an empty file, is not a number.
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
