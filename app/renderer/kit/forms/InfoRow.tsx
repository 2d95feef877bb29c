import type { ReactNode } from 'react'
import { rowClass } from '../styles.ts'

export interface InfoRowProps {
  label: ReactNode
  value: ReactNode
  /** Shows the value below the label, in full and with its line breaks. */
  stacked?: boolean
}

export function InfoRow({ label, value, stacked = false }: InfoRowProps) {
  const layout = stacked
    ? 'w-full min-w-0 font-mono text-sm/5 wrap-anywhere whitespace-pre-wrap'
    : 'min-w-20 flex-1 text-right wrap-anywhere'
  return (
    <div className={rowClass}>
      <span className="text-muted">{label}</span>
      <span className={`select-text ${layout}`}>{value}</span>
    </div>
  )
}
