import { useQuery } from '@tanstack/react-query'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { TmuxChange } from '#contract/ipc/views/tmux'
import { invoke } from '../../../bridge.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { Notice } from '../../../kit/display/Notice.tsx'
import { Spinner } from '../../../kit/icons.tsx'
import { ConfirmDialog } from '../../../kit/layers/ConfirmDialog.tsx'
import { Dialog } from '../../../kit/layers/Dialog.tsx'
import { attempt } from '../../../kit/layers/toast.ts'
import { hostTerminalTitle } from '../../../workspace/panes.ts'
import { tabs } from '../../../workspace/tabs.ts'
import type { HostsDialogProps } from '../screen/dialog-props.ts'
import { NameDialog, type Naming } from './NameDialog.tsx'
import { PaneSearch } from './PaneSearch.tsx'
import { type Ending, SessionEntry, type TmuxActions } from './SessionEntry.tsx'

export function TmuxPickerDialog({ host, onClose }: HostsDialogProps<'tmux'>) {
  const { t } = useTranslation(['hosts', 'common'])
  const place = { hostId: host.id }
  const [naming, askForName] = useState<Naming>()
  const [ending, askToEnd] = useState<Ending>()
  // Fetching may log in, so it happens only on request. The contents of panes are not cached after closing.
  const {
    data: listing,
    dataUpdatedAt,
    error,
    isFetching,
    refetch,
  } = useQuery({
    queryKey: ['tmux.list', host.id],
    queryFn: () => invoke('tmux.list', { place }),
    staleTime: 'static',
    gcTime: 0,
  })

  function change(wanted: TmuxChange): void {
    askForName(undefined)
    askToEnd(undefined)
    void attempt(() => invoke('tmux.change', { place, change: wanted })).then(() => refetch())
  }

  function attach(tmuxSession: string): void {
    onClose()
    const title = hostTerminalTitle(host.label, tmuxSession)
    tabs.openSession({ target: place, protocol: 'ssh', title, tmuxSession })
  }

  const actions: TmuxActions = { attach, change, askForName, askToEnd }
  const sessions = listing?.sessions ?? []
  const endsSession = ending?.op === 'kill-session'
  return (
    <Dialog
      open
      onOpenChange={onClose}
      size="lg"
      title={t('tmux.title', { host: host.label })}
      description={t('tmux.body')}
      footer={
        <>
          <Button busy={isFetching} onClick={() => void refetch()}>
            {t('tmux.refresh')}
          </Button>
          {listing?.installed && <Button onClick={() => askForName({ op: 'new-session' })}>{t('tmux.new')}</Button>}
          <Button variant="primary" onClick={onClose}>
            {t('common:actions.close')}
          </Button>
        </>
      }
    >
      <div className="flex flex-col gap-3">
        {isFetching && !listing && (
          <p role="status" className="flex items-center gap-2 text-muted">
            <Spinner />
            {t('tmux.loading')}
          </p>
        )}
        {error && !isFetching && <Notice tone="danger">{t('tmux.failed', { message: error.message })}</Notice>}
        {listing && !listing.installed && <Notice>{t('tmux.absent')}</Notice>}
        {listing?.installed && sessions.length === 0 && <p className="text-muted">{t('tmux.empty')}</p>}
        {sessions.length > 0 && (
          <>
            <PaneSearch place={place} sessions={sessions} onAttach={attach} />
            <ul className="flex flex-col gap-2">
              {sessions.map((session) => (
                <SessionEntry key={session.id} session={session} now={dataUpdatedAt} on={actions} />
              ))}
            </ul>
          </>
        )}
      </div>
      {naming && (
        <NameDialog
          naming={naming}
          sessionNames={sessions.map(({ name }) => name)}
          onName={(name) =>
            change(naming.op === 'new-session' ? { op: naming.op, name } : { op: naming.op, id: naming.id, name })
          }
          onAttach={attach}
          onCancel={() => askForName(undefined)}
        />
      )}
      {ending && (
        <ConfirmDialog
          open
          destructive
          title={t('tmux.killTitle', { name: ending.what })}
          description={t(endsSession ? 'tmux.killSessionBody' : 'tmux.killPartBody')}
          confirmLabel={t(endsSession ? 'tmux.kill' : 'tmux.close')}
          onConfirm={() => change({ op: ending.op, id: ending.id })}
          onCancel={() => askToEnd(undefined)}
        />
      )}
    </Dialog>
  )
}
