/*
 * Lays out the settings for session logs, recordings and the activity export, with links to the
 * pages that list logs and recordings. The recording limits are text rows that check typed numbers
 * against shared bounds and against each other: a part may not be allowed more space than all
 * recordings together. The activity export opens a dialog for the format, then asks for a path and
 * lets the bridge call write the rows there.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import {
  RECORDING_MAX_SIZE_MB,
  RECORDING_RETENTION_DAYS,
  RECORDING_STORAGE_MB,
} from '#core-model/terminal/recording-retention'
import { invoke } from '../../../bridge.ts'
import { joinSentences } from '../../../format/sentences.ts'
import { navigateTo } from '../../../frame/navigation.ts'
import { pickSavePath } from '../../../kit/file-dialogs.ts'
import { ExportFormatDialog } from '../../../kit/forms/ExportFormatDialog.tsx'
import type { ExportFormat } from '../../../kit/forms/ExportFormatField.tsx'
import { Group } from '../../../kit/forms/Group.tsx'
import { NavRow } from '../../../kit/forms/NavRow.tsx'
import { toast } from '../../../kit/layers/toast.ts'
import { PageFrame } from '../../../kit/screens/PageFrame.tsx'
import { VaultLoggingRows } from '../../../logs/VaultLoggingRows.tsx'
import { notifyError } from '../../../workspace/notices.ts'
import { TextFieldRow, useSettingRow } from '../rows.tsx'
import { SyncLogsRow } from './SyncLogsRow.tsx'

export function LogsPage() {
  const { t } = useTranslation(['settings', 'logs'])
  // The export dialog is mounted only while this is true, so each opening starts with fresh state.
  const [isExporting, setExporting] = useState(false)
  return (
    <PageFrame title={t('categories.logs')}>
      <Group
        title={t('groups.sessionLogs')}
        description={joinSentences(t('logs.hint'), t('logs:vaultLogging.kept'))}
        settingKey="logging.byVault"
      >
        <VaultLoggingRows />
        <SyncLogsRow />
        <NavRow label={t('logs.open')} description={t('logs.openHint')} onSelect={() => navigateTo('logs')} />
      </Group>
      <Group title={t('groups.recordings')} description={t('recordings.hint')}>
        <RecordingLimits />
        <NavRow
          label={t('recordings.open')}
          description={t('recordings.openHint')}
          onSelect={() => navigateTo('recordings')}
        />
      </Group>
      <Group title={t('groups.activity')} description={t('activity.hint')}>
        <NavRow
          label={t('activity.export')}
          description={t('activity.exportHint')}
          onSelect={() => setExporting(true)}
        />
      </Group>
      {isExporting && <ActivityExport onClose={() => setExporting(false)} />}
    </PageFrame>
  )
}

/**
 * The three limits are separate settings, but maximum size and storage depend on each other, which
 * is why their rows are read together here.
 */
function RecordingLimits() {
  const { t } = useTranslation('settings')
  const maxSize = useSettingRow('recording.maxSizeMb')
  const retention = useSettingRow('recording.retentionDays')
  const storage = useSettingRow('recording.storageMb')

  // Builds a validator for one pair of bounds. The text must be digits only, so "", "-5" and "1.5"
  // are refused before the range is looked at. Spaces around the number are accepted, because both
  // the trim here and Number() ignore them. Both bounds are inclusive.
  const problemIn = (bounds: { min: number; max: number }) => (text: string) => {
    const isWithin = /^\d+$/.test(text.trim()) && Number(text) >= bounds.min && Number(text) <= bounds.max
    return isWithin ? undefined : t('recordings.range', bounds)
  }
  // The range is tested first, and the comparison with storage runs only when it passes. With
  // storage at 500, an in-range 600 gives the message that names 500, while exactly 500 is
  // accepted.
  const problemOfMaxSize = (text: string) =>
    problemIn(RECORDING_MAX_SIZE_MB)(text) ??
    (Number(text) > storage.value ? t('recordings.aboveStorage', { mb: storage.value }) : undefined)

  /** The limit for one part is never above that for all recordings, so both rows are kept consistent. */
  async function saveStorage(text: string) {
    const mb = Number(text)
    // Compared with the rendered size limit; an equal value needs no lowering.
    const isAbove = maxSize.value > mb
    // Storage is saved first, so if that fails the part limit is untouched. With a part limit of
    // 300 and new storage of 200, storage becomes 200, then the part limit becomes 200, and only
    // then does the notice appear. If the part limit was not above, the second save and the notice
    // are skipped.
    if (!(await storage.save(mb)) || !isAbove || !(await maxSize.save(mb))) return
    toast({ title: t('recordings.maxLowered', { mb }), variant: 'warning' })
  }

  return (
    <>
      <TextFieldRow
        short
        {...maxSize.row}
        description={maxSize.value > storage.value && t('recordings.capped', { mb: storage.value })}
        value={String(maxSize.value)}
        validate={problemOfMaxSize}
        onSubmit={(text) => maxSize.save(Number(text))}
      />
      <TextFieldRow
        short
        {...retention.row}
        value={String(retention.value)}
        validate={problemIn(RECORDING_RETENTION_DAYS)}
        onSubmit={(text) => retention.save(Number(text))}
      />
      <TextFieldRow
        short
        {...storage.row}
        value={String(storage.value)}
        validate={problemIn(RECORDING_STORAGE_MB)}
        onSubmit={saveStorage}
      />
    </>
  )
}

function ActivityExport({ onClose }: { onClose: () => void }) {
  const { t } = useTranslation('settings')

  async function save(format: ExportFormat) {
    // The suggested name ends in the UTC day, the first ten characters of the ISO time, and the
    // format serves as the file extension.
    const path = await pickSavePath({
      title: t('activity.saveTitle'),
      defaultPath: `velmarch-activity-${new Date().toISOString().slice(0, 10)}.${format}`,
      filters: [{ name: format.toUpperCase(), extensions: [format] }],
    })
    // Without a path nothing is exported, and the format dialog stays open for another choice.
    if (path === undefined) return
    try {
      // The dialog closes only once the export has succeeded. A rejected call skips to the catch
      // below, which reports the error and leaves the dialog open.
      const { rows } = await invoke('activity.export', { format, path })
      onClose()
      toast({ title: t('activity.done', { count: rows }), description: path, variant: 'success' })
    } catch (error) {
      notifyError(error, t('activity.failed'))
    }
  }

  return (
    <ExportFormatDialog
      title={t('activity.dialogTitle')}
      description={t('activity.dialogDescription')}
      onExport={save}
      onClose={onClose}
    />
  )
}
