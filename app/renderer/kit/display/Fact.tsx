/*
 * Pairs a caption with its value as `dt` and `dd`; the value can be selected, and long ones wrap
 * within a word.
 */
import type { ReactNode } from 'react'
import { cn } from '../cn.ts'
import { captionClass } from '../styles.ts'

/** Must be inside a `dl`. */
export function Fact({ label, className, children }: { label: ReactNode; className?: string; children: ReactNode }) {
  return (
    <div className={cn('flex min-w-0 flex-col gap-0.5', className)}>
      <dt className={captionClass}>{label}</dt>
      <dd className="wrap-anywhere select-text">{children}</dd>
    </div>
  )
}
