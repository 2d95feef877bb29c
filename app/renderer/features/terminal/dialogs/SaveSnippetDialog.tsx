import { useTranslation } from 'react-i18next'
import { invoke } from '../../../bridge.ts'
import type { QueuedProps } from '../../../frame/registry.ts'
import { Textarea } from '../../../kit/controls/Textarea.tsx'
import { useDraft } from '../../../kit/forms/draft.ts'
import { Field } from '../../../kit/forms/Field.tsx'
import { useFormValidation } from '../../../kit/forms/form-validation.ts'
import { FormDialog } from '../../../kit/forms/FormDialog.tsx'
import { useSubmit } from '../../../kit/forms/submit.ts'
import { TextField } from '../../../kit/forms/TextField.tsx'
import { toast } from '../../../kit/layers/toast.ts'
import { newPersonalRecord } from '../../../state/entities.ts'
import { validateSnippetForm } from '../../../validation/forms.ts'
import { notifyError } from '../../../workspace/notices.ts'

const PROPOSED_WORDS = 3
const PROPOSED_LENGTH = 64

export function SaveSnippetDialog({ script, close }: QueuedProps<'saveSnippet'>) {
  const { t } = useTranslation(['terminal', 'forms', 'forwarding'])
  const proposal = script.trim().split(/\s+/, PROPOSED_WORDS).join(' ').slice(0, PROPOSED_LENGTH)
  const { values, change, isChanged, bind } = useDraft({ name: proposal, script })
  const validation = useFormValidation()
  const errors = validateSnippetForm(values)
  const { submit, isBusy } = useSubmit(true, () => save().then(close, notifyError))

  async function save(): Promise<void> {
    const name = values.name.trim()
    const snippet = { name, script: values.script, description: '', packageId: null, targetHostIds: [] }
    await invoke('entities.save', { entity: { type: 'snippet', ...(await newPersonalRecord()), ...snippet } })
    toast({ title: t('snippets.saved', { name }), variant: 'success' })
  }

  return (
    <FormDialog
      open
      onOpenChange={close}
      title={t('history.saveAsSnippet')}
      submitLabel={t('dialog.save')}
      dirty={isChanged}
      busy={isBusy}
      onSubmit={() => validation.submit(errors, ['name', 'script']) && submit()}
    >
      <TextField
        autoFocus
        required
        label={t('snippets.name')}
        help="snippet.name"
        {...bind('name')}
        {...validation.field('name', errors.name && t(errors.name))}
      />
      <Field
        required
        label={t('snippets.script')}
        htmlFor="snippet-script"
        help="snippet.script"
        {...validation.field('script', errors.script && t(errors.script))}
      >
        <Textarea
          id="snippet-script"
          rows={4}
          className="font-mono"
          value={values.script}
          onChange={({ target }) => change({ script: target.value })}
        />
      </Field>
    </FormDialog>
  )
}
