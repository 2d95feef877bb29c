/*
 * Draws one recording as a list row, with its badges, start time, duration and size. The list
 * supplies the general row props, and this component adds what depends on the recording.
 */
import { useTranslation } from 'react-i18next'
import type { SessionRecording } from '#core-model/terminal/session-recording'
import { DATE_AND_TIME, formatDate } from '../../format/dates.ts'
import { formatBytes } from '../../format/logs.ts'
import { Badge } from '../../kit/display/Badge.tsx'
import { GlyphTile } from '../../kit/display/GlyphTile.tsx'
import { RecordIcon } from '../../kit/icons.tsx'
import { ListRow } from '../../kit/screens/ListRow.tsx'
import type { RecordRowProps } from '../../kit/screens/RecordList.tsx'
import { formatDuration } from './player/duration.ts'
import { recordingName } from './recordings.ts'

/**
 * The row props are spread first, so the title, badges and texts set here win over props of the
 * same name.
 */
export function RecordingItem({ recording, ...row }: RecordRowProps & { recording: SessionRecording }) {
  const { t } = useTranslation(['recordings', 'sessions'])
  // `part` gets a badge only above 1: a recording in one piece shows none, while the second piece
  // shows its number.
  const { protocol, live, part, input, reason, startedAt, durationMs, byteLength } = recording
  const name = recordingName(recording)
  return (
    <ListRow
      {...row}
      menuLabel={t('actions.moreFor', { name })}
      leading={<GlyphTile tone="primary" glyph={<RecordIcon />} />}
      title={name}
      badge={
        <>
          <Badge tone="neutral">{t(`sessions:protocol.${protocol}`)}</Badge>
          {live && <Badge tone="danger">{t('list.live')}</Badge>}
          {part > 1 && <Badge tone="neutral">{t('list.part', { part })}</Badge>}
          {input && <Badge tone="warning">{t('list.input')}</Badge>}
          {reason === 'team' && <Badge>{t('list.team')}</Badge>}
        </>
      }
      subtitle={`${formatDate(startedAt, DATE_AND_TIME)} · ${formatDuration(durationMs)}`}
      meta={formatBytes(byteLength)}
    />
  )
}
