/*
 * Holds two dialogs about hosts: a warning before a Telnet connection goes on, and a form that
 * stores a quick connection as a host. The warning is a plain Question, while the form leaves the
 * name field and the busy state to NameDialog and supplies only the save.
 */
import { useTranslation } from 'react-i18next'
import { invoke } from '../../../bridge.ts'
import type { QueuedProps } from '../../../frame/registry.ts'
import { toast } from '../../../kit/layers/toast.ts'
import { newPersonalRecord } from '../../../state/entities.ts'
import { notifyError, notifyPaneLimit } from '../../../workspace/notices.ts'
import { NameDialog } from './NameDialog.tsx'
import { Question } from './Question.tsx'

/**
 * Cancelling never calls proceed. After a yes, the first catch settles a failed save, so proceed
 * still runs, and the last catch is there for failures of proceed itself.
 */
export function TelnetWarningDialog({ hostId, label, proceed, close }: QueuedProps<'telnetWarning'>) {
  const { t } = useTranslation('terminal')
  // If this cannot be saved, the warning just shows again next time.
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

/** The pane stays a quick connection. */
export function SaveHostDialog({ target: { username, address, port }, close }: QueuedProps<'saveHost'>) {
  const { t } = useTranslation('terminal')

  async function save(label: string): Promise<void> {
    // Port 22 and a blank user name are left out: port 2222 without a user name gives just {
    // sshPort: 2222 }.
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
