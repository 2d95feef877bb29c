/*
 * Puts an error text in a dialog frame and leaves the outcome to the parent. Dismissing the frame
 * and the Close button both end in onClose, while the focused primary button calls onBack. It has
 * no state, so it stays until the parent stops rendering it.
 */
import { useTranslation } from 'react-i18next'
import { Button } from '../../../kit/controls/Button.tsx'
import { ErrorText } from '../../../kit/display/ErrorText.tsx'
import { DialogFrame } from '../../../kit/layers/DialogFrame.tsx'

interface FailedDialogProps {
  title: string
  text: string
  onBack: () => void
  onClose: () => void
}

/** Shows what went wrong in the browser, with a button back to the form. */
export function FailedDialog({ title, text, onBack, onClose }: FailedDialogProps) {
  const { t } = useTranslation(['account', 'common'])
  return (
    <DialogFrame
      title={title}
      onDismiss={onClose}
      footer={
        <>
          <Button onClick={onClose}>{t('common:actions.close')}</Button>
          <Button variant="primary" autoFocus onClick={onBack}>
            {t('sso.back')}
          </Button>
        </>
      }
    >
      <ErrorText>{text}</ErrorText>
    </DialogFrame>
  )
}
