/*
 * Asks for a new name of a saved key and stores it. The typed text is validated on each render,
 * and the save runs only if the form accepts the result.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { useFormValidation } from '../../../kit/forms/form-validation.ts'
import { FormDialog } from '../../../kit/forms/FormDialog.tsx'
import { useSubmit } from '../../../kit/forms/submit.ts'
import { TextField } from '../../../kit/forms/TextField.tsx'
import { toast } from '../../../kit/layers/toast.ts'
import { updateEntity } from '../../../state/entities.ts'
import { errorText } from '../../../validation/error-text.ts'
import { validateName } from '../../../validation/fields.ts'
import type { KeyDialogProps } from '../dialog-props.ts'

export function RenameKeyDialog({ keyRow, onClose }: KeyDialogProps) {
  const { t } = useTranslation('keychain')
  const form = useFormValidation()
  // Takes the label once, when the dialog mounts, so a later change of the record does not
  // overwrite what is being typed.
  const [text, setText] = useState(keyRow.label)
  const errors = { label: errorText(validateName(text)) }
  const { submit, isBusy, error } = useSubmit(true, async () => {
    const label = text.trim()
    // The change is applied to the newest record, not to the row the dialog was opened with, so
    // other fields changed meanwhile are kept. If this fails, neither the success toast nor the
    // closing is reached.
    await updateEntity(keyRow, (newest) => ({ ...newest, label }))
    toast({ title: t('rename.done', { label }), variant: 'success' })
    onClose()
  })
  return (
    <FormDialog
      open
      onOpenChange={onClose}
      title={t('rename.title')}
      submitLabel={t('rename.save')}
      onSubmit={() => form.submit(errors, ['label']) && submit()}
      busy={isBusy}
      error={error}
    >
      <TextField
        label={t('rename.label')}
        help="key.rename"
        required
        value={text}
        onValueChange={setText}
        {...form.field('label', errors.label)}
      />
    </FormDialog>
  )
}
