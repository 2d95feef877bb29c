/*
 * Marks a pane whose session is being recorded, with the reason as a tooltip. The label is hidden
 * only visually in a narrow header, so a screen reader still finds it.
 */
import { useTranslation } from 'react-i18next'
import { joinSentences } from '../../format/sentences.ts'
import type { PaneSlotProps } from '../../frame/registry.ts'
import { Badge } from '../../kit/display/Badge.tsx'
import { useRecording } from './recording-states.ts'

/** Shrinks to its dot in a narrow header. */
export function RecordingBadge({ pane }: PaneSlotProps) {
  const { t } = useTranslation('recordings')
  const recording = useRecording(pane.sessionId)
  // Also the case before the first answer about the session.
  if (!recording) return null
  // The second sentence is added only if input is recorded too.
  const why = joinSentences(t(`badge.${recording.reason}`), recording.input && t('badge.withInput'))
  return (
    <span role="status" title={why} className="flex shrink-0">
      <Badge tone="danger">
        <span aria-hidden className="my-1 size-2 rounded-full bg-danger" />
        <span className="@max-[24rem]:sr-only">{t('badge.label')}</span>
      </Badge>
    </span>
  )
}
