/*
 * Logs in with a password and, where asked for, a second factor: a typed code or a passkey. Server
 * address and email live in the shared values of the sign-in dialogs, while password and code
 * belong to this form. Both the form's submit and the passkey's ticket go through logIn, which
 * hands a refusal to explain. That turns it into an error text and may open a further step, such
 * as the button for single sign-on.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { InvokeInput } from '#contract/ipc/invoke'
import { isVelmarchError } from '#core-model/errors'
import { invoke } from '../../../bridge.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { HelpText } from '../../../kit/display/HelpText.tsx'
import { useForm } from '../../../kit/forms/form-state.ts'
import { FormDialog } from '../../../kit/forms/FormDialog.tsx'
import { errorText } from '../../../validation/error-text.ts'
import { validatePasswordPresent } from '../../../validation/fields.ts'
import { passkeyErrorText, PasskeyRequest } from '../browser/passkeys.tsx'
import { requiredOrganization, useSsoMode } from '../browser/sso.ts'
import {
  CodeField,
  codeError,
  EmailField,
  PasswordField,
  secondFactorOf,
  ServerUrlField,
  useSecondFactor,
} from '../sign-in-fields.tsx'
import { useSharedFields, type SignInDialogProps } from './sign-in-dialog.ts'

export function LoginDialog({ shared, onShared, onClose, onConnected, onSwitch }: SignInDialogProps) {
  const { t } = useTranslation('account')
  const account = useSharedFields({ shared, onShared })
  const secondFactor = useSecondFactor()
  // Set when the account itself demands single sign-on, whatever the mode of the server. It brings
  // up the button and its hint but leaves the password fields in place.
  const [isSsoNeeded, setSsoNeeded] = useState(false)
  const [isPasskeyAsked, setPasskeyAsked] = useState(false)
  const [passkeyError, setPasskeyError] = useState<string>()
  const ssoMode = useSsoMode(shared.serverUrl)
  // In this mode the email and password fields disappear and submit is disabled, which leaves the
  // server address and the single sign-on button. With 'off' the button is hidden unless
  // isSsoNeeded is set; in other modes both ways are offered.
  const isSsoEnforced = ssoMode === 'enforced'
  const form = useForm({
    values: { password: '', code: '' },
    secrets: ['password'],
    // The code counts only while its field is shown; otherwise its entry is false instead of an
    // error text.
    validate: ({ password, code }) => ({
      ...account.errors,
      password: errorText(validatePasswordPresent(password)),
      code: secondFactor.isNeeded && codeError(code),
    }),
    submit: ({ password, code }) => logIn({ password, ...secondFactorOf(code) }),
    hasMore: account.isChanged,
  })

  // The proof is the password plus either a code or a passkey ticket; address and server are added
  // here from the shared values.
  async function logIn(proof: Omit<InvokeInput<'account.login'>, 'serverUrl' | 'email'>) {
    // The dialog shows passkeyError in preference to form.error, so an old passkey message would
    // hide the outcome of this attempt.
    setPasskeyError(undefined)
    try {
      await invoke('account.login', { ...account.values, ...proof })
    } catch (failure) {
      throw explain(failure)
    }
    onConnected()
  }

  /** Some refusals need a further step, which the dialog then offers. */
  function explain(failure: unknown): unknown {
    if (isVelmarchError(failure, 'SSO_REQUIRED')) {
      const organization = requiredOrganization(failure)
      setSsoNeeded(true)
      if (organization === undefined) return new Error(t('sso.errors.teamRequired'))
      // Passed up before the person presses the button, so that the single sign-on dialog can
      // start from this organization. Without a name the shared value stays untouched.
      onShared({ organization })
      return new Error(t('sso.teamRequiredBody', { organization }))
    }
    return isVelmarchError(failure, 'PASSKEY_INVALID')
      ? new Error(t('passkeys.errors.otherAccount'))
      : secondFactor.explain(failure)
  }

  return (
    <>
      <FormDialog
        open
        onOpenChange={onClose}
        {...form.dialog}
        error={passkeyError ?? form.error}
        title={t('login.title')}
        description={t('login.description')}
        submitLabel={t('login.submit')}
        submitDisabled={isSsoEnforced}
        footerStart={
          <Button variant="link" size="inline" onClick={() => onSwitch('recover')}>
            {t('recovery.forgot')}
          </Button>
        }
      >
        <ServerUrlField {...account.bind('serverUrl')} {...form.check('serverUrl')} />
        {(ssoMode !== 'off' || isSsoNeeded) && (
          <div className="flex flex-col items-start gap-1.5">
            <Button variant={isSsoEnforced || isSsoNeeded ? 'primary' : 'secondary'} onClick={() => onSwitch('sso')}>
              {t('sso.signIn')}
            </Button>
            <HelpText>
              {isSsoEnforced ? t('sso.enforcedHint') : t(isSsoNeeded ? 'sso.errors.teamRequired' : 'sso.hybridHint')}
            </HelpText>
          </div>
        )}
        {!isSsoEnforced && (
          <>
            <EmailField {...account.bind('email')} {...form.check('email')} />
            <PasswordField autoFocus={account.isFilled} {...form.field('password')} />
            {secondFactor.isNeeded && (
              <>
                <CodeField autoFocus {...form.field('code')} />
                <Button variant="link" size="inline" className="self-start" onClick={() => setPasskeyAsked(true)}>
                  {t('passkeys.useInstead')}
                </Button>
              </>
            )}
          </>
        )}
      </FormDialog>
      {isPasskeyAsked && (
        <PasskeyRequest
          serverUrl={account.values.serverUrl}
          onTicket={({ passkeyTicket }) => {
            // Taken down before the login starts, so a refusal appears in the form rather than
            // behind the passkey request.
            setPasskeyAsked(false)
            // The password already typed is sent again, now with the ticket. 'code' is missing
            // from the checked fields because the ticket replaces it, and an empty code field
            // would otherwise count as an error.
            form.submit(({ password }) => logIn({ password, passkeyTicket }), ['serverUrl', 'email', 'password'])
          }}
          onCancel={() => setPasskeyAsked(false)}
          onError={(failure) => {
            setPasskeyAsked(false)
            setPasskeyError(passkeyErrorText(failure))
          }}
        />
      )}
    </>
  )
}
