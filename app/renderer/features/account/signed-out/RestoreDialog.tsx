/*
 * Restores an account with its server address, email and password through account.restore. The
 * first two come from the values shared by the sign-in dialogs, the password from a draft of its
 * own. Errors of both are merged into one object that gates the submit, and a failed call is shown
 * in the dialog. Success is reported through onConnected.
 */
import { useTranslation } from 'react-i18next'
import { invoke } from '../../../bridge.ts'
import { Notice } from '../../../kit/display/Notice.tsx'
import { useDraft } from '../../../kit/forms/draft.ts'
import { useFormValidation } from '../../../kit/forms/form-validation.ts'
import { FormDialog } from '../../../kit/forms/FormDialog.tsx'
import { useSubmit } from '../../../kit/forms/submit.ts'
import { errorText } from '../../../validation/error-text.ts'
import { validatePasswordPresent } from '../../../validation/fields.ts'
import { EmailField, PasswordField, ServerUrlField } from './fields.tsx'
import { useSharedFields } from './shared-fields.ts'
import type { SignInDialogProps } from './sign-in-dialog.ts'

/** Restores the account only. The person then logs in from the same page. */
export function RestoreDialog({ shared, onShared, onClose, onConnected }: SignInDialogProps) {
  const { t } = useTranslation('account')
  const form = useFormValidation()
  // The validation state is passed in here, so the two shared fields need only account.bind, while
  // the password field combines its draft and its check itself.
  const account = useSharedFields({ shared, onShared }, form)
  const { values, bind, isChanged } = useDraft({ password: '' })
  // The keys of this object are also the list of fields checked on submit, so an entry added here
  // is checked without further changes.
  const errors = { ...account.errors, password: errorText(validatePasswordPresent(values.password)) }
  const { submit, isBusy, error } = useSubmit(true, async () => {
    // Both spreads together form the input: the shared values first, then the password.
    await invoke('account.restore', { ...account.values, ...values })
    onConnected()
  })
  return (
    <FormDialog
      open
      onOpenChange={onClose}
      dirty={isChanged || account.isChanged}
      title={t('restore.title')}
      description={t('restore.description')}
      submitLabel={t('restore.submit')}
      onSubmit={() => form.submit(errors, Object.keys(errors)) && submit()}
      busy={isBusy}
      error={error}
    >
      <Notice>{t('restore.window')}</Notice>
      <ServerUrlField {...account.bind('serverUrl')} />
      <EmailField {...account.bind('email')} />
      <PasswordField autoFocus={account.isFilled} {...bind('password')} {...form.field('password', errors.password)} />
    </FormDialog>
  )
}
