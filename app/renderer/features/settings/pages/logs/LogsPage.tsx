/*
 * Lays out the settings for session logs, recordings and activity in three groups. The rows for
 * settings load and save through their own components, so the page itself holds just one piece of
 * state: whether the export dialog is open. Two rows navigate to the full lists of logs and
 * recordings, while the activity row opens the dialog in place.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { navigateTo } from '../../../../frame/navigation.ts'
import { Group } from '../../../../kit/forms/Group.tsx'
import { NavRow } from '../../../../kit/forms/NavRow.tsx'
import { PageFrame } from '../../../../kit/screens/PageFrame.tsx'
import { VaultLoggingRows } from '../../../../logs/VaultLoggingRows.tsx'
import { SettingSwitch } from '../../rows/SettingRows.tsx'
import { ActivityExport } from './ActivityExport.tsx'
import { RecordingLimits } from './RecordingLimits.tsx'

export function LogsPage() {
  const { t } = useTranslation('settings')
  // The dialog is mounted while this is true and unmounted by its onClose, so each opening starts
  // with fresh dialog state instead of the format chosen last time.
  const [isExporting, setExporting] = useState(false)
  return (
    <PageFrame title={t('categories.logs')}>
      <Group title={t('groups.sessionLogs')} description={t('logs.hint')} settingKey="logging.byVault">
        <VaultLoggingRows />
        <SettingSwitch settingKey="sync.syncLogs" description={t('logs.syncHint')} />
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
