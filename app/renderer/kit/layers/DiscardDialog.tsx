/*
 * Asks whether to throw something away by filling `ConfirmDialog` with texts of the `forms`
 * namespace. Cancelling it means `onKeep`, confirming it `onDiscard`; whether it is open is up to
 * the caller.
 */
import { useTranslation } from 'react-i18next'
import { ConfirmDialog } from './ConfirmDialog.tsx'

export interface DiscardDialogProps {
  open: boolean
  onKeep: () => void
  onDiscard: () => void
}

export function DiscardDialog({ open, onKeep, onDiscard }: DiscardDialogProps) {
  const { t } = useTranslation('forms')
  return (
    <ConfirmDialog
      open={open}
      destructive
      title={t('discard.title')}
      description={t('discard.message')}
      cancelLabel={t('discard.keep')}
      confirmLabel={t('discard.discard')}
      onCancel={onKeep}
      onConfirm={onDiscard}
    />
  )
}
