import { useTranslation } from 'react-i18next'
import { invoke } from '../../../bridge.ts'
import { useDraft } from '../../../kit/forms/draft.ts'
import { useFormValidation } from '../../../kit/forms/form-validation.ts'
import { FormDialog } from '../../../kit/forms/FormDialog.tsx'
import { useSubmit } from '../../../kit/forms/submit.ts'
import { refreshAccountStatus } from '../../../state/queries.ts'
import { errorText } from '../../../validation/error-text.ts'
import { validatePasswordPresent } from '../../../validation/fields.ts'
import { type ConfirmationProps, useConfirmedActions } from '../confirmed-actions.tsx'
import { useSecondFactor } from '../second-factor.ts'
import { CodeField, PasswordField } from '../signed-out/fields.tsx'

/** For what needs the account's keys. They are here only once the password was typed since the application started. */
export const useAccountKeys = () => useConfirmedActions('LOCKED', UnlockDialog)

export function UnlockDialog({ onConfirmed, onClose }: ConfirmationProps) {
  const { t } = useTranslation('account')
  const form = useFormValidation()
  const { values, bind, isChanged } = useDraft({ password: '' })
  const secondFactor = useSecondFactor(form)
  const errors = {
    password: errorText(validatePasswordPresent(values.password)),
    code: secondFactor.error,
  }
  const { submit, isBusy, error } = useSubmit(true, async () => {
    try {
      await invoke('account.unlock', { ...values, ...secondFactor.proof })
    } catch (failure) {
      throw secondFactor.explain(failure)
    }
    refreshAccountStatus()
    await onConfirmed()
  })
  return (
    <FormDialog
      open
      onOpenChange={onClose}
      dirty={isChanged || secondFactor.isChanged}
      title={t('sso.unlockTitle')}
      submitLabel={t('sso.unlockSubmit')}
      onSubmit={() => form.submit(errors, Object.keys(errors)) && submit()}
      busy={isBusy}
      error={error}
    >
      <PasswordField autoFocus {...bind('password')} {...form.field('password', errors.password)} />
      {secondFactor.isNeeded && <CodeField {...secondFactor.field} />}
    </FormDialog>
  )
}
