/*
 * Lays out the SSH keep-alive settings as one group, an interval picked from presets and a count
 * stepped between 1 and 100, and keeps no state itself, because each row gets its setting key and
 * limits and does the rest.
 */
import { useTranslation } from 'react-i18next'
import { Group } from '../../../kit/forms/Group.tsx'
import { PageFrame } from '../../../kit/screens/PageFrame.tsx'
import { KEEPALIVE_SECONDS } from '../presets.ts'
import { SettingChoice, SettingStepper } from '../rows.tsx'

export function BackgroundPage() {
  const { t } = useTranslation('settings')
  return (
    <PageFrame title={t('categories.background')}>
      <p className="text-muted">{t('background.intro')}</p>
      <Group title={t('groups.keepAlive')}>
        <SettingChoice settingKey="ssh.keepaliveIntervalSec" {...KEEPALIVE_SECONDS(t)} />
        <SettingStepper settingKey="ssh.keepaliveCountMax" min={1} max={100} />
      </Group>
    </PageFrame>
  )
}
