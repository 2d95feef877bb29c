import { useTranslation } from 'react-i18next'
import { navigateTo } from '../../../frame/navigation.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { EmptyState } from '../../../kit/display/EmptyState.tsx'
import { HostsIcon } from '../../../kit/icons.tsx'
import { useHosts } from '../../../state/entities.ts'
import type { PaneTarget } from '../../../workspace/files/targets.ts'
import { ColumnHeaders } from './ColumnHeaders.tsx'
import { FileList } from './FileList.tsx'
import { type PaneModel, usePane } from './pane-model.ts'
import { type LostNotice, PaneError } from './PaneError.tsx'
import { PaneToolbar } from './PaneToolbar.tsx'

interface FilePaneProps {
  pane: PaneModel
  /** Its list takes the keyboard when this turns true, unless that is in use. */
  takesFocus?: boolean
  /** Without it the pane stays with its target. */
  onPickTarget?: (target: PaneTarget) => void
  lost?: LostNotice
}

export function FilePane({ pane, takesFocus = false, onPickTarget, lost }: FilePaneProps) {
  const hasTarget = usePane(pane, ({ target }) => target.kind !== 'none')
  return (
    <section className="@container flex min-h-0 min-w-0 flex-col">
      <PaneToolbar pane={pane} onPickTarget={onPickTarget} />
      <div className="px-2 pb-2 empty:hidden">
        <PaneError pane={pane} lost={lost} />
      </div>
      {hasTarget ? (
        <div className="relative flex min-h-0 flex-1 flex-col">
          <ColumnHeaders pane={pane} />
          <FileList pane={pane} takesFocus={takesFocus} />
        </div>
      ) : (
        <NoHost />
      )}
    </section>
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
