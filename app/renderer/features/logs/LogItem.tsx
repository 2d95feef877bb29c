/*
 * Draws one log as a list row, with its name, protocol, times, size and comment, and a star for
 * the bookmark. The row holds no state: the star shows the log's own flag, and a click is only
 * reported to the caller, so it changes once the caller passes an updated log.
 */
import { useTranslation } from 'react-i18next'
import { DATE_AND_TIME, formatDate } from '../../format/dates.ts'
import { formatBytes, formatDuration } from '../../format/logs.ts'
import { PointerButton } from '../../kit/controls/PointerButton.tsx'
import { Badge } from '../../kit/display/Badge.tsx'
import { GlyphTile } from '../../kit/display/GlyphTile.tsx'
import { LogsIcon, StarIcon } from '../../kit/icons.tsx'
import { ListRow } from '../../kit/screens/ListRow.tsx'
import type { RecordRowProps } from '../../kit/screens/RecordList.tsx'
import { type LogView, logName } from './logs.ts'

interface LogItemProps extends RecordRowProps {
  log: LogView
  /**
   * Adds a badge and swaps the star button for a plain icon, which is shown only when the log is
   * bookmarked.
   */
  readOnly: boolean
  onBookmark: () => void
}

/**
 * The remaining props belong to the list and go to the row first. Props set after them win, so a
 * title or subtitle coming from the list would be overridden here.
 */
export function LogItem({ log, readOnly, onBookmark, ...row }: LogItemProps) {
  const { t } = useTranslation(['logs', 'sessions'])
  const { protocol, startedAt, endedAt, byteLength, comment, bookmarked } = log
  const name = logName(log)
  return (
    <ListRow
      {...row}
      menuLabel={t('actions.moreFor', { name })}
      leading={<GlyphTile tone="primary" glyph={<LogsIcon />} />}
      title={name}
      badge={
        <>
          <Badge tone="neutral">{t(`sessions:protocol.${protocol}`)}</Badge>
          {readOnly && <Badge tone="neutral">{t('list.readOnly')}</Badge>}
        </>
      }
      subtitle={`${formatDate(startedAt, DATE_AND_TIME)} · ${formatDuration(startedAt, endedAt)}`}
      meta={[formatBytes(byteLength), comment].filter(Boolean).join(' · ')}
      trailing={
        readOnly ? (
          // Keeps its space when empty, so that all rows are aligned.
          <span className="grid size-control-sm place-content-center text-warning">
            {bookmarked && (
              <span role="img" aria-label={t('actions.bookmarked')}>
                <StarIcon filled />
              </span>
            )}
          </span>
        ) : (
          <PointerButton
            label={t(bookmarked ? 'actions.unbookmark' : 'actions.bookmark')}
            className={bookmarked ? 'text-warning' : 'text-subtle'}
            onClick={onBookmark}
          >
            <StarIcon filled={bookmarked} />
          </PointerButton>
        )
      }
    />
  )
}
