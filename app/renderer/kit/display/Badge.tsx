import type { ReactNode } from 'react'

const TONES = {
  // The ring keeps its shape on a selected row, which has the same tint.
  primary: 'bg-primary-surface text-primary inset-ring inset-ring-primary/25',
  // Without a fill: one more tint on a selected row, or on one under the pointer, would drown muted text.
  neutral: 'text-muted inset-ring inset-ring-muted/40',
  warning: 'bg-warning-surface text-warning',
  danger: 'bg-danger-surface text-danger',
}

export function Badge({ tone = 'primary', children }: { tone?: keyof typeof TONES; children: ReactNode }) {
  return (
    <span
      data-tone={tone}
      className={`inline-flex shrink-0 items-center gap-1 rounded-full px-2 py-px text-xs font-semibold whitespace-nowrap ${TONES[tone]}`}
    >
      {children}
    </span>
  )
}
