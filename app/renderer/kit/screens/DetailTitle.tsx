import type { ReactNode } from 'react'
import { DottedName } from '../display/DottedName.tsx'
import { detailTitleClass } from '../styles.ts'

export interface DetailTitleProps {
  title: string
  badges?: ReactNode
  /** More lines below the title. */
  children?: ReactNode
}

/** The first child of a `DetailFrame`. As high as the back button beside it. */
export function DetailTitle({ title, badges, children }: DetailTitleProps) {
  return (
    <div>
      <div className="flex min-h-control flex-wrap items-center gap-x-2 gap-y-1">
        <h2 className={detailTitleClass}>
          <DottedName>{title}</DottedName>
        </h2>
        {badges}
      </div>
      {children && <div className="flex flex-col gap-1.5">{children}</div>}
    </div>
  )
}
