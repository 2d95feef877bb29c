/*
 * Draws a boxed message with an icon, and a title, text and action if given. The tone chooses the
 * colours, the icon and the role: `info` is a passive note, while the others are alerts, which
 * interrupt a screen reader.
 */
import type { ReactNode } from 'react'
import { cn } from '../cn.ts'
import { SeverityIcon } from './SeverityIcon.tsx'

export interface NoticeProps {
  tone?: keyof typeof TONES
  title?: ReactNode
  action?: ReactNode
  children?: ReactNode
}

const TONES = {
  info: 'bg-hover',
  warning: 'border-warning/35 bg-warning-surface',
  danger: 'border-danger/35 bg-danger-surface',
}

/**
 * `SeverityIcon` knows no `danger`, so that tone becomes `error`. The text is muted only below a
 * title.
 */
export function Notice({ tone = 'info', title, action, children }: NoticeProps) {
  return (
    <div
      role={tone === 'info' ? 'note' : 'alert'}
      className={cn('flex items-center gap-2.5 rounded-lg border px-3 py-2', TONES[tone])}
    >
      <SeverityIcon severity={tone === 'danger' ? 'error' : tone} className="mt-0.5 self-start" />
      <div className="min-w-0 flex-1 wrap-anywhere">
        {title && <p className="font-semibold">{title}</p>}
        {children && <div className={cn('text-sm/5', Boolean(title) && 'text-muted')}>{children}</div>}
      </div>
      {action}
    </div>
  )
}
