import { useTranslation } from 'react-i18next'
import type { PaneProps } from '../../frame/registry.ts'
import { Button } from '../../kit/controls/Button.tsx'
import { EmptyState } from '../../kit/display/EmptyState.tsx'
import { SftpIcon } from '../../kit/icons.tsx'
import { sftpLabel } from '../../workspace/open-sftp.ts'
import { tabs } from '../../workspace/tabs.ts'
import { useBrowsers } from './browsers.ts'
import { SftpBrowser } from './SftpBrowser.tsx'
import { SftpPicker } from './SftpPicker.tsx'

export function SftpPane({ pane: { paneId, hostId, title, picker }, active }: PaneProps<'sftp'>) {
  const { t } = useTranslation('sftp')
  const browser = useBrowsers((browsers) => browsers[paneId])
  if (picker) return <SftpPicker paneId={paneId} />
  if (browser) return <SftpBrowser key={paneId} browser={browser} isActive={active} />
  return (
    <EmptyState
      icon={<SftpIcon />}
      title={t('connections.restoredTitle', { host: sftpLabel(title) })}
      description={t('connections.restoredBody')}
      action={
        <Button variant="primary" onClick={() => tabs.retargetSftp(paneId, hostId, title)}>
          {t('actions.reconnect')}
        </Button>
      }
    />
  )
}
