/*
 * Saves a script as a personal snippet, with a name proposed from its first words. The form holds
 * name and script, checks them together, and passes them to save, which stores the record and
 * shows a toast. The dialog closes only after that has succeeded, so a failed save keeps the
 * edits.
 */
import { useTranslation } from 'react-i18next'
import { invoke } from '../../../bridge.ts'
import type { QueuedProps } from '../../../frame/registry.ts'
import { Textarea } from '../../../kit/controls/Textarea.tsx'
import { Field } from '../../../kit/forms/Field.tsx'
import { useForm } from '../../../kit/forms/form-state.ts'
import { FormDialog } from '../../../kit/forms/FormDialog.tsx'
import { TextField } from '../../../kit/forms/TextField.tsx'
import { toast } from '../../../kit/layers/toast.ts'
import { newPersonalRecord } from '../../../state/entities.ts'
import { errorTexts } from '../../../validation/error-text.ts'
import { validateSnippetForm } from '../../../validation/forms.ts'

const PROPOSED_WORDS = 3
const PROPOSED_LENGTH = 64

export function SaveSnippetDialog({ script, close }: QueuedProps<'saveSnippet'>) {
  const { t } = useTranslation('terminal')
  // split drops everything after the third word: "docker compose up -d" proposes "docker compose
  // up". The cut to 64 characters matters for scripts with very long words, such as a path or an
  // encoded argument.
  const proposal = script.trim().split(/\s+/, PROPOSED_WORDS).join(' ').slice(0, PROPOSED_LENGTH)
  const form = useForm({
    values: { name: proposal, script },
    // Checks the text as it stands in the fields; the name is trimmed later, in save.
    validate: (values) => errorTexts(validateSnippetForm(values)),
    submit: (values) => save(values).then(close),
  })

  async function save(values: { name: string; script: string }): Promise<void> {
    const name = values.name.trim()
    // The script is stored exactly as typed, since its whitespace may matter. The snippet starts
    // without a description, package or target hosts.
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
      {...form.dialog}
    >
      <TextField autoFocus required label={t('snippets.name')} help="snippet.name" {...form.field('name')} />
      <Field
        required
        label={t('snippets.script')}
        htmlFor="snippet-script"
        help="snippet.script"
        {...form.check('script')}
      >
        <Textarea
          id="snippet-script"
          rows={4}
          className="font-mono"
          value={form.values.script}
          onChange={({ target }) => form.change({ script: target.value })}
        />
      </Field>
    </FormDialog>
  )
}
