import { useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { PaneProps } from '../../frame/registry.ts'
import { IconButton } from '../../kit/controls/IconButton.tsx'
import { SearchField } from '../../kit/controls/SearchField.tsx'
import { EmptyState } from '../../kit/display/EmptyState.tsx'
import { LoadFailure } from '../../kit/display/LoadFailure.tsx'
import { Notice } from '../../kit/display/Notice.tsx'
import { ChevronIcon } from '../../kit/icons.tsx'
import { ListSkeleton } from '../../kit/screens/ListSkeleton.tsx'
import { MAX_MARKS, findMatches, foldCase } from './log-search.ts'
import { LogText } from './LogText.tsx'
import { useLogText } from './logs.ts'

/** A log in its own tab. */
export function LogViewerPane({ pane }: PaneProps<'log'>) {
  return (
    <div className="flex size-full flex-col p-3">
      <LogViewer logId={pane.logId} />
    </div>
  )
}

/** The text of a log with a search. Fills the rest of a column. */
export function LogViewer({ logId }: { logId: string }) {
  const { t } = useTranslation('logs')
  const log = useLogText(logId)
  const [query, setQuery] = useState('')
  const [current, setCurrent] = useState(0)
  const text = log.data?.text ?? ''
  const folded = useMemo(() => foldCase(text), [text])
  const matches = useMemo(() => findMatches(folded, query), [folded, query])
  const marked = useMemo(() => matches.slice(0, MAX_MARKS), [matches])
  const count = matches.length
  const step = (by: 1 | -1) => setCurrent((current + by + marked.length) % marked.length)

  if (log.error) return <LoadFailure error={log.error} onRetry={log.refetch} />
  if (log.isPending) return <ListSkeleton rowHeight={20} />
  if (text === '') return <EmptyState title={t('viewer.empty')} />
  return (
    <div className="flex min-h-80 flex-1 flex-col gap-2">
      {log.data.truncated && <Notice tone="warning">{t('viewer.truncated')}</Notice>}
      <div className="flex items-center gap-2">
        <SearchField
          aria-label={t('viewer.search')}
          placeholder={t('viewer.searchPlaceholder')}
          value={query}
          onChange={(text) => {
            setQuery(text)
            setCurrent(0)
          }}
          className="max-w-80 flex-1"
        />
        {query !== '' && (
          <>
            <span role="status" className="text-sm text-muted tabular-nums">
              {count > MAX_MARKS ? t('viewer.matchCountCapped', { max: MAX_MARKS }) : t('viewer.matchCount', { count })}
            </span>
            <IconButton label={t('viewer.previous')} disabled={count < 2} onClick={() => step(-1)}>
              <ChevronIcon direction="up" />
            </IconButton>
            <IconButton label={t('viewer.next')} disabled={count < 2} onClick={() => step(1)}>
              <ChevronIcon direction="down" />
            </IconButton>
          </>
        )}
      </div>
      <LogText text={text} matches={marked} matchLength={query.length} current={current} />
    </div>
  )
}
