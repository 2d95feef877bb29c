/*
 * Puts a title and its description at the start of a row and the action at the end. The text takes
 * the remaining width and may shrink, so a long one wraps.
 */
import type { ReactNode } from 'react'
import { sectionTitleClass } from '../styles.ts'

export interface SectionHeaderProps {
  title: ReactNode
  description?: ReactNode
  action?: ReactNode
}

export function SectionHeader({ title, description, action }: SectionHeaderProps) {
  return (
    <div className="flex items-end gap-3">
      <div className="flex min-w-0 flex-1 flex-col gap-0.5">
        <h2 className={sectionTitleClass}>{title}</h2>
        {description && <p className="text-sm text-muted">{description}</p>}
      </div>
      {action}
    </div>
  )
}
