/*
 * Lists the stored snapshots and lets the user create, restore, export or delete them. The page
 * owns the shared state: the running request, the open dialog and the warnings of the last
 * restore. Creating, previewing, restoring and deleting go through its run function, which blocks
 * a second request and reloads the list afterwards, while an export is driven by its own form. A
 * restore takes two steps: a preview is fetched first, and the plan it returns opens the dialog
 * and later supplies the ids for the restore request.
 */
import { useQuery } from '@tanstack/react-query'
import type { TFunction } from 'i18next'
import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { InvokeAnswer } from '#contract/ipc/invoke'
import type { SnapshotView } from '#contract/ipc/views/data'
import { invoke, on } from '../../../bridge.ts'
import { DATE_AND_TIME, formatDate } from '../../../format/dates.ts'
import { exportFileStem, formatLogSize } from '../../../format/logs.ts'
import { cn } from '../../../kit/cn.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { EmptyState } from '../../../kit/display/EmptyState.tsx'
import { LoadFailure } from '../../../kit/display/LoadFailure.tsx'
import { pickSavePath } from '../../../kit/file-dialogs.ts'
import { useForm } from '../../../kit/forms/form-state.ts'
import { FormDialog } from '../../../kit/forms/FormDialog.tsx'
import { RowText } from '../../../kit/forms/RowText.tsx'
import { TextField } from '../../../kit/forms/TextField.tsx'
import { helpScope, helpScopeOf } from '../../../kit/help/help-scope.ts'
import { InfoTip } from '../../../kit/help/InfoTip.tsx'
import { HistoryIcon } from '../../../kit/icons.tsx'
import { ConfirmDialog } from '../../../kit/layers/ConfirmDialog.tsx'
import { attempt, toast } from '../../../kit/layers/toast.ts'
import { ListSkeleton } from '../../../kit/screens/ListSkeleton.tsx'
import { PageFrame } from '../../../kit/screens/PageFrame.tsx'
import { errorText } from '../../../validation/error-text.ts'
import { validatePasswordConfirm } from '../../../validation/fields.ts'
import { ConfirmPasswordField } from '../../account/sign-in-fields.tsx'
import { BACKUP_EXTENSION, MIN_BACKUP_PASSWORD } from '../backup-file.ts'
import { type Warning, Warnings } from '../Warnings.tsx'
import { countsLabel, RestoreDialog } from './RestoreDialog.tsx'

/**
 * A single value stands for all dialogs, so two can't be open together. A restore carries the
 * fetched plan, which includes its snapshot; the other kinds need just the snapshot from the list.
 */
type OpenDialog =
  | { kind: 'restore'; plan: InvokeAnswer<'snapshots.preview'> }
  | { kind: 'export' | 'delete'; snapshot: SnapshotView }

export function BackupsPage() {
  const { t } = useTranslation('settings')
  const { data: snapshots, error, refetch } = useSnapshots()
  // Undefined means idle. Both values block new requests, but only 'create' gives the back-up
  // button its busy look, so the button doesn't seem to work while a delete or restore runs.
  const [running, setRunning] = useState<'create' | 'other'>()
  const [dialog, setDialog] = useState<OpenDialog>()
  // Kept here and not in the restore dialog, because that dialog has closed by the time they are
  // shown. The next successful restore replaces them, with an empty list if it has none.
  const [warnings, setWarnings] = useState<Warning[]>([])
  const busy = running !== undefined

  /** Runs one request at a time, and refreshes the list even after an error. */
  function run(request: () => Promise<unknown>, what: typeof running = 'other') {
    // A request that comes while another runs is dropped, not queued.
    if (busy) return
    setRunning(what)
    // This relies on attempt resolving after a failure as well: if it rejected, running would
    // never be cleared and the page would stay busy. The flag is cleared before the refetch, so
    // the buttons work again without waiting for the list.
    void attempt(request).then(() => {
      setRunning(undefined)
      return refetch()
    })
  }

  // An error leaves this function before the toast, so success is reported only for a snapshot
  // that was made.
  async function backUp() {
    await invoke('snapshots.create')
    toast({ title: t('backups.created'), variant: 'success' })
  }

  // Export and delete open their dialog at once. Restore needs its plan first, so the buttons are
  // blocked while the preview loads, and if the preview fails no dialog opens.
  function open(kind: SnapshotAction, snapshot: SnapshotView) {
    if (kind !== 'restore') return setDialog({ kind, snapshot })
    run(async () => setDialog({ kind, plan: await invoke('snapshots.preview', { id: snapshot.id }) }))
  }

  // For the restore and delete dialogs. The export dialog gets just onClose, since it sends its
  // request without run.
  const dialogProps = { busy, run, onClose: () => setDialog(undefined) }
  // The states are tried in order: error, loading, empty, list. The error comes first, so a failed
  // refresh shows the failure even if an earlier list is still cached.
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
      <Warnings label={t('backups.restored')} warnings={warnings} />
      {error ? (
        <LoadFailure error={error} onRetry={refetch} />
      ) : !snapshots ? (
        <ListSkeleton rowHeight={52} />
      ) : snapshots.length === 0 ? (
        <EmptyState icon={<HistoryIcon />} title={t('backups.emptyTitle')} description={t('backups.emptyBody')} />
      ) : (
        <div className="@container/settings">
          <SnapshotList snapshots={snapshots} busy={busy} onAction={open} />
        </div>
      )}
      <p className="text-sm text-muted">{t('backups.retention')}</p>
      {dialog?.kind === 'restore' && <RestoreSnapshot {...dialogProps} plan={dialog.plan} onWarnings={setWarnings} />}
      {dialog?.kind === 'export' && <ExportDialog snapshot={dialog.snapshot} onClose={dialogProps.onClose} />}
      {dialog?.kind === 'delete' && <DeleteDialog {...dialogProps} snapshot={dialog.snapshot} />}
    </PageFrame>
  )
}

function useSnapshots() {
  const query = useQuery({ queryKey: ['snapshots'], queryFn: () => invoke('snapshots.list'), staleTime: 0 })
  // Taken out of the query because react-query keeps refetch the same across renders, while the
  // query object changes. The effect therefore subscribes once, and what `on` returns serves as
  // its cleanup.
  const { refetch } = query
  // A sync takes a snapshot before it changes anything.
  useEffect(() => on('sync.state', ({ status }) => void (status !== 'syncing' && refetch())), [refetch])
  return query
}

/**
 * The order sets both the headings and the buttons of each row. The grid below has exactly three
 * action columns, so a further action needs a change there. Each name also forms text and help
 * keys: 'restore' gives backups.restore and backups.restoreOf.
 */
const ACTIONS = ['restore', 'export', 'delete'] as const
type SnapshotAction = (typeof ACTIONS)[number]

interface SnapshotListProps {
  snapshots: SnapshotView[]
  busy: boolean
  onAction: (action: SnapshotAction, snapshot: SnapshotView) => void
}

/** Without room for columns, the actions stand below the text. */
const rowClass = 'col-span-full grid grid-cols-subgrid @max-lg/settings:flex @max-lg/settings:flex-wrap gap-1.5'

/**
 * The heading row and the snapshot rows are subgrids of one outer grid, which keeps each heading
 * above its buttons. The first heading starts in column 2, because column 1 holds the text and has
 * no heading.
 */
function SnapshotList({ snapshots, busy, onAction }: SnapshotListProps) {
  const { t } = useTranslation('settings')
  return (
    <div className="grid grid-cols-[1fr_repeat(3,auto)] gap-x-1.5 gap-y-2">
      <div className={cn(rowClass, 'px-3 text-sm text-muted')}>
        {ACTIONS.map((action) => (
          <span key={action} className="flex items-center justify-center gap-1 first:col-start-2">
            {t(`backups.${action}`)}
            <InfoTip help={`backups.${action}`} />
          </span>
        ))}
      </div>
      <ul
        aria-label={t('backups.title')}
        className="col-span-full grid grid-cols-subgrid divide-y rounded-lg border bg-surface"
      >
        {snapshots.map((snapshot) => {
          // Also passed to each button's aria-label, so that a screen reader can tell the Restore
          // button of one row from that of the next.
          const names = reasonAndTime(t, snapshot)
          // The non-breaking space keeps the number and unit of the size together when the line
          // wraps. Just the first space is replaced, which is enough for a text such as "12 MB".
          const facts = [
            names.when,
            countsLabel(t, snapshot.counts),
            formatLogSize(snapshot.size).replace(' ', '\u00A0'),
          ]
          // On the buttons below, aria-disabled announces the state but doesn't stop clicks, so
          // onClick has to check busy itself.
          return (
            <li key={snapshot.id} className={cn(rowClass, 'min-h-row items-center px-3 py-2')}>
              <RowText className="@max-lg/settings:basis-full" label={names.reason} description={facts.join(' · ')} />
              {ACTIONS.map((action) => (
                // Not `disabled`, which would lose the focus that a closing dialog returns to this button.
                <Button
                  key={action}
                  {...helpScopeOf(`backups.${action}`)}
                  size="sm"
                  variant={action === 'delete' ? 'caution' : 'secondary'}
                  aria-label={t(`backups.${action}Of`, names)}
                  aria-keyshortcuts="F1"
                  aria-disabled={busy}
                  className="aria-disabled:opacity-50"
                  onClick={() => !busy && onAction(action, snapshot)}
                >
                  {t(`backups.${action}`)}
                </Button>
              ))}
            </li>
          )
        })}
      </ul>
    </div>
  )
}

interface SnapshotDialogProps {
  busy: boolean
  /** Runs a request. On an error, shows it and keeps the dialog open. */
  run: (request: () => Promise<unknown>) => void
  onClose: () => void
}

interface RestoreSnapshotProps extends SnapshotDialogProps {
  plan: InvokeAnswer<'snapshots.preview'>
  onWarnings: (warnings: Warning[]) => void
}

/**
 * Links the restore dialog to a snapshot's plan: the dialog gives back the chosen vaults, and
 * everything else in the request comes from the plan.
 */
function RestoreSnapshot({ plan, busy, run, onWarnings, onClose }: RestoreSnapshotProps) {
  const { t } = useTranslation('settings')

  async function restore(vaultIds: string[]) {
    // Collected from all vaults of the plan, not just the chosen ones; vaultIds tells separately
    // which were chosen. Two vaults with ['a'] and ['b', 'c'] give ['a', 'b', 'c'].
    const removeIds = plan.vaults.flatMap((vault) => vault.removeIds)
    const request = { id: plan.snapshot.id, vaultIds, removeIds }
    // If this throws, nothing below runs: the dialog stays open with its plan, and the warnings of
    // an earlier restore stay on the page.
    const { warnings, added, changed, removed } = await invoke('snapshots.restore', request)
    onClose()
    onWarnings(warnings)
    toast({
      title: t('backups.restored'),
      description: t('backups.restoredBody', { added, changed, removed }),
      variant: warnings.length > 0 ? 'warning' : 'success',
    })
  }

  return (
    <RestoreDialog
      title={t('backups.restoreTitle')}
      description={t(plan.isAdded ? 'backups.restoreInto' : 'backups.restoreWhich', reasonAndTime(t, plan.snapshot))}
      plan={plan}
      undoReason={t('backups.reason.restore')}
      busy={busy}
      onRestore={({ vaultIds }) => run(() => restore(vaultIds))}
      onCancel={onClose}
    />
  )
}

/**
 * The form handles its own submission, so the page's busy flag is not set during an export and the
 * list is not reloaded, as an export adds no snapshot to it.
 */
function ExportDialog({ snapshot, onClose }: { snapshot: SnapshotView; onClose: () => void }) {
  const { t } = useTranslation('settings')
  // Serves as both the field's hint and its error, so the two always state the same minimum
  // length.
  const hint = t('backups.passwordHint', { count: MIN_BACKUP_PASSWORD })
  const form = useForm({
    values: { password: '', repeated: '' },
    secrets: ['password', 'repeated'],
    // A false entry means that the field has no error. A password of exactly the minimum length
    // passes, since only shorter ones are refused.
    validate: ({ password, repeated }) => ({
      password: password.length < MIN_BACKUP_PASSWORD && hint,
      repeated: errorText(validatePasswordConfirm(password, repeated)),
    }),
    // Runs in a fixed order: ask for a path, export, close, then report. Cancelling the file
    // dialog returns early, so nothing is written and this dialog stays open. An error from the
    // export also skips the closing and the toast.
    async submit({ password }) {
      // The suggested name is built from the time the snapshot was made, not the time of the
      // export.
      const defaultPath = exportFileStem('velmarch-backup', snapshot.createdAt) + BACKUP_EXTENSION
      const path = await pickSavePath({ title: t('backups.exportTitle'), defaultPath })
      if (!path) return
      await invoke('snapshots.export', { id: snapshot.id, path, password })
      onClose()
      toast({ title: t('backups.exported'), variant: 'success' })
    },
  })
  return (
    <FormDialog
      open
      onOpenChange={onClose}
      title={t('backups.exportTitle')}
      description={`${t('backups.exportBody')} ${t('importExport.notInBackup')}`}
      submitLabel={t('backups.exportGo')}
      {...form.dialog}
    >
      <TextField
        type="password"
        autoFocus
        label={t('backups.exportPassword')}
        help="backups.exportPassword"
        hint={hint}
        {...form.field('password')}
      />
      <ConfirmPasswordField {...form.field('repeated')} />
    </FormDialog>
  )
}

/**
 * onClose is chained to the request itself, so the dialog closes only after a successful delete
 * and stays open for another try after a failure. Cancelling is ignored while a request runs, so
 * the dialog can't vanish before its outcome is known.
 */
function DeleteDialog({ snapshot, busy, run, onClose }: SnapshotDialogProps & { snapshot: SnapshotView }) {
  const { t } = useTranslation('settings')
  return (
    <ConfirmDialog
      open
      destructive
      title={t('backups.deleteTitle')}
      description={t('backups.deleteBody', reasonAndTime(t, snapshot))}
      confirmLabel={t('backups.delete')}
      busy={busy}
      onConfirm={() => run(() => invoke('snapshots.delete', { id: snapshot.id }).then(onClose))}
      onCancel={() => !busy && onClose()}
    />
  )
}

type T = TFunction<'settings'>

/** How all texts refer to a snapshot. */
const reasonAndTime = (t: T, { reason, appVersion, createdAt }: SnapshotView) => ({
  reason: t(`backups.reason.${reason}`, { version: appVersion }),
  when: formatDate(createdAt, DATE_AND_TIME),
})
