/*
 * Shows report texts as a table that scrolls sideways and grows in steps as the reader nears its
 * end. `shown` counts the rows allowed so far, and an `EndOfRows` marker after the table raises
 * it. Each raise mounts a new marker, which looks again whether the end is near, until every row
 * is rendered. Header, cells and `columns` are matched by position, so all three must have the
 * same order.
 */
import { useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { TeamReport } from '#core-model/account/team-reports'
import { cn } from '../../../../kit/cn.ts'
import { Badge } from '../../../../kit/display/Badge.tsx'
import { WarningIcon } from '../../../../kit/icons.tsx'
import type { ReportTexts } from './report-text.ts'

/**
 * Needs a tone for every column source. The tone only adds to the badge, which also names the
 * source in words.
 */
const SOURCE_TONE = { signed: 'primary', server: 'neutral', device: 'warning' } as const

/** Table rows cannot be virtualized, so this many are rendered, and more when the end comes into view. */
const ROWS_AT_ONCE = 200

export interface ReportTableProps {
  title: string
  /**
   * Supplies the keys and source tones by index. It must be the column list that `texts` was built
   * from, since a shorter one would make the `columns[at]!` lookups fail.
   */
  columns: TeamReport['columns']
  texts: ReportTexts
}

export function ReportTable({ title, columns, texts }: ReportTableProps) {
  const { t } = useTranslation('teamPolicy')
  // Starts at one step and only grows. It is kept when `texts` changes, so a caller that swaps
  // reports gets a fresh count only by remounting the table.
  const [shown, setShown] = useState(ROWS_AT_ONCE)
  // With 450 rows the limit goes 200, 400, 600. At 600 this is false and the marker disappears;
  // `slice` simply stops at the last row.
  const hasMore = shown < texts.rows.length
  return (
    <div
      tabIndex={0}
      role="group"
      aria-label={title}
      className="relative overflow-x-auto rounded-lg border bg-surface select-text"
    >
      <table className="w-max min-w-full text-left text-sm [&_tr>*]:px-3 [&_tr>*]:py-1.5">
        <caption className="sr-only">{title}</caption>
        <thead>
          <tr className="border-b align-bottom">
            {texts.header.map(({ label, source }, at) => (
              <th key={columns[at]!.key} scope="col" className="font-semibold whitespace-nowrap">
                <span className="flex flex-col items-start gap-0.5">
                  {label}
                  <Badge tone={SOURCE_TONE[columns[at]!.source]}>{source}</Badge>
                </span>
              </th>
            ))}
          </tr>
        </thead>
        <tbody className="divide-y align-baseline">
          {texts.rows.slice(0, shown).map(({ cells, highlight }, row) => (
            <tr key={row} className={cn(highlight && 'bg-warning-surface')}>
              {cells.map((cell, at) => (
                <td key={columns[at]!.key} className="max-w-xs wrap-anywhere">
                  {highlight && at === 0 && (
                    <>
                      <WarningIcon className="mr-1.5 inline size-3.5 align-text-bottom text-warning" />
                      <span className="sr-only">{t('reports.highlighted')} </span>
                    </>
                  )}
                  {cell}
                </td>
              ))}
            </tr>
          ))}
        </tbody>
      </table>
      {hasMore && <EndOfRows key={shown} onSeen={() => setShown(shown + ROWS_AT_ONCE)} />}
    </div>
  )
}

/**
 * Calls `onSeen` when the marker comes near the viewport. An observer reports once when it starts
 * and then only when the intersection changes, so a marker that stayed near after a step would say
 * nothing more. The parent keys it by `shown` to get a new observer, and a new first report, after
 * each step.
 */
function EndOfRows({ onSeen }: { onSeen: () => void }) {
  const end = useRef<HTMLDivElement>(null)
  // Holds the callback of the first render. That is enough because the callback depends on
  // `shown`, and a new `shown` mounts a new marker.
  const seen = useRef(onSeen)
  useEffect(() => {
    // Entries arrive in time order, so the last one is the current state. The margin extends the
    // tested area by 1000px, so that rows can be added before the reader reaches the end.
    const observer = new IntersectionObserver((entries) => entries.at(-1)!.isIntersecting && seen.current(), {
      rootMargin: '1000px',
    })
    observer.observe(end.current!)
    // Stops the old observer when the marker is replaced or the table goes away, so that it cannot
    // raise the count again.
    return () => observer.disconnect()
  }, [])
  return <div ref={end} className="h-px" />
}
