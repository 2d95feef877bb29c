/*
 * Registers a new account from a server, an address, a name and a password. The first two live in
 * the parent's shared state, the others in a local draft, and one validation object covers both. A
 * submit checks all the errors first, then calls the server, and reports `onConnected` only if
 * that call succeeds.
 */
import { useTranslation } from 'react-i18next'
import { invoke } from '../../../bridge.ts'
import { useDraft } from '../../../kit/forms/draft.ts'
import { useFormValidation } from '../../../kit/forms/form-validation.ts'
import { FormDialog } from '../../../kit/forms/FormDialog.tsx'
import { useSubmit } from '../../../kit/forms/submit.ts'
import { errorText } from '../../../validation/error-text.ts'
import { validateName, validateNewPassword, validatePasswordConfirm } from '../../../validation/fields.ts'
import { ConfirmPasswordField, DisplayNameField, EmailField, NewPasswordField, ServerUrlField } from './fields.tsx'
import { useSharedFields } from './shared-fields.ts'
import type { SignInDialogProps } from './sign-in-dialog.ts'

export function SignupDialog({ shared, onShared, onClose, onConnected }: SignInDialogProps) {
  const { t } = useTranslation('account')
  const form = useFormValidation()
  // Receives `form` so that the shared fields register with the same validation as the local ones.
  const account = useSharedFields({ shared, onShared }, form)
  const { values, bind, isChanged } = useDraft({ name: '', password: '', repeated: '' })
  const { name, password, repeated } = values
  // Rebuilt on each render from the current values. The keys must match the names given to
  // `form.field`, since their list also goes to `form.submit`.
  const errors = {
    ...account.errors,
    name: errorText(validateName(name, 'forms:errors.displayNameRequired')),
    password: errorText(validateNewPassword(password)),
    repeated: errorText(validatePasswordConfirm(password, repeated)),
  }
  const { submit, isBusy, error } = useSubmit(true, async () => {
    // The repeated password stays here; it serves the comparison only. The name is trimmed, the
    // password sent as typed.
    await invoke('account.signup', { ...account.values, name: name.trim(), password })
    onConnected()
  })
  return (
    <FormDialog
      open
      onOpenChange={onClose}
      dirty={isChanged || account.isChanged}
      title={t('signup.title')}
      description={t('signup.description')}
      submitLabel={t('signup.submit')}
      onSubmit={() => form.submit(errors, Object.keys(errors)) && submit()}
      busy={isBusy}
      error={error}
    >
      <ServerUrlField {...account.bind('serverUrl')} />
      <EmailField {...account.bind('email')} />
      <DisplayNameField autoFocus={account.isFilled} {...bind('name')} {...form.field('name', errors.name)} />
      <NewPasswordField {...bind('password')} {...form.field('password', errors.password)} />
      <ConfirmPasswordField {...bind('repeated')} {...form.field('repeated', errors.repeated)} />
    </FormDialog>
  )
}
