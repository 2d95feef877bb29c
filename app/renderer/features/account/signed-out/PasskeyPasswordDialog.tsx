/*
 * Completes a passkey sign-in by asking for the password and sending it with the ticket to
 * account.login. Address and ticket come from the passkey step and cannot be edited here. The
 * draft holds the password, form validation gates the submit, and useSubmit runs the call and
 * supplies the busy and error state. Success, an unusable ticket and single sign-on each leave
 * through their own callback.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { isVelmarchError } from '#core-model/errors'
import { invoke } from '../../../bridge.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { useDraft } from '../../../kit/forms/draft.ts'
import { useFormValidation } from '../../../kit/forms/form-validation.ts'
import { FormDialog } from '../../../kit/forms/FormDialog.tsx'
import { useSubmit } from '../../../kit/forms/submit.ts'
import { errorText } from '../../../validation/error-text.ts'
import { validatePasswordPresent } from '../../../validation/fields.ts'
import type { PasskeyTicket } from '../browser/passkey.ts'
import { requiredOrganization } from '../browser/sso.ts'
import { PasswordField } from './fields.tsx'

interface PasskeyPasswordDialogProps {
  serverUrl: string
  ticket: PasskeyTicket
  onConnected: () => void
  onClose: () => void
  /**
   * Called when the server rejects the ticket, so the parent has to obtain a new one.
   */
  onExpired: () => void
  /** The server requires single sign-on, with this organization if it named one. */
  onSso: (organization: string | undefined) => void
}

/** The passkey has identified the account; the password decrypts its data. */
export function PasskeyPasswordDialog(props: PasskeyPasswordDialogProps) {
  const { serverUrl, ticket, onConnected, onClose, onExpired, onSso } = props
  const { email, passkeyTicket } = ticket
  const { t } = useTranslation('account')
  const form = useFormValidation()
  const { values, bind } = useDraft({ password: '' })
  // Stays undefined until the server demands single sign-on. The wrapping object tells "required,
  // but no organization named" apart from "not required".
  const [sso, setSso] = useState<{ organization: string | undefined }>()
  const errors = { password: errorText(validatePasswordPresent(values.password)) }
  const { submit, isBusy, error } = useSubmit(true, async () => {
    try {
      await invoke('account.login', { serverUrl, email, passkeyTicket, ...values })
    } catch (failure) {
      // Another password cannot mend a rejected ticket, so this leaves through the parent instead
      // of showing an error. The return also skips onConnected.
      if (isVelmarchError(failure, 'PASSKEY_INVALID')) return onExpired()
      if (!isVelmarchError(failure, 'SSO_REQUIRED')) throw failure
      setSso({ organization: requiredOrganization(failure) })
      // Thrown so that the form shows the reason next to the button which setSso has just brought
      // up.
      throw new Error(t('sso.errors.teamRequired'), { cause: failure })
    }
    onConnected()
  })
  return (
    <FormDialog
      open
      dismissible={false}
      onOpenChange={onClose}
      title={t('sso.unlockTitle')}
      description={t('sso.signedInAs', { email })}
      submitLabel={t('sso.unlockSubmit')}
      onSubmit={() => form.submit(errors, ['password']) && submit()}
      busy={isBusy}
      error={error}
      footerStart={
        sso && (
          <Button size="sm" onClick={() => onSso(sso.organization)}>
            {t('sso.signIn')}
          </Button>
        )
      }
    >
      <p className="text-muted">{t('passkeys.passwordHint')}</p>
      <PasswordField autoFocus {...bind('password')} {...form.field('password', errors.password)} />
    </FormDialog>
  )
}
