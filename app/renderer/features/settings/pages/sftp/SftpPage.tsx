/*
 * Collects the settings for file transfers: hidden files, conflicts, resumed and unfinished
 * transfers, trash, the download folder and the editor. Most rows just name their setting key. The
 * download folder has its own component because it can be typed or picked, and because an empty
 * field stands for no folder of its own.
 */
import { useTranslation } from 'react-i18next'
import { Button } from '../../../../kit/controls/Button.tsx'
import { pickPath } from '../../../../kit/file-dialogs.ts'
import { Group } from '../../../../kit/forms/Group.tsx'
import { PageFrame } from '../../../../kit/screens/PageFrame.tsx'
import { CONFLICT_KEY, UNFINISHED_DAYS } from '../../presets.ts'
import { SettingChoice, SettingSwitch, useSettingRow } from '../../rows/SettingRows.tsx'
import { TextFieldRow } from '../../rows/TextFieldRow.tsx'
import { OpenWithEditor } from './OpenWithEditor.tsx'

/**
 * The order here is the order of the options. Each value needs an entry in CONFLICT_KEY, which
 * supplies the key of its label.
 */
const CONFLICT_CHOICES = ['ask', 'replace', 'skip', 'keepBoth'] as const

export function SftpPage() {
  const { t } = useTranslation('settings')
  return (
    <PageFrame title={t('categories.sftp')}>
      <Group>
        <SettingSwitch settingKey="sftp.showHidden" />
        <SettingChoice
          settingKey="sftp.conflictDefault"
          options={CONFLICT_CHOICES.map((value) => ({ value, label: t(CONFLICT_KEY[value]) }))}
        />
        <SettingSwitch settingKey="sftp.verifyResumed" />
        <SettingChoice settingKey="sftp.unfinishedDays" {...UNFINISHED_DAYS(t)} />
        <SettingSwitch settingKey="sftp.trash" />
        <DownloadFolderRow />
        <OpenWithEditor />
      </Group>
    </PageFrame>
  )
}

/**
 * The setting is null when no folder is set. That is shown as an empty field with a placeholder,
 * and text of nothing but spaces is saved as null again; other text is saved exactly as typed.
 */
function DownloadFolderRow() {
  const { t } = useTranslation('settings')
  const { row, value, save } = useSettingRow('sftp.downloadDir')

  async function browse() {
    const folder = await pickPath({ title: row.label, directory: true })
    // Picking nothing leaves the setting as it is, instead of clearing it.
    if (folder) await save(folder)
  }

  return (
    <TextFieldRow
      {...row}
      value={value ?? ''}
      placeholder={t('sftp.downloadDirDefault')}
      onSubmit={(text) => save(text.trim() ? text : null)}
      action={<Button onClick={() => void browse()}>{t('sftp.browse')}</Button>}
    />
  )
}
