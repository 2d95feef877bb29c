import { useEffect } from 'react'
import { useTranslation } from 'react-i18next'
import { navigateTo } from '../../../frame/navigation.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { EmptyState } from '../../../kit/display/EmptyState.tsx'
import { HostsIcon } from '../../../kit/icons.tsx'
import { isEditable, overlayOpen } from '../../../kit/layers/key-target.ts'
import { useHosts } from '../../../state/entities.ts'
import type { PaneTarget } from '../../../workspace/files/targets.ts'
import { otherPane } from '../browsers.ts'
import { ColumnHeaders } from './ColumnHeaders.tsx'
import { FileList } from './FileList.tsx'
import { focusList, hasFocus, paneElementId } from './focus.ts'
import { useOtherKind } from './other-kind.ts'
import { type PaneModel, usePane } from './pane-model.ts'
import { type LostNotice, PaneError } from './PaneError.tsx'
import { PaneToolbar } from './PaneToolbar.tsx'
import { SftpConnect, useSftpConnectUp } from './SftpConnect.tsx'

interface FilePaneProps {
  pane: PaneModel
  /** Whether the file browser has the focus in the workspace. Only then does the pane move the keyboard focus. */
  isActive: boolean
  /** Without this, the target cannot be changed. */
  onPickTarget?: (target: PaneTarget) => void
  lost?: LostNotice
}

export function FilePane({ pane, isActive, onPickTarget, lost }: FilePaneProps) {
  const kind = usePane(pane, ({ target }) => target.kind)
  const isOpen = usePane(pane, ({ fsTarget }) => fsTarget !== null)
  const connectId = useSftpConnectUp(pane)
  // Beside a host, the pane for this computer does not get the first focus.
  const isSecond = useOtherKind(pane) === 'remote' && kind === 'local'
  const takesFocus = isActive && isOpen && !connectId && !isSecond
  useEffect(() => {
    const other = otherPane(pane)
    if (takesFocus && !overlayOpen() && !isEditable(document.activeElement) && !(other && hasFocus(other)))
      focusList(pane)
  }, [pane, takesFocus])

  return (
    <div id={paneElementId(pane)} className="@container flex min-h-0 min-w-0 flex-col">
      <PaneToolbar pane={pane} onPickTarget={onPickTarget} />
      <div className="px-2 pb-2 empty:hidden">{!connectId && <PaneError pane={pane} lost={lost} />}</div>
      {kind === 'none' ? (
        <NoHost />
      ) : (
        <div className="relative min-h-0 flex-1 border-t">
          <div inert={connectId !== undefined} className="flex h-full flex-col">
            <ColumnHeaders pane={pane} />
            <FileList pane={pane} />
          </div>
          {connectId && <SftpConnect pane={pane} id={connectId} isActive={isActive} />}
        </div>
      )}
    </div>
  )
}

function NoHost() {
  const { t } = useTranslation('sftp')
  if (useHosts().data?.length !== 0)
    return <EmptyState icon={<HostsIcon />} title={t('empty.chooseTitle')} description={t('empty.chooseBody')} />
  return (
    <EmptyState
      icon={<HostsIcon />}
      title={t('empty.noHostsTitle')}
      description={t('empty.noHostsBody')}
      action={
        <Button variant="primary" onClick={() => navigateTo('hosts')}>
          {t('empty.addHost')}
        </Button>
      }
    />
  )
}
