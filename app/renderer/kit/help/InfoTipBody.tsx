/*
 * Shows the help text of a tip in a scrolling box: the caution first, then the summary and the
 * facts. While part of the text lies below the visible edge, a line under the box says that there
 * is more.
 */
import { Fragment, useCallback, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { FieldHelp } from './field-help.ts'
import { WarningIcon } from '../icons.tsx'

export function InfoTipBody({ entry: { caution, summary, facts } }: { entry: FieldHelp }) {
  const { t } = useTranslation()
  const [hasMore, setHasMore] = useState(false)
  // The empty dependency list keeps this ref the same function. With a new one for each render,
  // React would run the cleanup and set up the observer and listener again.
  const watch = useCallback((body: HTMLDivElement) => {
    // With a scroll height of 500 and a visible height of 300, a position of 198 leaves 2 and
    // counts as the end. The margin is needed because scrollTop can be a fraction while the two
    // heights are rounded.
    const measure = () => setHasMore(body.scrollHeight - body.scrollTop - body.clientHeight > 2)
    // The observer also reports once when it starts, which gives the first measurement before
    // anyone scrolls.
    const sizes = new ResizeObserver(measure)
    sizes.observe(body)
    body.addEventListener('scroll', measure)
    return () => {
      sizes.disconnect()
      body.removeEventListener('scroll', measure)
    }
  }, [])

  return (
    <>
      <div ref={watch} className="flex min-h-0 flex-col gap-2 overflow-y-auto p-3 wrap-anywhere">
        {caution && (
          <p className="flex gap-2 rounded-md bg-warning-surface px-2 py-1.5">
            <WarningIcon className="mt-px text-warning" />
            {caution}
          </p>
        )}
        <p>{summary}</p>
        {facts.length > 0 && (
          <dl className="grid grid-cols-[max-content_1fr] gap-x-3 gap-y-0.5">
            {facts.map(([term, text]) => (
              <Fragment key={term}>
                <dt className="text-muted">{term}</dt>
                <dd className="whitespace-pre-line">{text}</dd>
              </Fragment>
            ))}
          </dl>
        )}
      </div>
      {hasMore && <p className="border-t px-3 py-1.5 text-xs text-muted">↓ {t('help.more')}</p>}
    </>
  )
}
