import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { isVelmarchError } from '#core-model/errors'
import { invoke } from '../../../bridge.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { HelpText } from '../../../kit/display/HelpText.tsx'
import { useDraft } from '../../../kit/forms/draft.ts'
import { useFormValidation } from '../../../kit/forms/form-validation.ts'
import { FormDialog } from '../../../kit/forms/FormDialog.tsx'
import { useSubmit } from '../../../kit/forms/submit.ts'
import { errorText } from '../../../validation/error-text.ts'
import { validatePasswordPresent } from '../../../validation/fields.ts'
import { passkeyErrorText, PasskeyRequest } from '../browser/passkeys.tsx'
import { requiredOrganization, useSsoMode } from '../browser/sso.ts'
import { useSecondFactor, CodeField, EmailField, PasswordField, ServerUrlField } from '../sign-in-fields.tsx'
import { useSharedFields, type SignInDialogProps } from './sign-in-dialog.ts'

export function LoginDialog({ shared, onShared, onClose, onConnected, onSwitch }: SignInDialogProps) {
  const { t } = useTranslation('account')
  const form = useFormValidation()
  const account = useSharedFields({ shared, onShared }, form)
  const { values, bind, isChanged } = useDraft({ password: '' })
  const secondFactor = useSecondFactor(form)
  const [isSsoNeeded, setSsoNeeded] = useState(false)
  const [isPasskeyAsked, setPasskeyAsked] = useState(false)
  const [passkeyError, setPasskeyError] = useState<string>()
  const ssoMode = useSsoMode(shared.serverUrl)
  const isSsoEnforced = ssoMode === 'enforced'
  const errors = {
    ...account.errors,
    password: errorText(validatePasswordPresent(values.password)),
    code: secondFactor.error,
  }

  const { submit, isBusy, error } = useSubmit(true, async (passkeyTicket?: string) => {
    try {
      await invoke('account.login', {
        ...account.values,
        ...values,
        ...(passkeyTicket === undefined ? secondFactor.proof : { passkeyTicket }),
      })
    } catch (failure) {
      throw explain(failure)
    }
    onConnected()
  })

  /** Some refusals need a further step, which the dialog then offers. */
  function explain(failure: unknown): unknown {
    if (isVelmarchError(failure, 'SSO_REQUIRED')) {
      const organization = requiredOrganization(failure)
      setSsoNeeded(true)
      if (organization === undefined) return new Error(t('sso.errors.teamRequired'))
      onShared({ organization })
      return new Error(t('sso.teamRequiredBody', { organization }))
    }
    return isVelmarchError(failure, 'PASSKEY_INVALID')
      ? new Error(t('passkeys.errors.otherAccount'))
      : secondFactor.explain(failure)
  }

  function logIn(passkeyTicket?: string) {
    setPasskeyError(undefined)
    const checked = ['serverUrl', 'email', 'password', ...(passkeyTicket === undefined ? ['code'] : [])]
    if (form.submit(errors, checked)) submit(passkeyTicket)
  }

  return (
    <>
      <FormDialog
        open
        onOpenChange={onClose}
        dirty={isChanged || secondFactor.isChanged || account.isChanged}
        title={t('login.title')}
        description={t('login.description')}
        submitLabel={t('login.submit')}
        submitDisabled={isSsoEnforced}
        onSubmit={() => logIn()}
        busy={isBusy}
        error={passkeyError ?? error}
        footerStart={
          <Button variant="link" size="inline" onClick={() => onSwitch('recover')}>
            {t('recovery.forgot')}
          </Button>
        }
      >
        <ServerUrlField {...account.bind('serverUrl')} />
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
            <EmailField {...account.bind('email')} />
            <PasswordField
              autoFocus={account.isFilled}
              {...bind('password')}
              {...form.field('password', errors.password)}
            />
            {secondFactor.isNeeded && (
              <>
                <CodeField {...secondFactor.field} />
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
            setPasskeyAsked(false)
            logIn(passkeyTicket)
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
