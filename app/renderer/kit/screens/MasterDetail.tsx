import type { ReactNode } from 'react'
import { cn } from '../cn.ts'

export interface MasterDetailProps {
  list: ReactNode
  detail: ReactNode
  /** Which of the two to show if there is room for only one. */
  showingDetail?: boolean
  /** Gives the detail two thirds of the width. */
  wide?: boolean
  /** Shows only the list, for its empty state. */
  empty?: boolean
}

/** Fills the main area, so it can use container queries for itself and for the `DetailFrame` in it. */
export function MasterDetail({ list, detail, showingDetail = false, wide = false, empty = false }: MasterDetailProps) {
  return (
    <div className="@container/main flex size-full min-h-0 flex-1">
      <div
        className={cn('@container flex min-w-0 flex-1 flex-col', showingDetail && !empty && '@max-wide/main:hidden')}
      >
        {list}
      </div>
      {!empty && (
        <div
          className={cn(
            'flex w-full min-w-0 flex-col @wide/main:border-l',
            wide ? '@wide/main:w-2/3' : '@wide/main:w-detail',
            !showingDetail && '@max-wide/main:hidden',
          )}
        >
          {detail}
        </div>
      )}
    </div>
  )
}
