import type { ReactNode } from 'react'
import { captionClass } from '../styles.ts'

/** Stands inside a `dl`. */
export function Fact({ label, children }: { label: ReactNode; children: ReactNode }) {
  return (
    <div className="flex min-w-0 flex-col gap-0.5">
      <dt className={captionClass}>{label}</dt>
      <dd className="wrap-anywhere select-text">{children}</dd>
    </div>
  )
}
