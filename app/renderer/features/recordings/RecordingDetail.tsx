/*
 * Shows one recording in detail: its name and protocol, a summary of start, length, size and
 * terminal dimensions, its actions and the player. The recording and its actions come from the
 * parent, and no state is kept here.
 */
import { useTranslation } from 'react-i18next'
import type { SessionRecording } from '#core-model/terminal/session-recording'
import { DATE_AND_TIME, formatDate } from '../../format/dates.ts'
import { formatBytes } from '../../format/logs.ts'
import { Badge } from '../../kit/display/Badge.tsx'
import { HelpText } from '../../kit/display/HelpText.tsx'
import { Notice } from '../../kit/display/Notice.tsx'
import type { ActionEntry } from '../../kit/layers/menu-entries.ts'
import { DetailActions } from '../../kit/screens/DetailActions.tsx'
import { DetailFrame } from '../../kit/screens/DetailFrame.tsx'
import { DetailTitle } from '../../kit/screens/DetailTitle.tsx'
import { formatDuration } from './player/duration.ts'
import { isUnsaved, recordingName } from './recordings.ts'
import { RecordingPlayer } from './player/RecordingPlayer.tsx'

interface RecordingDetailProps {
  recording: SessionRecording
  /** The actions of the recording's menu. */
  actions: readonly ActionEntry[]
  onBack: () => void
}

export function RecordingDetail({ recording, actions, onBack }: RecordingDetailProps) {
  const { t } = useTranslation(['recordings', 'sessions'])
  // `byteLength` is shown as the size and is also part of the player's key. When it grows from 100
  // to 200, the key changes and React mounts a new player, which drops the state of the old one.
  const { id, startedAt, durationMs, byteLength, cols, rows, live, protocol } = recording
  // An unsaved recording still gets its title, summary and actions; only the player is left out.
  const name = recordingName(recording)
  return (
    <DetailFrame label={name} onBack={onBack}>
      <DetailTitle title={name} badges={<Badge tone="neutral">{t(`sessions:protocol.${protocol}`)}</Badge>}>
        <HelpText>
          {t('detail.summary', {
            start: formatDate(startedAt, DATE_AND_TIME),
            duration: formatDuration(durationMs),
            size: formatBytes(byteLength),
            cols,
            rows,
          })}
        </HelpText>
      </DetailTitle>
      <DetailActions actions={actions} />
      {live && <Notice>{t('detail.live')}</Notice>}
      {/* Read again when it has grown. */}
      {!isUnsaved(recording) && <RecordingPlayer key={`${id} ${byteLength}`} recording={recording} />}
    </DetailFrame>
  )
}
