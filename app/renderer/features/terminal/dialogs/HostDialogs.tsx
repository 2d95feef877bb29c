import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { invoke } from '../../../bridge.ts'
import type { QueuedProps } from '../../../frame/registry.ts'
import { Field } from '../../../kit/forms/Field.tsx'
import { useFormValidation } from '../../../kit/forms/form-validation.ts'
import { FormDialog } from '../../../kit/forms/FormDialog.tsx'
import { Input } from '../../../kit/controls/Input.tsx'
import { toast } from '../../../kit/layers/toast.ts'
import { newPersonalRecord } from '../../../state/entities.ts'
import { validateName } from '../../../validation/fields.ts'
import type { DialogOf } from '../../../workspace/dialogs.ts'
import { notifyError, notifyPaneLimit } from '../../../workspace/notices.ts'
import { Question } from './Question.tsx'

export function TelnetWarningDialog({ hostId, label, proceed, close }: QueuedProps<'telnetWarning'>) {
  const { t } = useTranslation('terminal')
  // A warning that could not be remembered only comes again.
  const confirm = () => invoke('telnet.setWarned', { hostId }).catch(notifyError).then(proceed).catch(notifyPaneLimit)
  return (
    <Question
      title={t('telnetWarning.title', { label })}
      description={t('telnetWarning.description')}
      confirmLabel={t('telnetWarning.confirm')}
      onConfirm={() => void confirm()}
      close={close}
    />
  )
}

/** The pane goes on as the quick connection that it is. */
export function SaveHostDialog({ target, close }: QueuedProps<'saveHost'>) {
  const { t } = useTranslation(['terminal', 'forms', 'forwarding'])
  const { username, address, port } = target
  const [label, setLabel] = useState(address)
  const [isBusy, setBusy] = useState(false)
  const validation = useFormValidation()
  const error = validateName(label)

  async function save(): Promise<void> {
    if (!validation.submit({ label: error }, ['label'])) return
    setBusy(true)
    try {
      await saveHost(label.trim(), target)
      toast({ title: t('saveHost.saved', { label: label.trim() }), variant: 'success' })
      close()
    } catch (failure) {
      notifyError(failure)
      setBusy(false)
    }
  }

  return (
    <FormDialog
      open
      onOpenChange={close}
      title={t('saveHost.title')}
      description={t('saveHost.description', { target: `${username && `${username}@`}${address}:${port}` })}
      submitLabel={t('dialog.save')}
      dirty={label !== address}
      busy={isBusy}
      onSubmit={save}
    >
      <Field
        label={t('saveHost.label')}
        htmlFor="save-host-label"
        help="hostSave.label"
        required
        {...validation.field('label', error && t(error))}
      >
        <Input id="save-host-label" autoFocus value={label} onChange={(event) => setLabel(event.target.value)} />
      </Field>
    </FormDialog>
  )
}

async function saveHost(label: string, { username, address, port }: DialogOf<'saveHost'>['target']): Promise<void> {
  await invoke('entities.save', {
    entity: {
      ...(await newPersonalRecord()),
      type: 'host',
      label,
      address,
      parentGroupId: null,
      tagIds: [],
      notes: '',
      config: { ...(port !== 22 && { sshPort: port }), ...(username && { username }) },
    },
  })
}
