import { useTranslation } from 'react-i18next'
import type { HelpId } from '#core-model/help/field-help'
import { invoke } from '../../../bridge.ts'
import type { QueuedProps } from '../../../frame/registry.ts'
import { useDraft } from '../../../kit/forms/draft.ts'
import { useFormValidation } from '../../../kit/forms/form-validation.ts'
import { FormDialog } from '../../../kit/forms/FormDialog.tsx'
import { useSubmit } from '../../../kit/forms/submit.ts'
import { TextField } from '../../../kit/forms/TextField.tsx'
import { toast } from '../../../kit/layers/toast.ts'
import { newPersonalRecord } from '../../../state/entities.ts'
import { type FieldError, validateName } from '../../../validation/fields.ts'
import { notifyError } from '../../../workspace/notices.ts'
import { findTab } from '../../../workspace/tabs-store.ts'
import { saveAllAsTemplate, saveTemplate } from '../../../workspace/templates.ts'

export function SaveTemplateDialog({ tabId, close }: QueuedProps<'saveTemplate'>) {
  const { t } = useTranslation('terminal')

  async function save(name: string): Promise<void> {
    await (tabId ? saveTemplate(tabId, name) : saveAllAsTemplate(name))
    toast({ title: t('templates.saved', { name }), variant: 'success' })
  }

  return (
    <NameDialog
      title={t(tabId ? 'templates.saveTab' : 'templates.saveAll')}
      label={t('templates.name')}
      help="workspace.name"
      proposal={findTab(tabId)?.title ?? ''}
      requiredKey="forms:errors.templateNameRequired"
      failedTitle={t('templates.saveFailed')}
      onSave={save}
      close={close}
    />
  )
}

/** The pane stays a quick connection. */
export function SaveHostDialog({ target: { username, address, port }, close }: QueuedProps<'saveHost'>) {
  const { t } = useTranslation('terminal')

  async function save(label: string): Promise<void> {
    const config = { ...(port !== 22 && { sshPort: port }), ...(username && { username }) }
    const host = { label, address, parentGroupId: null, tagIds: [], notes: '', config }
    await invoke('entities.save', { entity: { type: 'host', ...(await newPersonalRecord()), ...host } })
    toast({ title: t('saveHost.saved', { label }), variant: 'success' })
  }

  return (
    <NameDialog
      title={t('saveHost.title')}
      description={t('saveHost.description', { target: `${username && `${username}@`}${address}:${port}` })}
      label={t('saveHost.label')}
      help="hostSave.label"
      proposal={address}
      onSave={save}
      close={close}
    />
  )
}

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
  const error = validateName(values.name, requiredKey)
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
