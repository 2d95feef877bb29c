/*
 * Asks for a name and saves either a workspace template or a quick connection under it. Both
 * dialogs supply a proposal and a save function to the NameDialog at the end, which validates the
 * name, passes it on trimmed and closes after the save resolves. Saving a host takes several steps
 * that build on one another: a new record, the imported key, the jump hosts, the host itself, and
 * then the switch of the running connection to that host.
 */
import { useTranslation } from 'react-i18next'
import type { HelpId } from '#core-model/help/field-help'
import { invoke } from '../../../bridge.ts'
import type { QueuedProps } from '../../../frame/registry.ts'
import { useForm } from '../../../kit/forms/form-state.ts'
import { FormDialog } from '../../../kit/forms/FormDialog.tsx'
import { TextField } from '../../../kit/forms/TextField.tsx'
import { announceFailure, toast } from '../../../kit/layers/toast.ts'
import { newPersonalRecord } from '../../../state/entities.ts'
import { errorText } from '../../../validation/error-text.ts'
import { type FieldError, validateName } from '../../../validation/fields.ts'
import { becomeHost } from '../../../workspace/become-host.ts'
import { findTab } from '../../../workspace/tabs-store.ts'
import { saveAllAsTemplate, saveTemplate } from '../../../workspace/templates.ts'

/**
 * With a tabId it saves that tab and proposes its title. Without one it saves all tabs and the
 * field starts blank.
 */
export function SaveTemplateDialog({ tabId, close }: QueuedProps<'saveTemplate'>) {
  const { t } = useTranslation('terminal')

  async function save(name: string): Promise<void> {
    const saved = tabId ? saveTemplate(tabId, name) : saveAllAsTemplate(name)
    await saved.catch(announceFailure(t('templates.saveFailed')))
    toast({ title: t('templates.saved', { name }), variant: 'success' })
  }

  return (
    <NameDialog
      title={t(tabId ? 'templates.saveTab' : 'templates.saveAll')}
      label={t('templates.name')}
      help="workspace.name"
      proposal={findTab(tabId)?.title ?? ''}
      requiredKey="forms:errors.templateNameRequired"
      onSave={save}
      close={close}
    />
  )
}

/** Saves a quick connection with its jump hosts and its key. */
export function SaveHostDialog({ target, close }: QueuedProps<'saveHost'>) {
  const { t } = useTranslation('terminal')
  // Only the first key file is taken; further ones are ignored. The defaults let a target without
  // jump hosts or key files pass through the same steps.
  const { username, address, port, jump = [], keyFiles: [filePath] = [], legacyAlgorithms } = target

  async function save(label: string): Promise<void> {
    // Checked before anything is stored, so a refused connection leaves no key or jump hosts
    // behind.
    if (target.viaProxy || jump[0]?.viaProxy) throw new Error(t('saveHost.viaProxy'))
    const record = await newPersonalRecord()
    // The key and the jump hosts go into the vault of the new record, and both must exist before
    // the host, whose config refers to them.
    const key = filePath && (await invoke('keys.import', { filePath, vaultId: record.vaultId }))
    const hostChain = jump.length > 0 && (await invoke('hosts.saveJumpHosts', { vaultId: record.vaultId, jump }))
    // Spreading a false or undefined value adds nothing, so unused settings leave no field. Port
    // 22, user name root and nothing else gives { username: 'root' }.
    const config = {
      ...(port !== 22 && { sshPort: port }),
      ...(username && { username }),
      ...(hostChain && { hostChain }),
      ...(key && { keyId: key.id }),
      ...(legacyAlgorithms && { legacyAlgorithms }),
    }
    const host = { label, address, parentGroupId: null, tagIds: [], notes: '', config }
    await invoke('entities.save', { entity: { type: 'host', ...record, ...host } })
    // Runs last because the host must be saved before the connection can take on its id.
    await becomeHost(target, { id: record.id, label })
    toast({ title: t('saveHost.saved', { label }), variant: 'success' })
  }

  return (
    <NameDialog
      title={t('saveHost.title')}
      description={t('saveHost.description', { target: `${username && `${username}@`}${address}:${port}` })}
      label={t('saveHost.label')}
      help="hostSave.label"
      proposal={target.configName ?? address}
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
  /**
   * Handed to validateName, so that a caller can have its own message for a missing name.
   */
  requiredKey?: FieldError
  /** Called with the trimmed name. If it rejects, the dialog stays open. */
  onSave: (name: string) => Promise<void>
  close: () => void
}

/** Asks for a name to save something under. */
function NameDialog({ title, description, label, help, proposal, requiredKey, onSave, close }: NameDialogProps) {
  const { t } = useTranslation('terminal')
  const form = useForm({
    values: { name: proposal },
    validate: ({ name }) => ({ name: errorText(validateName(name, requiredKey)) }),
    // A rejected onSave skips close and passes its error on to useForm.
    submit: ({ name }) => onSave(name.trim()).then(close),
  })
  return (
    <FormDialog
      open
      onOpenChange={close}
      title={title}
      description={description}
      submitLabel={t('dialog.save')}
      {...form.dialog}
    >
      <TextField required label={label} help={help} {...form.field('name')} />
    </FormDialog>
  )
}
