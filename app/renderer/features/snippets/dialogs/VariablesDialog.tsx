/*
 * Shows a field for each variable of a script and hands the entered values to the caller. The
 * values live in this component's state, so closing the dialog discards them.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { HelpText } from '../../../kit/display/HelpText.tsx'
import { FormDialog } from '../../../kit/forms/FormDialog.tsx'
import { useSubmit } from '../../../kit/forms/submit.ts'
import type { Snippet, SnippetValues } from '../../../workspace/snippets/sending.ts'
import { VariableFields, defaultValues } from '../../../workspace/snippets/VariableFields.tsx'

interface VariablesDialogProps {
  snippet: Snippet
  submitLabel: string
  onSubmit: (values: SnippetValues) => Promise<void>
  onClose: () => void
}

/** Asks for a script's variables before each run. The values are not stored. */
export function VariablesDialog({ snippet: { name, script }, submitLabel, onSubmit, onClose }: VariablesDialogProps) {
  const { t } = useTranslation('snippets')
  // The initializer runs on the first render alone. A different script in a dialog that stays
  // mounted would not reset the values.
  const [values, setValues] = useState(() => defaultValues(script))
  // Nothing here closes the dialog after a successful run; the caller's `onSubmit` has to do that.
  // Its promise is what `useSubmit` waits for.
  const { submit, isBusy, error } = useSubmit(true, () => onSubmit(values))
  return (
    <FormDialog
      open
      onOpenChange={onClose}
      title={t('variables.title', { name })}
      description={t('variables.description')}
      submitLabel={submitLabel}
      busy={isBusy}
      error={error}
      onSubmit={submit}
    >
      <VariableFields script={script} values={values} onChange={setValues} />
      <HelpText>{t('variables.rawHint')}</HelpText>
    </FormDialog>
  )
}
