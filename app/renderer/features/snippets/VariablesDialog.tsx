import { useTranslation } from 'react-i18next'
import { filledSnippet } from '#core-model/snippets/snippet-template'
import { CodeBlock } from '../../kit/display/CodeBlock.tsx'
import { HelpText } from '../../kit/display/HelpText.tsx'
import { useForm } from '../../kit/forms/form-state.ts'
import { FormDialog } from '../../kit/forms/FormDialog.tsx'
import type { Snippet, SnippetValues } from '../../workspace/snippets/sending.ts'
import { VariableFields, defaultValues } from '../../workspace/snippets/VariableFields.tsx'

interface VariablesDialogProps {
  snippet: Snippet
  submitLabel: string
  /** Says where it is sent after that. */
  place?: string | undefined
  onSubmit: (values: SnippetValues) => Promise<void>
  onClose: () => void
}

/** Asks for a script's variables before each run. The values are not stored. */
export function VariablesDialog({ snippet, submitLabel, place, onSubmit, onClose }: VariablesDialogProps) {
  const { name, script } = snippet
  const { t } = useTranslation('snippets')
  const form = useForm({ values: defaultValues(script), submit: onSubmit })
  return (
    <FormDialog
      open
      onOpenChange={onClose}
      title={t('variables.title', { name })}
      description={t('variables.description')}
      submitLabel={submitLabel}
      {...form.dialog}
    >
      <VariableFields script={script} values={form.values} onChange={form.change} />
      <HelpText>{t('variables.rawHint')}</HelpText>
      <CodeBlock>{filledSnippet(script, form.values)}</CodeBlock>
      {place && <p>{place}</p>}
    </FormDialog>
  )
}
