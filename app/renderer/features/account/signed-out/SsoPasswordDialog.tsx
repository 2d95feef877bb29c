/*
 * Finishes a browser sign-in by asking for the password. The ticket settles whether this is a
 * login or a new account, and with that the fields, checks and call. Local values, validation and
 * second factor meet in one submit, which calls the server only when the errors allow it.
 */
import { useTranslation } from 'react-i18next'
import { invoke } from '../../../bridge.ts'
import { useDraft } from '../../../kit/forms/draft.ts'
import { useFormValidation } from '../../../kit/forms/form-validation.ts'
import { FormDialog } from '../../../kit/forms/FormDialog.tsx'
import { useSubmit } from '../../../kit/forms/submit.ts'
import { errorText } from '../../../validation/error-text.ts'
import {
  validateName,
  validateNewPassword,
  validatePasswordConfirm,
  validatePasswordPresent,
} from '../../../validation/fields.ts'
import { type SsoTicket, ssoErrorText } from '../browser/sso.ts'
import { useSecondFactor } from '../second-factor.ts'
import { CodeField, ConfirmPasswordField, DisplayNameField, NewPasswordField, PasswordField } from './fields.tsx'

interface SsoPasswordDialogProps {
  serverUrl: string
  ticket: SsoTicket
  onConnected: () => void
  onCancel: () => void
}

/**
 * The identity provider has identified the person. The data needs a password: the account's, or a new one for a new
 * account.
 */
export function SsoPasswordDialog({ serverUrl, ticket, onConnected, onCancel }: SsoPasswordDialogProps) {
  const { t } = useTranslation('account')
  const { ssoTicket, email, accountExists } = ticket
  const isNew = !accountExists
  const form = useFormValidation()
  // The name starts with the ticket's suggestion and stays editable, unlike the email address,
  // which is sent as the ticket gives it.
  const { values, bind } = useDraft({ name: ticket.name, password: '', repeated: '' })
  // Shares `form`, so the code field is validated together with the others.
  const secondFactor = useSecondFactor(form)
  const { name, password, repeated } = values
  // False stands for a field that is not shown, so an existing account is not held up by an empty
  // repeated password.
  const errors = {
    name: isNew && errorText(validateName(name)),
    password: errorText(isNew ? validateNewPassword(password) : validatePasswordPresent(password)),
    repeated: isNew && errorText(validatePasswordConfirm(password, repeated)),
    code: secondFactor.error,
  }
  const { submit, isBusy, error } = useSubmit(true, async () => {
    const input = { serverUrl, ssoTicket, email, password }
    try {
      // The second factor's proof goes with a login only.
      await (isNew
        ? invoke('auth.sso.signup', { ...input, name: name.trim() })
        : invoke('auth.sso.login', { ...input, ...secondFactor.proof }))
    } catch (failure) {
      // Rethrown as readable text, with the original as its cause; `onConnected` is then skipped.
      throw new Error(ssoErrorText(secondFactor.explain(failure)), { cause: failure })
    }
    onConnected()
  })
  // A component held in a variable needs a capital letter to work as a JSX tag.
  const Password = isNew ? NewPasswordField : PasswordField
  return (
    <FormDialog
      open
      dismissible={false}
      onOpenChange={onCancel}
      title={t(isNew ? 'sso.createTitle' : 'sso.unlockTitle')}
      description={t('sso.signedInAs', { email })}
      submitLabel={t(isNew ? 'sso.createSubmit' : 'sso.unlockSubmit')}
      onSubmit={() => form.submit(errors, Object.keys(errors)) && submit()}
      busy={isBusy}
      error={error}
    >
      <p className="text-muted">{t('sso.encryptionHint')}</p>
      {isNew && <DisplayNameField {...bind('name')} {...form.field('name', errors.name)} />}
      <Password
        autoFocus
        label={t('sso.encryptionPassword')}
        help="account.ssoEncryptionPassword"
        {...bind('password')}
        {...form.field('password', errors.password)}
      />
      {isNew && <ConfirmPasswordField {...bind('repeated')} {...form.field('repeated', errors.repeated)} />}
      {secondFactor.isNeeded && <CodeField {...secondFactor.field} />}
    </FormDialog>
  )
}
