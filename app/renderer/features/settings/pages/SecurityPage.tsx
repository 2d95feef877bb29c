import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { invoke } from '../../../bridge.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { ErrorText } from '../../../kit/display/ErrorText.tsx'
import { useDraft } from '../../../kit/forms/draft.ts'
import { Form } from '../../../kit/forms/Form.tsx'
import { Group } from '../../../kit/forms/Group.tsx'
import { NavRow } from '../../../kit/forms/NavRow.tsx'
import { RowError } from '../../../kit/forms/RowError.tsx'
import { useSubmit } from '../../../kit/forms/submit.ts'
import { TextField } from '../../../kit/forms/TextField.tsx'
import { toast } from '../../../kit/layers/toast.ts'
import { PageFrame } from '../../../kit/screens/PageFrame.tsx'
import { applyLockState, useCloseOnLock, useLockState } from '../../../state/lock.ts'
import { AUTO_LOCK_MINUTES, CLIPBOARD_CLEAR_SECONDS } from '../presets.ts'
import { KnownHostsRow, SettingChoice, SettingSwitch } from '../rows.tsx'

export function SecurityPage() {
  const { t } = useTranslation('settings')
  const hasLock = useLockState(({ status }) => status?.hasPin === true)
  const [view, setView] = useState<'rows' | 'setup' | 'back'>('rows')
  if (view === 'setup') return <AppLockSetup hasLock={hasLock} onDone={() => setView('back')} />
  return (
    <PageFrame title={t('categories.security')}>
      <Group title={t('groups.lock')}>
        <NavRow
          settingKey="security.appLock"
          label={t('security.appLock')}
          value={t(hasLock ? 'security.appLockOn' : 'security.appLockOff')}
          autoFocus={view === 'back'}
          onSelect={() => setView('setup')}
        />
        <SettingChoice settingKey="security.autoLockMinutes" {...AUTO_LOCK_MINUTES(t)} />
        <SettingSwitch settingKey="security.lockOnSleep" />
      </Group>
      <Group title={t('groups.privacy')}>
        <SettingChoice settingKey="security.clipboardClearSec" {...CLIPBOARD_CLEAR_SECONDS(t)} />
        <SettingSwitch settingKey="sync.syncCredentials" description={t('security.syncCredentialsHint')} />
        <SettingSwitch settingKey="team.sharePresence" description={t('security.sharePresenceHint')} />
        <SettingSwitch settingKey="security.leakedPasswordCheck" description={t('security.leakedPasswordCheckHint')} />
        <KnownHostsRow />
      </Group>
    </PageFrame>
  )
}

/** A profile without the system's secret storage requires a longer code, and reports that itself. */
const MIN_CODE = 4
const CODE_FIELD = { type: 'password', required: true } as const

function AppLockSetup({ hasLock, onDone }: { hasLock: boolean; onDone: () => void }) {
  const { t } = useTranslation(['settings', 'common'])
  const { values, bind } = useDraft({ current: '', code: '', repeated: '' })
  const [attempted, setAttempted] = useState<'save' | 'turnOff'>()
  useCloseOnLock(onDone)
  const problems = {
    current: hasLock && values.current === '' && t('appLock.currentRequired'),
    code: values.code.length < MIN_CODE && t('appLock.tooShort'),
    repeated: values.repeated !== values.code && t('appLock.mismatch'),
  }

  async function setPin(pin: string | null) {
    applyLockState(await invoke('lock.setPin', { pin, ...(hasLock && { currentPin: values.current }) }))
    toast({ title: t(pin === null ? 'appLock.removed' : 'appLock.saved'), variant: 'success' })
    onDone()
  }
  const requests = {
    save: useSubmit(!Object.values(problems).some(Boolean), () => setPin(values.code)),
    turnOff: useSubmit(!problems.current, () => setPin(null)),
  }
  const error = attempted && requests[attempted].error

  function send(request: keyof typeof requests) {
    if (requests.save.isBusy || requests.turnOff.isBusy) return
    setAttempted(request)
    requests[request].submit()
  }

  return (
    <PageFrame title={t('appLock.title')} onBack={onDone} backLabel={t('appLock.back')}>
      <p className="text-muted">{t(hasLock ? 'appLock.statusOn' : 'appLock.statusOff')}</p>
      <RowError settingKey="security.appLock" />
      <Form className="flex max-w-md flex-col gap-4" onSubmit={() => send('save')}>
        {hasLock && (
          <TextField
            {...CODE_FIELD}
            {...bind('current')}
            autoFocus
            label={t('appLock.current')}
            help="appLock.current"
            error={attempted && problems.current}
          />
        )}
        <TextField
          {...CODE_FIELD}
          {...bind('code')}
          autoFocus={!hasLock}
          label={t('appLock.new')}
          help="appLock.new"
          error={attempted && problems.code}
        />
        <TextField
          {...CODE_FIELD}
          {...bind('repeated')}
          label={t('appLock.confirm')}
          help="appLock.confirm"
          error={attempted && problems.repeated}
        />
        {error && <ErrorText>{error}</ErrorText>}
        <div className="flex flex-wrap gap-2">
          <Button type="submit" variant="primary" busy={requests.save.isBusy} disabled={requests.turnOff.isBusy}>
            {t(hasLock ? 'appLock.change' : 'appLock.set')}
          </Button>
          {hasLock && (
            <Button
              variant="caution"
              busy={requests.turnOff.isBusy}
              disabled={requests.save.isBusy}
              onClick={() => send('turnOff')}
            >
              {t('appLock.turnOff')}
            </Button>
          )}
          <Button onClick={onDone}>{t('common:actions.cancel')}</Button>
        </div>
      </Form>
    </PageFrame>
  )
}
