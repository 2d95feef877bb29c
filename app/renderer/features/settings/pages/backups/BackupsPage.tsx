/*
 * Shows the list of snapshots and runs the actions on them: create, restore, export and delete.
 * Requests from the page and its dialogs go through one `run` function, which blocks a second
 * request and refetches the list afterwards. A restore first fetches its plan and then opens the
 * dialog with it, while export and delete open at once. The list also refreshes on sync events.
 */
import { useQuery } from '@tanstack/react-query'
import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { InvokeAnswer } from '#contract/ipc/invoke'
import type { SnapshotView } from '#contract/ipc/views/data'
import { invoke, on } from '../../../../bridge.ts'
import { Button } from '../../../../kit/controls/Button.tsx'
import { EmptyState } from '../../../../kit/display/EmptyState.tsx'
import { LoadFailure } from '../../../../kit/display/LoadFailure.tsx'
import { helpScope } from '../../../../kit/help/help-scope.ts'
import { InfoTip } from '../../../../kit/help/InfoTip.tsx'
import { HistoryIcon } from '../../../../kit/icons.tsx'
import { attempt, toast } from '../../../../kit/layers/toast.ts'
import { ListSkeleton } from '../../../../kit/screens/ListSkeleton.tsx'
import { PageFrame } from '../../../../kit/screens/PageFrame.tsx'
import { Warnings } from '../../rows/Warnings.tsx'
import { DeleteDialog, ExportDialog, RestoreDialog } from './SnapshotDialogs.tsx'
import { type SnapshotAction, SnapshotList } from './SnapshotList.tsx'

/**
 * The kind decides the payload: a restore dialog cannot exist without its plan, and the other two
 * need just the snapshot.
 */
type OpenDialog =
  | { kind: 'restore'; plan: InvokeAnswer<'snapshots.preview'> }
  | { kind: 'export' | 'delete'; snapshot: SnapshotView }

export function BackupsPage() {
  const { t } = useTranslation('settings')
  const { data: snapshots, error, refetch } = useSnapshots()
  // Tells the button for a new backup whether to show its own progress: 'create' does, 'other'
  // merely disables it.
  const [running, setRunning] = useState<'create' | 'other'>()
  const [dialog, setDialog] = useState<OpenDialog>()
  // Kept on the page because the restore dialog has already closed when its warnings should be
  // read.
  const [warnings, setWarnings] = useState<string[]>([])
  const busy = running !== undefined

  /** Runs one request at a time, and refreshes the list even after an error. */
  function run(request: () => Promise<unknown>, what: typeof running = 'other') {
    if (busy) return
    setRunning(what)
    void attempt(request).then(() => {
      // Cleared before the refetch, so the buttons work again while the list reloads.
      setRunning(undefined)
      return refetch()
    })
  }

  async function backUp() {
    // A rejection skips the toast below and is left to `run`.
    await invoke('snapshots.create')
    toast({ title: t('backups.created'), variant: 'success' })
  }

  function open(kind: SnapshotAction, snapshot: SnapshotView) {
    if (kind !== 'restore') return setDialog({ kind, snapshot })
    // If the preview fails, `setDialog` is not reached and no dialog opens.
    run(async () => setDialog({ kind, plan: await invoke('snapshots.preview', { id: snapshot.id }) }))
  }

  const dialogProps = { busy, run, onClose: () => setDialog(undefined) }
  // The error is tested before the data, so a failed refresh shows the retry view even if an
  // earlier list is still cached.
  return (
    <PageFrame
      title={t('categories.backups')}
      actions={
        <div className="flex items-center gap-2" {...helpScope}>
          <Button variant="primary" busy={running === 'create'} disabled={busy} onClick={() => run(backUp, 'create')}>
            {t('backups.backUpNow')}
          </Button>
          <InfoTip help="backups.backUpNow" />
        </div>
      }
    >
      <p className="text-muted">{t('backups.hint')}</p>
      <Warnings label={t('backups.restored')} warnings={warnings.map((message) => ({ message }))} />
      {error ? (
        <LoadFailure error={error} onRetry={refetch} />
      ) : !snapshots ? (
        <ListSkeleton rowHeight={52} />
      ) : snapshots.length === 0 ? (
        <EmptyState icon={<HistoryIcon />} title={t('backups.emptyTitle')} description={t('backups.emptyBody')} />
      ) : (
        <SnapshotList snapshots={snapshots} busy={busy} onAction={open} />
      )}
      <p className="text-sm text-muted">{t('backups.retention')}</p>
      {dialog?.kind === 'restore' && <RestoreDialog {...dialogProps} plan={dialog.plan} onWarnings={setWarnings} />}
      {dialog?.kind === 'export' && <ExportDialog {...dialogProps} snapshot={dialog.snapshot} />}
      {dialog?.kind === 'delete' && <DeleteDialog {...dialogProps} snapshot={dialog.snapshot} />}
    </PageFrame>
  )
}

function useSnapshots() {
  const query = useQuery({ queryKey: ['snapshots'], queryFn: () => invoke('snapshots.list'), staleTime: 0 })
  // TanStack Query keeps this function stable between renders, so the effect does not subscribe
  // again each time.
  const { refetch } = query
  // A sync takes a snapshot before it changes anything.
  useEffect(() => on('sync.state', ({ status }) => void (status !== 'syncing' && refetch())), [refetch])
  return query
}
