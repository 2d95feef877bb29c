/*
 * Tells the person to continue in the browser and offers a way to cancel. Once the address is
 * known, a link button asks the main process to open it again, and a failure of that request is
 * ignored because the exchange goes on regardless.
 */
import { useTranslation } from 'react-i18next'
import { invoke } from '../../../bridge.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { DialogFrame } from '../../../kit/layers/DialogFrame.tsx'
import { ignoreFailure } from '../../../state/subscriptions.ts'

interface WaitingDialogProps {
  /**
   * Also the prefix of the translation keys: "sso" reads sso.waitingTitle, so a new kind needs
   * waitingTitle, waitingBody and openAgain.
   */
  kind: 'sso' | 'passkeys'
  /** The address of the page in the browser, once it has opened. */
  url: string | undefined
  onCancel: () => void
}

export function WaitingDialog({ kind, url, onCancel }: WaitingDialogProps) {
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
