/*
 * Lists the settings for file transfers, most of them as ready-made rows bound to a setting by its
 * key. Two rows need more: the download folder can be typed or picked, and the programs for
 * opening files are edited as a small table. Both read and save through `useSettingRow`, so
 * neither keeps a copy of the stored value. Only the half-typed new table entry is local state.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { isComposing } from '../../../commands/accelerators.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { Input } from '../../../kit/controls/Input.tsx'
import { pickPath } from '../../../kit/file-dialogs.ts'
import { Group } from '../../../kit/forms/Group.tsx'
import { PageFrame } from '../../../kit/screens/PageFrame.tsx'
import { without } from '../../../state/without.ts'
import { CONFLICT_KEY, UNFINISHED_DAYS } from '../presets.ts'
import { Row, SettingChoice, SettingSwitch, TextFieldRow, useSettingRow } from '../rows.tsx'

/**
 * The order here is the order of the options on the page.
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

function DownloadFolderRow() {
  const { t } = useTranslation('settings')
  const { row, value, save } = useSettingRow('sftp.downloadDir')

  async function browse() {
    // A dialog that is closed without a choice gives nothing to save, so the stored folder stays.
    const folder = await pickPath({ title: row.label, directory: true })
    if (folder) await save(folder)
  }

  // No folder is stored as null and shown as an empty field, where the placeholder names the
  // default. Text of spaces only is saved as null too. Other text is saved as typed, because
  // trimming serves only the test.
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

/**
 * Edits one setting that maps an extension to a command. Each change saves the whole map, derived
 * from the stored one.
 */
function OpenWithEditor() {
  const { t } = useTranslation(['settings', 'common'])
  const { row, value, save } = useSettingRow('sftp.openWith')
  const [extension, setExtension] = useState('')
  const [command, setCommand] = useState('')
  // Gives the entries in the order in which they were added, as long as no key is a plain integer.
  const entries = Object.entries(value)

  function add() {
    // The first matching entry counts, and an object would list a purely numeric key before all others.
    const key = extension.trim().replace(/^\d+$/, '.$&')
    // By now `7` has become `.7`, while `.txt` and `tar.gz` are unchanged, as the pattern matches
    // only digits from start to end. Blank input leaves an empty key and adds nothing.
    if (!key) return
    // Works on the stored map and not on the rendered `value`, so a change saved in between is not
    // lost. Adding a key that exists replaces its command and keeps its place in the order.
    void save((stored) => ({ ...stored, [key]: command }))
    setExtension('')
    setCommand('')
  }

  // Enter in the command field adds the entry, except while an input method is composing, when
  // Enter only accepts the composed text.
  return (
    <Row {...row} description={t('sftp.openWithHint')}>
      {entries.length === 0 ? (
        <p className="w-full text-sm text-subtle">{t('sftp.none')}</p>
      ) : (
        <ul className="flex w-full flex-col gap-1">
          {entries.map(([key, program]) => (
            <li key={key} className="flex items-center gap-2 text-sm">
              <span className="w-24 shrink-0 truncate px-2.5 font-mono">{key}</span>
              <span title={program} className="flex-1 truncate px-2.5 font-mono select-text">
                {program}
              </span>
              <Button
                size="sm"
                variant="text"
                aria-label={`${t('common:actions.delete')} ${key}`}
                onClick={() => void save((stored) => without(stored, key))}
              >
                {t('common:actions.delete')}
              </Button>
            </li>
          ))}
        </ul>
      )}
      <div className="flex w-full gap-2 pb-1">
        <Input
          aria-label={t('sftp.openWithExt')}
          placeholder=".ext"
          className="w-24 shrink-0 font-mono text-sm"
          value={extension}
          onChange={({ target }) => setExtension(target.value)}
        />
        <Input
          aria-label={t('sftp.openWithCommand')}
          placeholder={t('sftp.openWithCommandPlaceholder')}
          className="font-mono text-sm"
          value={command}
          onChange={({ target }) => setCommand(target.value)}
          onKeyDown={(event) => event.key === 'Enter' && !isComposing(event.nativeEvent) && add()}
        />
        <Button onClick={add}>{t('common:actions.add')}</Button>
      </div>
    </Row>
  )
}
