/*
 * Shows the setting for the system title bar and, when needed, a notice that the app must restart.
 * Both components read one cached answer from the main process, so a choice made in the row also
 * decides whether the notice appears.
 */
import { useQuery } from '@tanstack/react-query'
import { useTranslation } from 'react-i18next'
import { invoke } from '../../../../bridge.ts'
import { Button } from '../../../../kit/controls/Button.tsx'
import { Notice } from '../../../../kit/display/Notice.tsx'
import { SwitchRow } from '../../../../kit/forms/SwitchRow.tsx'
import { attempt } from '../../../../kit/layers/toast.ts'

/**
 * The shared query key ties the two components together: the refetch after a choice updates both.
 * A `staleTime` of 0 makes a newly mounted component ask again.
 */
const useChrome = () =>
  useQuery({ queryKey: ['window', 'chrome'], queryFn: () => invoke('window.chrome'), staleTime: 0 })

/** Not stored in the settings: the main process needs this choice before any profile is open. */
export function TitleBarRow() {
  const { t } = useTranslation('settings')
  const { data: chrome, refetch } = useChrome()
  // When forced, the switch shows on and is locked, whatever `systemTitleBar` holds.
  const isForced = chrome?.forced === 'wslg'

  async function choose(enabled: boolean) {
    await invoke('window.setSystemTitleBar', { enabled })
    // Must follow the invoke, or the switch would keep showing the old value.
    await refetch()
  }

  return (
    <SwitchRow
      settingKey="systemTitleBar"
      label={t('appearance.systemTitleBar')}
      help="settings.systemTitleBar"
      description={isForced && t('appearance.systemTitleBarWslg')}
      disabled={!chrome || isForced}
      value={isForced || (chrome?.systemTitleBar ?? false)}
      onValueChange={(enabled) => void attempt(() => choose(enabled))}
    />
  )
}

export function RestartNotice() {
  const { t } = useTranslation('settings')
  // Also covers the time before the first answer, when `data` is undefined.
  if (!useChrome().data?.restartNeeded) return null
  return (
    <Notice
      action={
        <Button size="sm" onClick={() => void attempt(() => invoke('app.relaunch'))}>
          {t('appearance.systemTitleBarRestartNow')}
        </Button>
      }
    >
      {t('appearance.systemTitleBarRestart')}
    </Notice>
  )
}
