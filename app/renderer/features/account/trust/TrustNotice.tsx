/*
 * Lays out a notice's text and, below it, an optional row of buttons.
 */
import type { ReactNode } from 'react'
import { Notice, type NoticeProps } from '../../../kit/display/Notice.tsx'

interface TrustNoticeProps extends Required<Pick<NoticeProps, 'tone' | 'title' | 'children'>> {
  actions?: ReactNode
}

/** A notice about a team in paragraphs, with buttons below. */
export function TrustNotice({ actions, children, ...notice }: TrustNoticeProps) {
  // Callers pass the result of a condition as actions, and a falsy one leaves out the row with its
  // margins.
  return (
    <Notice {...notice}>
      <div className="flex flex-col gap-1.5">{children}</div>
      {actions && <div className="mt-2 mb-1 flex flex-wrap gap-2">{actions}</div>}
    </Notice>
  )
}
