/*
 * Confirms and carries out the deletion of one or more forwarding rules. The rows are sent as a
 * single request, and the owner is told through `onDeleted` once it succeeds.
 */
import { useTranslation } from 'react-i18next'
import { invoke } from '../../bridge.ts'
import { counted } from '../../i18n/i18n.ts'
import { useSubmit } from '../../kit/forms/submit.ts'
import { ConfirmDialog } from '../../kit/layers/ConfirmDialog.tsx'
import { attempt, toast } from '../../kit/layers/toast.ts'
import { ruleMapping, ruleName } from './present.ts'
import type { RuleRow } from './rows.ts'

export interface DeleteRulesDialogProps {
  /** Has at least one row. */
  rows: readonly RuleRow[]
  onDeleted: () => void
  onCancel: () => void
}

export function DeleteRulesDialog({ rows, onDeleted, onCancel }: DeleteRulesDialogProps) {
  const { t } = useTranslation(['forwarding', 'common'])
  // The first row supplies the name and mapping for the texts about a single rule, hence the need
  // for at least one row.
  const { rule, host } = rows[0]!
  const count = rows.length
  const { submit, isBusy } = useSubmit(true, async () => {
    // When the request fails, stopping here leaves the dialog open with the same rows, so the
    // person can try again or cancel.
    if (!(await attempt(() => invoke('entities.delete', { ids: rows.map(({ id }) => id) })))) return
    onDeleted()
    toast({ variant: 'success', title: t('toast.deleted', { ...counted(count), name: ruleName(t, rule) }) })
  })
  return (
    <ConfirmDialog
      open
      destructive
      title={count > 1 ? t('deleteManyTitle', { count }) : t('deleteTitle')}
      description={
        count > 1
          ? t('deleteManyDescription', { count })
          : t('deleteDescription', { label: rule.label || ruleMapping(t, rule, host?.label) })
      }
      confirmLabel={t('common:actions.delete')}
      busy={isBusy}
      onConfirm={submit}
      onCancel={onCancel}
    />
  )
}
