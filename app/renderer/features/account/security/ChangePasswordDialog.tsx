/*
 * Draws the dialog for changing the account password and runs the change. The draft holds the
 * three typed values, each render derives the field errors from them, and the form starts the
 * submission only once those errors let it through. The submission first reads whether a recovery
 * kit is on, then changes the password, and then tells the parent, refreshes the cached recovery
 * status, shows a toast and closes.
 */
import { useQueryClient } from '@tanstack/react-query'
import { useTranslation } from 'react-i18next'
import { invoke } from '../../../bridge.ts'
import { useDraft } from '../../../kit/forms/draft.ts'
import { useFormValidation } from '../../../kit/forms/form-validation.ts'
import { FormDialog } from '../../../kit/forms/FormDialog.tsx'
import { useSubmit } from '../../../kit/forms/submit.ts'
import { toast } from '../../../kit/layers/toast.ts'
import { errorText } from '../../../validation/error-text.ts'
import {
  errorIf,
  validateNewPassword,
  validatePasswordConfirm,
  validatePasswordPresent,
} from '../../../validation/fields.ts'
import { ConfirmPasswordField, NewPasswordField, PasswordField } from '../signed-out/fields.tsx'
import { RECOVERY_STATUS_KEY } from './recovery/recovery-status.ts'

interface ChangePasswordDialogProps {
  onClose: () => void
  /** `hadKit`: a recovery kit was on, and the change has turned it off. */
  onChanged: (hadKit: boolean) => void
}

export function ChangePasswordDialog({ onClose, onChanged }: ChangePasswordDialogProps) {
  const { t } = useTranslation('account')
  const client = useQueryClient()
  const form = useFormValidation()
  const { values, isChanged, bind } = useDraft({ current: '', next: '', confirmation: '' })
  const { current, next, confirmation } = values
  // Computed anew on each render, so editing one field also updates the errors that depend on it.
  // The unchanged check runs only if the new password passes its own rules, and it skips an empty
  // current password, which has an error of its own.
  const errors = {
    current: errorText(validatePasswordPresent(current)),
    next: errorText(
      validateNewPassword(next) ?? errorIf(current !== '' && next === current, 'forms:errors.passwordUnchanged'),
    ),
    confirmation: errorText(validatePasswordConfirm(next, confirmation)),
  }
  const { submit, isBusy, error } = useSubmit(true, async () => {
    // This has to be read before the change: by then the kit is off, and the answer would be false
    // for everyone.
    const hadKit = await invoke('recovery.status').then(
      ({ enabled }) => enabled,
      // If this cannot be found out, the password can be changed all the same.
      () => false,
    )
    // If this rejects, nothing below runs, so the dialog stays open with what was typed.
    await invoke('account.changePassword', { oldPassword: current, newPassword: next })
    onChanged(hadKit)
    // Not awaited, because the dialog can close without the fresh status.
    void client.invalidateQueries({ queryKey: RECOVERY_STATUS_KEY })
    toast({ title: t('security.changed'), variant: 'success' })
    onClose()
  })
  return (
    <FormDialog
      open
      title={t('security.changePassword')}
      description={t('security.changePasswordHint')}
      submitLabel={t('security.changePasswordSubmit')}
      busy={isBusy}
      error={error}
      dirty={isChanged}
      onSubmit={() => form.submit(errors, ['current', 'next', 'confirmation']) && submit()}
      onOpenChange={onClose}
    >
      <PasswordField
        autoFocus
        label={t('security.oldPassword')}
        help="account.currentPassword"
        {...bind('current')}
        {...form.field('current', errors.current)}
      />
      <NewPasswordField
        label={t('security.newPassword')}
        help="security.newPassword"
        {...bind('next')}
        {...form.field('next', errors.next)}
      />
      <ConfirmPasswordField
        label={t('security.confirmPassword')}
        {...bind('confirmation')}
        {...form.field('confirmation', errors.confirmation)}
      />
    </FormDialog>
  )
}
