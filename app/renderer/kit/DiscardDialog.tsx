/*
 * Asks whether to discard, and renders nothing while closed. It holds no state: both buttons just
 * call back, so the parent has to clear `open` itself. Dismissing the frame counts as keeping, so
 * nothing is lost by accident.
 */
import { useTranslation } from 'react-i18next'
import { Button } from './Button.tsx'
import { DialogFrame } from './DialogFrame.tsx'

export interface DiscardDialogProps {
  open: boolean
  onKeep: () => void
  onDiscard: () => void
}

export function DiscardDialog({ open, onKeep, onDiscard }: DiscardDialogProps) {
  const { t } = useTranslation('forms')
  if (!open) return null
  return (
    <DialogFrame
      title={t('discard.title')}
      description={t('discard.message')}
      onDismiss={onKeep}
      footer={
        <>
          <Button onClick={onKeep}>{t('discard.keep')}</Button>
          <Button variant="danger" onClick={onDiscard}>
            {t('discard.discard')}
          </Button>
        </>
      }
    />
  )
}
