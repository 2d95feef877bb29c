/*
 * Changes the address of the signed-in account, confirmed with the current password. The inputs
 * live in a draft, from which the errors are worked out anew on each render. Saving first passes
 * them to `form.submit`, and `submit` runs only if that agrees. The dialog closes after the server
 * has accepted the change.
 */
import { useTranslation } from 'react-i18next'
import { invoke } from '../../../bridge.ts'
import { useDraft } from '../../../kit/forms/draft.ts'
import { useFormValidation } from '../../../kit/forms/form-validation.ts'
import { FormDialog } from '../../../kit/forms/FormDialog.tsx'
import { useSubmit } from '../../../kit/forms/submit.ts'
import { TextField } from '../../../kit/forms/TextField.tsx'
import { toast } from '../../../kit/layers/toast.ts'
import { refreshAccountStatus } from '../../../state/queries.ts'
import { errorText } from '../../../validation/error-text.ts'
import { errorIf, validateEmail, validatePasswordPresent } from '../../../validation/fields.ts'

export function EditEmailDialog({ current, onClose }: { current: string; onClose: () => void }) {
  const { t } = useTranslation(['account', 'common'])
  const form = useFormValidation()
  const { values, bind, isChanged } = useDraft({ email: current, password: '' })
  // The trimmed address is both checked and sent, so the server gets exactly what was validated.
  const email = values.email.trim()
  const isSame = email.toLowerCase() === current.toLowerCase()
  const errors = {
    email: errorText(validateEmail(email) ?? errorIf(isSame, 'forms:errors.emailUnchanged')),
    password: errorText(validatePasswordPresent(values.password)),
  }
  const { submit, isBusy, error } = useSubmit(true, async () => {
    // The password is sent as typed, as blanks can belong to it. If the call fails, the steps
    // below are skipped and the dialog stays open with the input.
    await invoke('account.update', { email, password: values.password })
    refreshAccountStatus()
    toast({ title: t('profile.emailSaved'), variant: 'success' })
    onClose()
  })
  return (
    <FormDialog
      open
      onOpenChange={onClose}
      dirty={isChanged}
      title={t('profile.editEmail')}
      description={t('profile.emailHint')}
      submitLabel={t('common:actions.save')}
      onSubmit={() => form.submit(errors, ['email', 'password']) && submit()}
      busy={isBusy}
      error={error}
    >
      <TextField
        autoFocus
        label={t('profile.email')}
        help="profile.email"
        required
        type="email"
        autoComplete="username"
        spellCheck={false}
        {...bind('email')}
        {...form.field('email', errors.email)}
      />
      <TextField
        label={t('security.oldPassword')}
        help="account.currentPassword"
        required
        type="password"
        autoComplete="current-password"
        {...bind('password')}
        {...form.field('password', errors.password)}
      />
    </FormDialog>
  )
}
