/*
 * Runs a single sign-on in the browser during an account recovery and hands the ticket to the
 * parent. The `step` state drives it: pressing sign-in sets `isWaiting`, which starts the exchange
 * in the effect and swaps in the waiting dialog. A ticket leaves through `onTicket`, while a
 * failure leads back to the first dialog with its text.
 */
import { useEffect, useEffectEvent, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '../../../../kit/controls/Button.tsx'
import { ErrorText } from '../../../../kit/display/ErrorText.tsx'
import { Dialog } from '../../../../kit/layers/Dialog.tsx'
import { type SsoTicket, ssoErrorText, startSsoExchange } from '../../browser/sso.ts'
import { WaitingDialog } from '../../browser/WaitingDialog.tsx'

interface RecoverSsoDialogProps {
  serverUrl: string
  /** Why the person has to sign in again. */
  error: string | undefined
  onTicket: (ticket: SsoTicket) => void
  onBack: () => void
  onClose: () => void
}

/** Some servers reset a password only after a single sign-on in the browser. */
export function RecoverSsoDialog({ serverUrl, error, onTicket, onBack, onClose }: RecoverSsoDialogProps) {
  const { t } = useTranslation('account')
  // The `error` prop only seeds the state, so a later change of the prop is not shown while this
  // stays mounted.
  const [step, setStep] = useState<{ isWaiting: boolean; url?: string; error?: string }>({ isWaiting: false, error })
  // An effect event calls the latest `onTicket` without being a dependency, so a parent that
  // passes a new function on each render does not restart the exchange.
  const finish = useEffectEvent(onTicket)
  const { isWaiting } = step
  useEffect(() => {
    if (!isWaiting) return undefined
    // The returned function is the effect's cleanup: it runs on cancel, on failure, on a new
    // `serverUrl` and on unmount. `onStarted` replaces the step but keeps `isWaiting` true, so
    // adding the URL does not start a second exchange.
    return startSsoExchange(serverUrl, undefined, {
      // Only called for a team's own provider, which is not used here.
      onConfirm: () => {},
      onStarted: (url) => setStep({ isWaiting: true, url }),
      onTicket: (ticket) => finish(ticket),
      onError: (failure) => setStep({ isWaiting: false, error: ssoErrorText(failure) }),
    })
  }, [isWaiting, serverUrl])

  // The step set on cancel has no `error`, so an earlier message is gone when the first dialog
  // returns.
  if (isWaiting) return <WaitingDialog kind="sso" url={step.url} onCancel={() => setStep({ isWaiting: false })} />
  return (
    <Dialog
      open
      onOpenChange={onClose}
      title={t('recovery.recoverTitle')}
      description={t('recovery.recoverBody')}
      footer={
        <>
          <Button onClick={onBack}>{t('recovery.back')}</Button>
          <Button variant="primary" onClick={() => setStep({ isWaiting: true })}>
            {t('sso.signIn')}
          </Button>
        </>
      }
    >
      <p>{t('recovery.ssoRequired')}</p>
      {step.error && <ErrorText>{step.error}</ErrorText>}
    </Dialog>
  )
}
