/*
 * Holds the dialogs for a sign-in that continues in the browser: one for the wait and one for a
 * failure. Neither keeps state or knows about the exchange; they render what the parent passes and
 * report clicks through callbacks, so the parent decides which one is on screen.
 */
import { useTranslation } from 'react-i18next'
import { invoke } from '../../../bridge.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { ErrorText } from '../../../kit/display/ErrorText.tsx'
import { DialogFrame } from '../../../kit/layers/DialogFrame.tsx'
import { ignoreFailure } from '../../../state/subscriptions.ts'

interface WaitingDialogProps {
  /**
   * Chooses the texts by serving as the key prefix: "passkeys" reads passkeys.waitingTitle,
   * passkeys.waitingBody and passkeys.openAgain.
   */
  kind: 'sso' | 'passkeys'
  /** The address of the page in the browser, once it has opened. */
  url: string | undefined
  onCancel: () => void
}

export function WaitingDialog({ kind, url, onCancel }: WaitingDialogProps) {
  // The link to open the page again is left out while url is undefined, since there is no address
  // to send yet.
  const { t } = useTranslation(['account', 'common'])
  return (
    <DialogFrame
      dismissible={false}
      title={t(`${kind}.waitingTitle`)}
      description={t(`${kind}.waitingBody`)}
      onDismiss={onCancel}
      footer={<Button onClick={onCancel}>{t('common:actions.cancel')}</Button>}
    >
      {url !== undefined && (
        <Button
          variant="link"
          size="inline"
          className="self-start"
          onClick={() => ignoreFailure(invoke('shell.openExternal', { url }))}
        >
          {t(`${kind}.openAgain`)}
        </Button>
      )}
    </DialogFrame>
  )
}

interface FailedDialogProps {
  title: string
  text: string
  /**
   * Has the focused primary button, so Enter leads back to the form rather than closing.
   */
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
