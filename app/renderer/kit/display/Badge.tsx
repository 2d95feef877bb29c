import type { ReactNode } from 'react'

const TONES = {
  // The ring keeps it visible on a selected row, which has the same background.
  primary: 'bg-primary-surface text-primary inset-ring inset-ring-primary/25',
  // Without a background: another tint on a selected or hovered row would make muted text unreadable.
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
