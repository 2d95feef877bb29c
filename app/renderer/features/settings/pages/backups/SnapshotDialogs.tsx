/*
 * Holds the three dialogs that confirm and carry out an action on a snapshot. Each hands its
 * request to the page's `run`, which supplies `busy` in return. The dialogs close themselves as
 * part of the request, after the main process has answered, so a failure leaves them open for
 * another try.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { InvokeAnswer } from '#contract/ipc/invoke'
import type { SnapshotView } from '#contract/ipc/views/data'
import { invoke } from '../../../../bridge.ts'
import { exportFileStem } from '../../../../format/logs.ts'
import { Notice } from '../../../../kit/display/Notice.tsx'
import { pickSavePath } from '../../../../kit/file-dialogs.ts'
import { FormDialog } from '../../../../kit/forms/FormDialog.tsx'
import { TextField } from '../../../../kit/forms/TextField.tsx'
import { ConfirmDialog } from '../../../../kit/layers/ConfirmDialog.tsx'
import { toast } from '../../../../kit/layers/toast.ts'
import { BACKUP_EXTENSION, MIN_BACKUP_PASSWORD } from '../../backup-file.ts'
import { planDetail, reasonAndTime } from './labels.ts'

interface SnapshotDialogProps {
  busy: boolean
  /** Runs a request. On an error, shows it and keeps the dialog open. */
  run: (request: () => Promise<unknown>) => void
  /**
   * Unmounts the dialog, since the page renders it only while it is open.
   */
  onClose: () => void
}

/**
 * Pairs each part of the plan with its text, in the order shown. `as const` keeps the literal
 * keys, so `plan[part]` is type-checked.
 */
const PLAN_PARTS = [
  ['add', 'backups.planAdd'],
  ['change', 'backups.planChange'],
  ['remove', 'backups.planRemove'],
] as const

export function RestoreDialog(
  props: SnapshotDialogProps & { plan: InvokeAnswer<'snapshots.preview'>; onWarnings: (warnings: string[]) => void },
) {
  const { plan, busy, run, onWarnings, onClose } = props
  const { t } = useTranslation('settings')
  // Drops empty parts. With 2 to add, 0 to change and 1 to remove, two lines remain; with all at
  // 0, the dialog says that nothing would change.
  const parts = PLAN_PARTS.filter(([part]) => plan[part].total > 0)

  async function restore() {
    // If this rejects, nothing below runs: the dialog stays and the page keeps its earlier
    // warnings.
    const { warnings, added, changed, removed } = await invoke('snapshots.restore', { id: plan.snapshot.id })
    onClose()
    // Passed on even when empty, which clears the warnings of a previous restore.
    onWarnings(warnings)
    toast({
      title: t('backups.restored'),
      description: t('backups.restoredBody', { added, changed, removed }),
      variant: warnings.length > 0 ? 'warning' : 'success',
    })
  }

  // Cancel is ignored while busy, so the dialog stays until the outcome is known.
  return (
    <ConfirmDialog
      open
      title={t('backups.restoreTitle')}
      description={t('backups.restoreWhich', reasonAndTime(t, plan.snapshot))}
      confirmLabel={t('backups.restore')}
      busy={busy}
      onConfirm={() => run(restore)}
      onCancel={() => !busy && onClose()}
    >
      <div className="flex flex-col gap-3">
        {parts.length === 0 ? (
          <p>{t('backups.planNothing')}</p>
        ) : (
          <ul className="list-disc pl-5">
            {parts.map(([part, text]) => (
              <li key={part}>{t(text, { count: plan[part].total, detail: planDetail(t, plan[part]) })}</li>
            ))}
          </ul>
        )}
        <Notice>{t('backups.planUndo')}</Notice>
      </div>
    </ConfirmDialog>
  )
}

export function ExportDialog({ snapshot, busy, run, onClose }: SnapshotDialogProps & { snapshot: SnapshotView }) {
  const { t } = useTranslation('settings')
  // Lives as long as the dialog, so closing it drops the password and the next export starts
  // blank.
  const [password, setPassword] = useState('')

  async function exportSnapshot() {
    const defaultPath = exportFileStem('velmarch-backup', snapshot.createdAt) + BACKUP_EXTENSION
    const path = await pickSavePath({ title: t('backups.exportTitle'), defaultPath })
    // Dismissing the file dialog is not an error: the form stays open with the password still
    // typed in.
    if (!path) return
    await invoke('snapshots.export', { id: snapshot.id, path, password })
    onClose()
    toast({ title: t('backups.exported'), variant: 'success' })
  }

  // Submitting is disabled until the password has at least `MIN_BACKUP_PASSWORD` characters.
  return (
    <FormDialog
      open
      onOpenChange={onClose}
      title={t('backups.exportTitle')}
      description={t('backups.exportBody')}
      submitLabel={t('backups.exportGo')}
      submitDisabled={password.length < MIN_BACKUP_PASSWORD}
      busy={busy}
      onSubmit={() => run(exportSnapshot)}
    >
      <TextField
        type="password"
        autoFocus
        label={t('backups.exportPassword')}
        help="backups.exportPassword"
        hint={t('backups.passwordHint', { count: MIN_BACKUP_PASSWORD })}
        value={password}
        onValueChange={setPassword}
      />
    </FormDialog>
  )
}

export function DeleteDialog({ snapshot, busy, run, onClose }: SnapshotDialogProps & { snapshot: SnapshotView }) {
  const { t } = useTranslation('settings')
  // `onClose` is chained to the request, so the dialog closes only once the deletion has
  // succeeded.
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
