import { useTranslation } from 'react-i18next'
import { cn } from '../cn.ts'

export interface ListSkeletonProps {
  /** The height of the rows to come in pixels, so that nothing moves when they appear. */
  rowHeight: number
  className?: string
}

/** The width of each row's title in percent, varied like real names. */
const TITLE_WIDTHS = [34, 46, 28, 40, 52, 30, 44, 36]
/** From this height on, a row has an icon and a second line. */
const TWO_LINES = 44

/** Placeholder for rows that are loading. Appears after a delay, so that a quick answer causes no flicker. */
export function ListSkeleton({ rowHeight, className }: ListSkeletonProps) {
  const { t } = useTranslation()
  const hasTwoLines = rowHeight >= TWO_LINES
  return (
    <div
      role="progressbar"
      aria-label={t('app.loading')}
      className={cn(
        'overflow-hidden mask-b-from-30% transition-opacity delay-150 duration-300 starting:opacity-0',
        className,
      )}
    >
      {TITLE_WIDTHS.map((width) => (
        <div key={width} className="flex animate-pulse items-center gap-3 px-2" style={{ height: rowHeight }}>
          <div className={cn('bg-pressed', hasTwoLines ? 'size-control rounded-md' : 'size-4 rounded-sm')} />
          <div className="flex flex-1 flex-col gap-2">
            <div className="h-2.5 rounded-full bg-pressed" style={{ width: `${width}%` }} />
            {hasTwoLines && <div className="h-2 rounded-full bg-hover" style={{ width: `${70 - width}%` }} />}
          </div>
        </div>
      ))}
    </div>
  )
}
