/*
 * Shows the app version, the update settings and a button that runs an update check through
 * invoke. The handler waits for the settings page to settle, sends the check and stores the
 * answer, and a failure is stored in the same shape, so one component renders both. The result is
 * undefined until the first check ends, and a later check leaves the old result on screen until
 * its own arrives.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { InvokeAnswer } from '#contract/ipc/invoke'
import { messageOf } from '#core-model/errors'
import { invoke } from '../../../bridge.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { Group } from '../../../kit/forms/Group.tsx'
import { InfoRow } from '../../../kit/forms/InfoRow.tsx'
import { PageFrame } from '../../../kit/screens/PageFrame.tsx'
import { useAppInfo } from '../../../state/queries.ts'
import { ignoreFailure } from '../../../state/subscriptions.ts'
import { isBlank } from '../../../validation/fields.ts'
import { useSettingsPage } from '../context.ts'
import { SettingSwitch, TextFieldRow, useSettingRow } from '../rows.tsx'

type Result = InvokeAnswer<'updater.check'>

export function UpdatesPage() {
  const { t } = useTranslation('settings')
  const { settled } = useSettingsPage()
  const version = useAppInfo().data?.version
  // Null stands for no feed address: it is shown as an empty field, and blank input is saved as
  // null. Other input has to parse as an https URL; an http address or unparsable text yields the
  // error message.
  const feed = useSettingRow('updater.feedUrl')
  const [isChecking, setChecking] = useState(false)
  const [result, setResult] = useState<Result>()

  async function check() {
    setChecking(true)
    try {
      // Has to come before the invoke, so that no check is sent until this resolves. If it
      // rejects, the check is skipped and the error becomes the result.
      await settled()
      setResult(await invoke('updater.check'))
    } catch (error) {
      setResult({ status: 'error', currentVersion: version ?? '', error: messageOf(error) })
    }
    // The catch does not rethrow, so this also runs after a failed check and the button gets its
    // normal label back.
    setChecking(false)
  }

  return (
    <PageFrame title={t('categories.updates')}>
      <Group title={t('groups.updates')}>
        <InfoRow label={t('updates.versionLabel')} value={version ?? '…'} />
        <SettingSwitch settingKey="updater.enabled" />
        <TextFieldRow
          {...feed.row}
          type="url"
          placeholder="https://example.com/velmarch/feed.json"
          value={feed.value ?? ''}
          validate={(text) =>
            isBlank(text) || URL.parse(text)?.protocol === 'https:' ? undefined : t('updates.feedUrlInvalid')
          }
          onSubmit={(text) => feed.save(text.trim() || null)}
        />
      </Group>
      <div className="flex flex-col items-start gap-3">
        <Button busy={isChecking} onClick={() => void check()}>
          {t(isChecking ? 'updates.checking' : 'updates.check')}
        </Button>
        <div role="status" className="flex flex-col items-start gap-2 wrap-anywhere select-text">
          {result && <UpdateResult {...result} />}
        </div>
      </div>
    </PageFrame>
  )
}

/**
 * Three statuses return early and whatever remains is shown as an available update, so a new
 * status needs its own branch above the last return.
 */
function UpdateResult({ status, currentVersion, latestVersion = '', notes, url, error = '' }: Result) {
  const { t } = useTranslation('settings')
  if (status === 'error') return <p className="text-danger">{t('updates.resultError', { message: error })}</p>
  if (status === 'disabled') return <p className="text-muted">{t('updates.resultDisabled')}</p>
  if (status === 'up-to-date')
    return <p className="text-muted">{t('updates.resultUpToDate', { version: currentVersion })}</p>
  return (
    <>
      <p className="text-primary">
        {t('updates.resultAvailable', { version: latestVersion, current: currentVersion })}
      </p>
      {notes && <p className="text-sm/5 whitespace-pre-wrap text-muted">{notes}</p>}
      {url && (
        <Button variant="link" size="inline" onClick={() => ignoreFailure(invoke('shell.openExternal', { url }))}>
          {t('updates.download')}
        </Button>
      )}
    </>
  )
}
