/*
 * Changes the display name of the signed-in account. The draft starts with the current name, its
 * error is worked out on each render, and the request is sent only if `form.submit` lets it pass.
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
import { validateName } from '../../../validation/fields.ts'

export function EditNameDialog({ current, onClose }: { current: string; onClose: () => void }) {
  const { t } = useTranslation(['account', 'common'])
  const form = useFormValidation()
  const { values, bind, isChanged } = useDraft({ name: current })
  // The message key is passed along because this form words a missing name in its own way.
  const errors = { name: errorText(validateName(values.name, 'forms:errors.displayNameRequired')) }
  const { submit, isBusy, error } = useSubmit(true, async () => {
    // Trimmed only on sending, so blanks stay in the field while the person types. A failure ends
    // the function here: no refresh, no success message, and the dialog remains open.
    await invoke('account.update', { name: values.name.trim() })
    refreshAccountStatus()
    toast({ title: t('profile.nameSaved'), variant: 'success' })
    onClose()
  })
  return (
    <FormDialog
      open
      onOpenChange={onClose}
      dirty={isChanged}
      title={t('profile.editName')}
      submitLabel={t('common:actions.save')}
      onSubmit={() => form.submit(errors, ['name']) && submit()}
      busy={isBusy}
      error={error}
    >
      <TextField
        autoFocus
        label={t('profile.name')}
        help="profile.name"
        required
        autoComplete="name"
        {...bind('name')}
        {...form.field('name', errors.name)}
      />
    </FormDialog>
  )
}
