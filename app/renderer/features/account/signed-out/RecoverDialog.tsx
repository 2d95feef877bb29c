/*
 * Sets a new password with the recovery key, after a single sign-on where the server demands one.
 * RecoverDialog shows one of three views: the notice that the password was reset but single
 * sign-on is still needed, RecoverSsoDialog to obtain a ticket, or the form itself. The ticket is
 * kept with its server address and sent along with recovery.recover. Refusals of that call switch
 * between the views by setting state, and the remaining ones appear as errors in the form.
 */
import { useState, useEffect, useEffectEvent } from 'react'
import { useTranslation } from 'react-i18next'
import { isVelmarchError } from '#core-model/errors'
import { invoke } from '../../../bridge.ts'
import { memberOf } from '../../../format/error-detail.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { ErrorText } from '../../../kit/display/ErrorText.tsx'
import { useForm } from '../../../kit/forms/form-state.ts'
import { FormDialog } from '../../../kit/forms/FormDialog.tsx'
import { TextField } from '../../../kit/forms/TextField.tsx'
import { Dialog } from '../../../kit/layers/Dialog.tsx'
import { errorText } from '../../../validation/error-text.ts'
import { errorIf, isBlank, validateNewPassword, validatePasswordConfirm } from '../../../validation/fields.ts'
import { WaitingDialog } from '../browser/dialogs.tsx'
import { type SsoTicket, requiredOrganization, ssoErrorText, useSsoMode, startSsoExchange } from '../browser/sso.ts'
import {
  codeError,
  secondFactorOf,
  useSecondFactor,
  CodeField,
  ConfirmPasswordField,
  EmailField,
  NewPasswordField,
  ServerUrlField,
} from '../sign-in-fields.tsx'
import { useSharedFields, type SignInDialogProps } from './sign-in-dialog.ts'

/** The state of single sign-on with one server. */
interface SignOn {
  /** A ticket is valid only for this server. */
  serverUrl: string
  /** Undefined while the server asks for one. */
  ticket?: SsoTicket
  /**
   * Why an earlier ticket was refused; shown when the sign-on has to be repeated.
   */
  error?: string
}

export function RecoverDialog({ shared, onShared, onClose, onConnected, onSwitch }: SignInDialogProps) {
  const { t } = useTranslation(['account', 'common'])
  const account = useSharedFields({ shared, onShared })
  const secondFactor = useSecondFactor()
  const [lastSignOn, setSignOn] = useState<SignOn>()
  const [resetFor, setResetFor] = useState<{ organization: string }>()
  const { serverUrl } = account.values
  // Drops the sign-on as soon as the address differs. With a ticket for server A, editing the
  // address to B gives undefined, and typing A again brings the ticket back, because lastSignOn
  // itself is not cleared.
  const signOn = lastSignOn?.serverUrl === serverUrl ? lastSignOn : undefined
  const isEnforced = useSsoMode(shared.serverUrl) === 'enforced'
  const form = useForm({
    values: { recoveryKey: '', newPassword: '', confirmation: '', code: '' },
    secrets: ['recoveryKey', 'newPassword', 'confirmation'],
    validate: ({ recoveryKey, newPassword, confirmation, code }) => ({
      ...account.errors,
      recoveryKey: errorText(errorIf(isBlank(recoveryKey), 'forms:errors.recoveryKeyRequired')),
      newPassword: errorText(validateNewPassword(newPassword)),
      confirmation: errorText(validatePasswordConfirm(newPassword, confirmation)),
      code: secondFactor.isNeeded && codeError(code),
    }),
    async submit({ recoveryKey, newPassword, code }) {
      try {
        // The confirmation is only compared with the new password and never sent. The ticket goes
        // along only if it belongs to the current address.
        await invoke('recovery.recover', {
          ...account.values,
          recoveryKey: recoveryKey.trim(),
          newPassword,
          ...secondFactorOf(code),
          ...(signOn?.ticket && { ssoTicket: signOn.ticket.ssoTicket }),
        })
      } catch (failure) {
        // Must come before the next check, since this failure is an SSO_REQUIRED too. Otherwise
        // the person would be asked to recover again although the new password is already set.
        if (wasReset(failure)) return setResetFor({ organization: requiredOrganization(failure) ?? '' })
        // Storing a sign-on without a ticket discards the old one and makes the next render show
        // RecoverSsoDialog. The line below does the same and adds the reason.
        if (isVelmarchError(failure, 'SSO_REQUIRED')) return setSignOn({ serverUrl })
        if (isVelmarchError(failure, 'SSO_INVALID')) return setSignOn({ serverUrl, error: ssoErrorText(failure) })
        throw secondFactor.explain(failure)
      }
      onConnected()
    },
    hasMore: account.isChanged,
  })

  if (resetFor)
    return (
      <Dialog
        open
        onOpenChange={onClose}
        title={t('recovery.resetSsoTitle')}
        description={t('recovery.resetSsoBody', resetFor)}
        footer={
          <>
            <Button onClick={onClose}>{t('common:actions.close')}</Button>
            <Button
              variant="primary"
              onClick={() => {
                // An empty name means that the server named no organization; the shared value is
                // then left alone.
                if (resetFor.organization) onShared(resetFor)
                onSwitch('sso')
              }}
            >
              {t('sso.signIn')}
            </Button>
          </>
        }
      >
        <p>{t('recovery.resetSsoHint')}</p>
      </Dialog>
    )

  // Single sign-on comes first if the server enforces it or has just asked for it, until a ticket
  // is there. For example, { serverUrl } alone leads here, { serverUrl, ticket } leads to the
  // form, and without enforcement or a sign-on the form shows at once.
  if ((isEnforced || signOn) && !signOn?.ticket)
    return (
      <RecoverSsoDialog
        serverUrl={serverUrl}
        error={signOn?.error}
        onTicket={(ticket) => {
          // The recovery must be for the account that signed on, so its address replaces the typed
          // one, and the form keeps the field read-only while the ticket applies.
          onShared({ email: ticket.email })
          setSignOn({ serverUrl, ticket })
        }}
        onBack={() => onSwitch('login')}
        onClose={onClose}
      />
    )

  return (
    <FormDialog
      open
      onOpenChange={onClose}
      size="lg"
      title={t('recovery.recoverTitle')}
      description={t('recovery.recoverBody')}
      submitLabel={t(form.isBusy ? 'recovery.recovering' : 'recovery.recoverSubmit')}
      {...form.dialog}
      footerStart={
        <Button variant="link" size="inline" onClick={() => onSwitch('login')}>
          {t('recovery.back')}
        </Button>
      }
    >
      {signOn?.ticket && <p>{t('sso.signedInAs', { email: signOn.ticket.email })}</p>}
      <ServerUrlField {...account.bind('serverUrl')} {...form.check('serverUrl')} />
      <EmailField {...account.bind('email')} {...form.check('email')} readOnly={signOn?.ticket !== undefined} />
      <TextField
        required
        autoFocus={account.isFilled}
        className="font-mono"
        label={t('recovery.keyLabel')}
        help="account.recoveryKey"
        {...form.field('recoveryKey')}
      />
      <NewPasswordField label={t('recovery.newPassword')} {...form.field('newPassword')} />
      <ConfirmPasswordField label={t('recovery.confirmPassword')} {...form.field('confirmation')} />
      {secondFactor.isNeeded && <CodeField autoFocus {...form.field('code')} />}
    </FormDialog>
  )
}

/** Whether the password was changed although the sign-in failed: the account's team requires its own single sign-on. */
function wasReset(failure: unknown): boolean {
  if (!isVelmarchError(failure, 'SSO_REQUIRED')) return false
  // The flag sits two levels down, as in { details: { passwordReset: true } }. Only a literal true
  // counts; a missing flag is treated as an ordinary demand for single sign-on.
  return memberOf(memberOf(failure.details, 'details'), 'passwordReset') === true
}

interface RecoverSsoDialogProps {
  serverUrl: string
  /** Why the person has to sign in again. */
  error: string | undefined
  onTicket: (ticket: SsoTicket) => void
  onBack: () => void
  onClose: () => void
}

/** Some servers reset a password only after a single sign-on in the browser. */
function RecoverSsoDialog({ serverUrl, error, onTicket, onBack, onClose }: RecoverSsoDialogProps) {
  const { t } = useTranslation('account')
  // The error from the parent is only the starting value. Each later step replaces the whole
  // object, so starting or cancelling a sign-on clears the old message.
  const [step, setStep] = useState<{ isWaiting: boolean; url?: string; error?: string }>({ isWaiting: false, error })
  // The parent passes a new function on each render. As an effect event it stays out of the
  // dependencies, so a render does not restart the exchange, yet the latest function is called.
  const finish = useEffectEvent(onTicket)
  const { isWaiting } = step
  useEffect(() => {
    if (!isWaiting) return undefined
    // The returned function serves as the effect's cleanup: it runs when waiting ends, the server
    // changes or the dialog goes away.
    return startSsoExchange(serverUrl, undefined, {
      // Only called for a team's own provider, which is not used here.
      onConfirm: () => {},
      // isWaiting stays true, so storing the address for WaitingDialog does not run the effect
      // again.
      onStarted: (url) => setStep({ isWaiting: true, url }),
      onTicket: (ticket) => finish(ticket),
      onError: (failure) => setStep({ isWaiting: false, error: ssoErrorText(failure) }),
    })
  }, [isWaiting, serverUrl])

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
