/*
 * Confirms and carries out the deletion of one or more snippets. After a successful deletion it
 * tells the parent, closes, and then shows a toast; the wording depends on the number of rows.
 */
import { useTranslation } from 'react-i18next'
import { counted } from '../../../i18n/i18n.ts'
import { useSubmit } from '../../../kit/forms/submit.ts'
import { ConfirmDialog } from '../../../kit/layers/ConfirmDialog.tsx'
import { attempt, toast } from '../../../kit/layers/toast.ts'
import { deleteRecords } from '../actions.ts'
import type { SnippetRow } from '../rows.ts'

interface DeleteSnippetsDialogProps {
  /** Has at least one row. */
  rows: readonly SnippetRow[]
  onDeleted: () => void
  onClose: () => void
}

export function DeleteSnippetsDialog({ rows, onDeleted, onClose }: DeleteSnippetsDialogProps) {
  const { t } = useTranslation(['snippets', 'common'])
  // Reads the first row without a check, so an empty `rows` would throw here. The name is used in
  // the texts for a single snippet.
  const { name } = rows[0]!.snippet
  const count = rows.length
  const { submit, isBusy } = useSubmit(true, async () => {
    // A falsy result from `attempt` stops here: the dialog stays open and neither callback runs.
    if (!(await attempt(() => deleteRecords(rows.map(({ id }) => id))))) return
    onDeleted()
    onClose()
    toast({ variant: 'success', title: t('toast.deleted', { ...counted(count), name }) })
  })
  return (
    <ConfirmDialog
      open
      destructive
      title={count > 1 ? t('deleteManyTitle', { count }) : t('deleteTitle')}
      description={count > 1 ? t('deleteManyDescription', { count }) : t('deleteDescription', { name })}
      confirmLabel={t('common:actions.delete')}
      busy={isBusy}
      onConfirm={submit}
      onCancel={onClose}
    />
  )
}
