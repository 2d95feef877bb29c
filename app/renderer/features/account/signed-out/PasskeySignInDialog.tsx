/*
 * Signs in with a passkey in steps: choose the server, wait for the passkey, then type the
 * password. One Step value decides which dialog is shown, and the callbacks of each dialog set the
 * next one. Both a failed passkey request and a rejected ticket lead to the error step, from which
 * the person returns to the server step. The ticket moves inside the step to
 * PasskeyPasswordDialog, which logs in with it or hands over to single sign-on.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { isVelmarchError } from '#core-model/errors'
import { invoke } from '../../../bridge.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { useForm } from '../../../kit/forms/form-state.ts'
import { FormDialog } from '../../../kit/forms/FormDialog.tsx'
import { errorTexts } from '../../../validation/error-text.ts'
import { validatePasswordPresent } from '../../../validation/fields.ts'
import { FailedDialog } from '../browser/dialogs.tsx'
import { type PasskeyTicket, passkeyErrorText, PasskeyRequest } from '../browser/passkeys.tsx'
import { requiredOrganization } from '../browser/sso.ts'
import { ServerUrlField, PasswordField } from '../sign-in-fields.tsx'
import { useSharedFields, type SignInDialogProps } from './sign-in-dialog.ts'

/**
 * Each kind carries just the data its dialog needs. A ticket exists only in the password step, so
 * going back to the server step drops it and a new request must supply another.
 */
type Step =
  | { kind: 'server' }
  | { kind: 'waiting' }
  | { kind: 'error'; text: string }
  | { kind: 'password'; ticket: PasskeyTicket }

export function PasskeySignInDialog({ shared, onShared, onClose, onConnected, onSwitch }: SignInDialogProps) {
  const { t } = useTranslation('account')
  const account = useSharedFields({ shared, onShared })
  const [step, setStep] = useState<Step>({ kind: 'server' })
  const form = useForm({
    values: {},
    // The shared fields also include the email, which is not asked for here, so only the error of
    // the server address is picked.
    validate: () => ({ serverUrl: account.errors.serverUrl }),
    // Submitting calls no server itself; showing PasskeyRequest in the waiting step starts the
    // request.
    submit: () => setStep({ kind: 'waiting' }),
    hasMore: account.isChanged,
  })
  // Its field appears only in the server step, so the ticket is requested from and redeemed at the
  // same address.
  const { serverUrl } = account.values
  const toServer = () => setStep({ kind: 'server' })
  const fail = (text: string) => setStep({ kind: 'error', text })

  switch (step.kind) {
    case 'server':
      return (
        <FormDialog
          open
          onOpenChange={onClose}
          title={t('passkeys.signInTitle')}
          description={t('passkeys.signInDescription')}
          submitLabel={t('passkeys.continue')}
          {...form.dialog}
          footerStart={
            <Button variant="link" size="inline" onClick={() => onSwitch('login')}>
              {t('sso.usePassword')}
            </Button>
          }
        >
          <ServerUrlField {...account.bind('serverUrl')} {...form.check('serverUrl')} autoFocus />
        </FormDialog>
      )
    case 'waiting':
      return (
        <PasskeyRequest
          serverUrl={serverUrl}
          onTicket={(ticket) => setStep({ kind: 'password', ticket })}
          onError={(error) => fail(passkeyErrorText(error))}
          onCancel={toServer}
        />
      )
    case 'error':
      return <FailedDialog title={t('passkeys.signInTitle')} text={step.text} onBack={toServer} onClose={onClose} />
    case 'password':
      return (
        <PasskeyPasswordDialog
          serverUrl={serverUrl}
          ticket={step.ticket}
          onConnected={onConnected}
          onClose={onClose}
          onExpired={() => fail(t('passkeys.errors.expired'))}
          onSso={(organization) => {
            // Shares what is known before switching, so the next dialog need not ask again.
            // Without an organization its key is left out: the result is { email } and not {
            // email, organization: undefined }.
            onShared({ email: step.ticket.email, ...(organization !== undefined && { organization }) })
            onSwitch('sso')
          }}
        />
      )
  }
}

interface PasskeyPasswordDialogProps {
  serverUrl: string
  ticket: PasskeyTicket
  onConnected: () => void
  onClose: () => void
  onExpired: () => void
  /** The server requires single sign-on, with this organization if it named one. */
  onSso: (organization: string | undefined) => void
}

/** The passkey has identified the account; the password decrypts its data. */
function PasskeyPasswordDialog(props: PasskeyPasswordDialogProps) {
  const { serverUrl, ticket, onConnected, onClose, onExpired, onSso } = props
  const { email, passkeyTicket } = ticket
  const { t } = useTranslation('account')
  // The object itself marks that single sign-on is required; the organization inside may still be
  // undefined.
  const [sso, setSso] = useState<{ organization: string | undefined }>()
  const form = useForm({
    values: { password: '' },
    secrets: ['password'],
    validate: ({ password }) => errorTexts({ password: validatePasswordPresent(password) }),
    async submit({ password }) {
      try {
        await invoke('account.login', { serverUrl, email, passkeyTicket, password })
      } catch (failure) {
        // Returns instead of throwing, because the parent replaces this dialog with its error step
        // and no message is needed here.
        if (isVelmarchError(failure, 'PASSKEY_INVALID')) return onExpired()
        if (!isVelmarchError(failure, 'SSO_REQUIRED')) throw failure
        setSso({ organization: requiredOrganization(failure) })
        // Sets the form's error text, while the state set just before brings up the button that
        // leads on.
        throw new Error(t('sso.errors.teamRequired'), { cause: failure })
      }
      onConnected()
    },
  })
  return (
    <FormDialog
      open
      dismissible={false}
      onOpenChange={onClose}
      title={t('sso.unlockTitle')}
      description={t('sso.signedInAs', { email })}
      submitLabel={t('sso.unlockSubmit')}
      {...form.dialog}
      footerStart={
        sso && (
          <Button size="sm" onClick={() => onSso(sso.organization)}>
            {t('sso.signIn')}
          </Button>
        )
      }
    >
      <p className="text-muted">{t('passkeys.passwordHint')}</p>
      <PasswordField autoFocus {...form.field('password')} />
    </FormDialog>
  )
}
