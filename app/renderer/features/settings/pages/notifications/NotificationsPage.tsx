/*
 * Arranges the notification settings, from the main switch through system notifications, the test
 * and the kinds to the terminal rules. The page reads the main switch and passes its negation down
 * as disabled. The rows below the switch save their own settings, so turning notifications off
 * greys them out without changing what they hold.
 */
import { useTranslation } from 'react-i18next'
import { Group } from '../../../../kit/forms/Group.tsx'
import { InfoRow } from '../../../../kit/forms/InfoRow.tsx'
import { PageFrame } from '../../../../kit/screens/PageFrame.tsx'
import { useSetting } from '../../../../state/settings.ts'
import { LONG_COMMAND_SECONDS, QUIET_MINUTES } from '../../presets.ts'
import { SettingChoice, SettingSwitch } from '../../rows/SettingRows.tsx'
import { KindSwitches } from './KindSwitches.tsx'
import { NotificationRules } from './NotificationRules.tsx'
import { QuietHoursRows } from './QuietHoursRows.tsx'
import { TestNotification } from './TestNotification.tsx'

export function NotificationsPage() {
  const { t } = useTranslation('settings')
  // Goes to the system rows, the quiet hours and the switches by kind. The main switch does not
  // get it, since it could then not be turned on again. The test button and the terminal group
  // stay usable too.
  const isOff = !useSetting('notifications.enabled')
  return (
    <PageFrame title={t('categories.notifications')}>
      <p className="text-muted">{t('notifications.intro')}</p>
      <Group title={t('groups.notifyGeneral')}>
        <SettingSwitch settingKey="notifications.enabled" />
        <InfoRow label={t('notifications.security')} value={t('notifications.securityValue')} />
      </Group>
      <Group title={t('groups.notifySystem')} description={t('notifications.systemNote')}>
        <SettingSwitch settingKey="notifications.whenInFront" disabled={isOff} />
        <SettingSwitch settingKey="notifications.sound" disabled={isOff} />
        <SettingSwitch settingKey="notifications.hideDetails" disabled={isOff} />
        <QuietHoursRows disabled={isOff} />
      </Group>
      <TestNotification />
      <KindSwitches disabled={isOff} />
      <Group title={t('groups.notifyTerminal')} description={t('notifications.terminalIntro')}>
        <SettingChoice settingKey="notifications.longCommandSec" {...LONG_COMMAND_SECONDS(t)} />
        <SettingChoice settingKey="notifications.quietMin" {...QUIET_MINUTES(t)} />
        <NotificationRules />
      </Group>
    </PageFrame>
  )
}
