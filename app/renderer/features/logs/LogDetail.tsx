/*
 * Lays out the details of one log: its name and protocol, a line of facts, the comment if there is
 * one, the actions, and the log's text below. Everything but the text comes from the log passed
 * in; the viewer is given just the id.
 */
import { useTranslation } from 'react-i18next'
import { DATE_AND_TIME, formatDate } from '../../format/dates.ts'
import { formatBytes, formatDuration } from '../../format/logs.ts'
import { Badge } from '../../kit/display/Badge.tsx'
import { HelpText } from '../../kit/display/HelpText.tsx'
import { ViewOnlyNotice } from '../../kit/forms/ViewOnlyNotice.tsx'
import type { ActionEntry, SubmenuEntry } from '../../kit/layers/menu-entries.ts'
import { DetailActions } from '../../kit/screens/DetailActions.tsx'
import { DetailFrame } from '../../kit/screens/DetailFrame.tsx'
import { DetailTitle } from '../../kit/screens/DetailTitle.tsx'
import { LogViewer } from './LogViewer.tsx'
import { type LogView, logName } from './logs.ts'

interface LogDetailProps {
  log: LogView
  /**
   * Only adds the notice. It does not filter the actions, so the caller has to leave out those
   * that need write access.
   */
  readOnly: boolean
  actions: readonly (ActionEntry | SubmenuEntry)[]
  onBack: () => void
}

export function LogDetail({ log, readOnly, actions, onBack }: LogDetailProps) {
  const { t } = useTranslation('sessions')
  const { protocol, startedAt, endedAt, byteLength, deviceName, comment } = log
  const name = logName(log)
  // Empty facts are dropped before joining, so a log without a device name shows three facts and
  // two separators, with no separator left dangling.
  const facts = [
    formatDate(startedAt, DATE_AND_TIME),
    formatDuration(startedAt, endedAt),
    formatBytes(byteLength),
    deviceName,
  ]
  return (
    <DetailFrame label={name} onBack={onBack}>
      <DetailTitle title={name} badges={<Badge tone="neutral">{t(`protocol.${protocol}`)}</Badge>}>
        <HelpText>{facts.filter(Boolean).join(' · ')}</HelpText>
        {comment && <p className="wrap-anywhere whitespace-pre-wrap select-text">{comment}</p>}
      </DetailTitle>
      <DetailActions actions={actions} />
      {readOnly && <ViewOnlyNotice />}
      <LogViewer logId={log.id} />
    </DetailFrame>
  )
}
