/*
 * Shows a form with one name field and hands the trimmed name to the caller's onSave. The draft
 * holds the typed text, validation decides whether a submit goes through, and useSubmit runs the
 * save and supplies the busy state. The dialog closes once onSave resolves.
 */
import { useTranslation } from 'react-i18next'
import type { HelpId } from '#core-model/help/field-help'
import { useDraft } from '../../../kit/forms/draft.ts'
import { useFormValidation } from '../../../kit/forms/form-validation.ts'
import { FormDialog } from '../../../kit/forms/FormDialog.tsx'
import { useSubmit } from '../../../kit/forms/submit.ts'
import { TextField } from '../../../kit/forms/TextField.tsx'
import { type FieldError, validateName } from '../../../validation/fields.ts'
import { notifyError } from '../../../workspace/notices.ts'

interface NameDialogProps {
  title: string
  description?: string
  label: string
  help: HelpId
  proposal: string
  requiredKey?: FieldError
  failedTitle?: string
  /** Called with the trimmed name. If it rejects, the dialog stays open. */
  onSave: (name: string) => Promise<void>
  close: () => void
}

/** Asks for a name to save something under. */
export function NameDialog({
  title,
  description,
  label,
  help,
  proposal,
  requiredKey,
  failedTitle,
  onSave,
  close,
}: NameDialogProps) {
  const { t } = useTranslation(['terminal', 'forms', 'forwarding'])
  const { values, isChanged, bind } = useDraft({ name: proposal })
  const validation = useFormValidation()
  // Worked out again on each render from the current text, so a submit checks what the field
  // shows.
  const error = validateName(values.name, requiredKey)
  // The failure handler is the second argument of then, so it reports a rejected onSave but not an
  // error thrown by close. A reported failure skips close, which keeps the typed name for another
  // try.
  const { submit, isBusy } = useSubmit(true, () =>
    onSave(values.name.trim()).then(close, (failure: unknown) => notifyError(failure, failedTitle)),
  )

  return (
    <FormDialog
      open
      onOpenChange={close}
      title={title}
      description={description}
      submitLabel={t('dialog.save')}
      dirty={isChanged}
      busy={isBusy}
      onSubmit={() => validation.submit({ name: error }, ['name']) && submit()}
    >
      <TextField
        autoFocus
        required
        label={label}
        help={help}
        {...bind('name')}
        {...validation.field('name', error && t(error))}
      />
    </FormDialog>
  )
}
