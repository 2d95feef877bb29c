/*
 * Shows the lock and privacy settings, or in their place the setup of the app lock. A local view
 * state moves from the rows to the setup and back, remembering the return so that the focus lands
 * where the person left. Whether a lock exists comes from the lock state and decides both the text
 * of the row and what the setup is told.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Group } from '../../../../kit/forms/Group.tsx'
import { NavRow } from '../../../../kit/forms/NavRow.tsx'
import { PageFrame } from '../../../../kit/screens/PageFrame.tsx'
import { useLockState } from '../../../../state/lock.ts'
import { AUTO_LOCK_MINUTES, CLIPBOARD_CLEAR_SECONDS } from '../../presets.ts'
import { KnownHostsRow } from '../../rows/KnownHostsRow.tsx'
import { SettingChoice, SettingSwitch } from '../../rows/SettingRows.tsx'
import { AppLockSetup } from './AppLockSetup.tsx'

export function SecurityPage() {
  const { t } = useTranslation('settings')
  // Comparing with true makes this a plain boolean: false while there is no status yet, and also
  // without a PIN.
  const hasLock = useLockState(({ status }) => status?.hasPin === true)
  // 'rows' and 'back' show the same page. 'back' additionally focuses the app lock row, which was
  // unmounted during the setup and would otherwise lose the keyboard focus.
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
