/*
 * Lists the session recordings with search, details and a player, and lets the user export or
 * delete them. Menu actions do not act at once: they store the recording in `toExport` or
 * `toDelete`, which opens the matching confirmation dialog, and confirming it does the work.
 * `RecordList` calls back into the screen for rows, menus, player and detail view. After a
 * deletion the recordings are fetched again.
 */
import { type ReactNode, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { SessionRecording } from '#core-model/terminal/session-recording'
import { DATE_AND_TIME, formatDate } from '../../format/dates.ts'
import { formatLogSize } from '../../format/logs.ts'
import { openSettingsSection } from '../../frame/navigation.ts'
import { Button } from '../../kit/controls/Button.tsx'
import { Badge } from '../../kit/display/Badge.tsx'
import { EmptyState } from '../../kit/display/EmptyState.tsx'
import { GlyphTile } from '../../kit/display/GlyphTile.tsx'
import { HelpText } from '../../kit/display/HelpText.tsx'
import { Notice } from '../../kit/display/Notice.tsx'
import { useSubmit } from '../../kit/forms/submit.ts'
import { RecordIcon } from '../../kit/icons.tsx'
import { ConfirmDialog } from '../../kit/layers/ConfirmDialog.tsx'
import type { ActionEntry } from '../../kit/layers/menu-entries.ts'
import { attempt } from '../../kit/layers/toast.ts'
import { DetailActions } from '../../kit/screens/DetailActions.tsx'
import { DetailFrame } from '../../kit/screens/DetailFrame.tsx'
import { DetailTitle } from '../../kit/screens/DetailTitle.tsx'
import { EmptyDetail } from '../../kit/screens/EmptyDetail.tsx'
import { ListRow } from '../../kit/screens/ListRow.tsx'
import { ListSearch } from '../../kit/screens/ListSearch.tsx'
import { RecordList, type RecordRowProps } from '../../kit/screens/RecordList.tsx'
import { ScreenHeader } from '../../kit/screens/ScreenHeader.tsx'
import { RecordingPlayer } from './player/RecordingPlayer.tsx'
import {
  deleteRecording,
  exportRecording,
  formatDuration,
  isUnsaved,
  recordingName,
  useRecordingList,
  useRecordings,
} from './recordings.ts'

export function RecordingsScreen() {
  const { t } = useTranslation(['recordings', 'common'])
  const recordings = useRecordings()
  const list = useRecordingList(recordings.data)
  // Holds the recording to be exported and doubles as the dialog's open state; undefined means
  // closed. `toDelete` works the same way.
  const [toExport, askExport] = useState<SessionRecording>()
  const [toDelete, askDelete] = useState<SessionRecording>()
  const { single } = list

  // Used for the row menus and for the detail view, so both offer the same actions. A live
  // recording can be neither exported nor deleted, and `canDelete` on the list repeats that rule
  // for deletions started there.
  const actionsOf = (recording: SessionRecording): ActionEntry[] => [
    {
      id: 'export',
      label: t('actions.export'),
      disabled: recording.live,
      onSelect: () => askExport(recording),
    },
    {
      id: 'delete',
      label: t('common:actions.delete'),
      danger: true,
      disabled: recording.live,
      onSelect: () => askDelete(recording),
    },
  ]
  // The first argument ties the submission to a chosen recording, and its `isBusy` keeps the
  // dialog marked as busy while the deletion runs.
  const deletion = useSubmit(toDelete !== undefined, () =>
    attempt(async () => {
      // Set at this point, because the dialog that starts the deletion is open only while
      // `toDelete` holds a recording. If the call throws, the steps below are skipped and the
      // dialog stays open.
      await deleteRecording(toDelete!)
      askDelete(undefined)
      // `toDelete` still holds the recording of this render, although the state was cleared one
      // line above. The selection is given up only if the deleted recording is the one shown, and
      // before the new list arrives without it.
      if (toDelete?.id === single?.id) list.deselect()
      await recordings.refetch()
    }),
  )

  // The search field shows while the recordings load and when there are some. Once an empty list
  // has loaded it is left out, and the empty state points to the settings instead.
  return (
    <div className="flex h-full flex-col">
      <ScreenHeader
        title={t('title')}
        subtitle={t('intro')}
        toolbar={
          (recordings.isPending || !list.isEmpty) && (
            <ListSearch list={list} label={t('search.label')} placeholder={t('search.placeholder')} />
          )
        }
      />
      <RecordList
        list={list}
        name="recording"
        label={t('title')}
        source={recordings}
        rowHeight={72}
        contents={{
          // The key is the id alone, so choosing another recording mounts a new player, while
          // fresh data for the same one does not by itself restart it. An unsaved recording yields
          // false, which renders nothing.
          render: (recording) => !isUnsaved(recording) && <RecordingPlayer key={recording.id} recording={recording} />,
          show: t('detail.show'),
        }}
        renderRow={renderRecording}
        menuOf={actionsOf}
        canDelete={({ live }) => !live}
        onDelete={([recording]) => askDelete(recording)}
        empty={
          <EmptyState
            icon={<RecordIcon />}
            title={t('empty.title')}
            description={t('empty.description')}
            action={<Button onClick={() => openSettingsSection('logs')}>{t('empty.openSettings')}</Button>}
          />
        }
        noResults={{ title: t('search.noResults'), clear: t('search.clear') }}
        detail={(recording, onBack, player) => (
          <RecordingDetail recording={recording} actions={actionsOf(recording)} onBack={onBack}>
            {player}
          </RecordingDetail>
        )}
        placeholder={
          <EmptyDetail
            label={t('detail.placeholderTitle')}
            title={t('detail.placeholderTitle')}
            description={t('detail.placeholder')}
          />
        }
      />
      <ConfirmDialog
        open={toExport !== undefined}
        title={t('export.warnTitle')}
        description={[t('export.warn'), toExport?.input && t('export.warnInput')].filter(Boolean).join(' ')}
        confirmLabel={t('export.confirm')}
        onCancel={() => askExport(undefined)}
        onConfirm={() => {
          // Closes the dialog before the export begins. The next line can still read `toExport`,
          // since a state change does not alter the value this render captured.
          askExport(undefined)
          // Not awaited, so unlike the deletion it shows no busy state in the dialog.
          if (toExport) void exportRecording(toExport)
        }}
      />
      <ConfirmDialog
        open={toDelete !== undefined}
        destructive
        busy={deletion.isBusy}
        title={t('confirm.deleteTitle')}
        description={toDelete && t('confirm.deleteDescription', { name: recordingName(toDelete) })}
        confirmLabel={t('common:actions.delete')}
        onCancel={() => askDelete(undefined)}
        onConfirm={deletion.submit}
      />
    </div>
  )
}

/**
 * Defined outside the component, so the list receives the same function at every render.
 */
const renderRecording = (recording: SessionRecording, row: RecordRowProps) => (
  <RecordingItem {...row} recording={recording} />
)

/**
 * The badges appear by state: live, a part number from 2 upwards, recorded input and a recording
 * made for the team. The protocol badge is always there.
 */
function RecordingItem({ recording, ...row }: RecordRowProps & { recording: SessionRecording }) {
  const { t } = useTranslation(['recordings', 'sessions'])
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
      meta={formatLogSize(byteLength)}
    />
  )
}

interface RecordingDetailProps {
  recording: SessionRecording
  /** The actions of the recording's menu. */
  actions: readonly ActionEntry[]
  onBack: () => void
  /**
   * The player from the list's `contents`, or nothing for an unsaved recording.
   */
  children: ReactNode
}

/**
 * Takes the player as children instead of creating it, so the list decides when the content is
 * rendered. The live notice stands above it.
 */
function RecordingDetail({ recording, actions, onBack, children }: RecordingDetailProps) {
  const { t } = useTranslation(['recordings', 'sessions'])
  const { startedAt, durationMs, byteLength, cols, rows, live, protocol } = recording
  const name = recordingName(recording)
  return (
    <DetailFrame label={name} onBack={onBack}>
      <DetailTitle title={name} badges={<Badge tone="neutral">{t(`sessions:protocol.${protocol}`)}</Badge>}>
        <HelpText>
          {t('detail.summary', {
            start: formatDate(startedAt, DATE_AND_TIME),
            duration: formatDuration(durationMs),
            size: formatLogSize(byteLength),
            cols,
            rows,
          })}
        </HelpText>
      </DetailTitle>
      <DetailActions actions={actions} />
      {live && <Notice>{t('detail.live')}</Notice>}
      {children}
    </DetailFrame>
  )
}
