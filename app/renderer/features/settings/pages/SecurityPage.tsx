/*
 * Shows the lock and privacy settings, and swaps the whole page for a form when the app lock is to
 * be set, changed or turned off. Which of the two is visible is local state, and the form returns
 * through a single callback however it is left. Setting and removing a code both end in the same
 * call to the main side, whose answer becomes the new lock state before the form closes. The lock
 * state also decides which fields are shown, which rule a new code must meet and how long the
 * buttons stay disabled.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { MIN_PASSPHRASE_LEN, isValidNewPassphrase } from '#core-model/settings/passphrase'
import { invoke } from '../../../bridge.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { ErrorText } from '../../../kit/display/ErrorText.tsx'
import { Notice } from '../../../kit/display/Notice.tsx'
import { Fields } from '../../../kit/forms/Fields.tsx'
import { Form } from '../../../kit/forms/Form.tsx'
import { useForm } from '../../../kit/forms/form-state.ts'
import { Group } from '../../../kit/forms/Group.tsx'
import { NavRow } from '../../../kit/forms/NavRow.tsx'
import { RowError } from '../../../kit/forms/RowError.tsx'
import { TextField } from '../../../kit/forms/TextField.tsx'
import { toast } from '../../../kit/layers/toast.ts'
import { PageFrame } from '../../../kit/screens/PageFrame.tsx'
import { applyLockState, useCloseOnLock, useLockState, useSecondsToWait } from '../../../state/lock.ts'
import { AUTO_LOCK_MINUTES, CLIPBOARD_CLEAR_SECONDS } from '../presets.ts'
import { KnownHostsRow, SettingChoice, SettingSwitch } from '../rows.tsx'

export function SecurityPage() {
  const { t } = useTranslation('settings')
  // As long as no status is known this is false, so the row reads as off.
  const hasLock = useLockState(({ status }) => status?.hasPin === true)
  // `back` shows the same rows as `rows`, but puts the focus on the app lock row, so that keyboard
  // users continue where they left.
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

/**
 * Counts only while the code is a plain lock. In passphrase mode `isValidNewPassphrase` decides
 * instead.
 */
const MIN_CODE = 4
const CODE_FIELD = { type: 'password', required: true } as const

function AppLockSetup({ hasLock, onDone }: { hasLock: boolean; onDone: () => void }) {
  const { t } = useTranslation(['settings', 'common', 'lock'])
  // Without the system's secret storage, the code also encrypts the profile.
  const needsPassphrase = useLockState(({ status }) => status?.mode === 'passphrase')
  // Until then, the correct code would be called wrong.
  const seconds = useSecondsToWait()
  // The same callback serves the back button, Cancel and a successful save, so each way out leads
  // to the rows with the focus restored.
  useCloseOnLock(onDone)
  const form = useForm({
    values: { current: '', code: '', repeated: '' },
    // A field passes when its entry is false. Without a lock there is no current code to ask for,
    // so that check is skipped. In the plain mode `abc` fails, as 3 is below 4, and `abcd` passes.
    // The repeated code is compared exactly, without trimming.
    validate: ({ current, code, repeated }) => ({
      current: hasLock && current === '' && t('appLock.currentRequired'),
      code: needsPassphrase
        ? !isValidNewPassphrase(code) && t('lock:passphraseRequirements', { min: MIN_PASSPHRASE_LEN })
        : code.length < MIN_CODE && t('appLock.tooShort'),
      repeated: repeated !== code && t('appLock.mismatch'),
    }),
    // The order of the arguments turns around here: `setPin` takes the new code first and the
    // current one second.
    submit: ({ current, code }) => setPin(code, current),
  })

  // A `pin` of null removes the lock. The current code is sent only if there is a lock, since
  // spreading `false` adds no property. If the call fails, the error leaves this function before
  // the state, the toast and `onDone`, so the form stays open and no success is announced.
  async function setPin(pin: string | null, currentPin: string) {
    applyLockState(await invoke('lock.setPin', { pin, ...(hasLock && { currentPin }) }))
    toast({ title: t(pin === null ? 'appLock.removed' : 'appLock.saved'), variant: 'success' })
    onDone()
  }

  // Turning the lock off goes through the same form, but with its own handler and with `current`
  // as the only field named, because the two fields for a new code are normally empty then. Both
  // that button and the submit button are disabled while there are seconds left to wait; Cancel
  // stays usable. The focus starts in the first visible field, which is the current code if there
  // is a lock and the new one otherwise.
  return (
    <PageFrame title={t('appLock.title')} onBack={onDone} backLabel={t('appLock.back')}>
      <p className="text-muted">{t(hasLock ? 'appLock.statusOn' : 'appLock.statusOff')}</p>
      <RowError settingKey="security.appLock" />
      <Form className="flex max-w-md flex-col gap-4" onSubmit={() => form.submit()}>
        <Fields busy={form.isBusy} className="contents">
          {hasLock && (
            <TextField
              {...CODE_FIELD}
              {...form.field('current')}
              autoFocus
              label={t('appLock.current')}
              help="appLock.current"
            />
          )}
          <TextField
            {...CODE_FIELD}
            {...form.field('code')}
            autoFocus={!hasLock}
            label={t('appLock.new')}
            help="appLock.new"
          />
          <TextField {...CODE_FIELD} {...form.field('repeated')} label={t('appLock.confirm')} help="appLock.confirm" />
        </Fields>
        {form.error && <ErrorText>{form.error}</ErrorText>}
        {seconds > 0 && <Notice tone="danger">{t('lock:backoff', { seconds })}</Notice>}
        <div className="flex flex-wrap gap-2">
          <Button type="submit" variant="primary" busy={form.isBusy} disabled={seconds > 0}>
            {t(hasLock ? 'appLock.change' : 'appLock.set')}
          </Button>
          {hasLock && (
            <Button
              variant="caution"
              disabled={form.isBusy || seconds > 0}
              onClick={() => form.submit(({ current }) => setPin(null, current), ['current'])}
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
