import { useTranslation } from 'react-i18next'
import { counted } from '../../../i18n/i18n.ts'
import { useSubmit } from '../../../kit/forms/submit.ts'
import { ConfirmDialog } from '../../../kit/layers/ConfirmDialog.tsx'
import { openHosts } from '../../../workspace/open-hosts.ts'
import type { HostsDialogProps } from '../screen/dialog-props.ts'
import { deleteGroup, deleteHosts, idsOf } from './operations.ts'

export function ConfirmDeleteHosts({ hosts, onDeleted, onClose }: HostsDialogProps<'deleteHosts'>) {
  const { t } = useTranslation('hosts')
  const count = hosts.length
  return (
    <ConfirmDelete
      title={t('select.deleteTitle', { count })}
      description={t('select.deleteMessage', { ...counted(count), label: hosts[0]?.label })}
      remove={async () => (await deleteHosts(idsOf(hosts))) && onDeleted()}
      onClose={onClose}
    />
  )
}

export function ConfirmDeleteGroup({ group, onClose }: HostsDialogProps<'deleteGroup'>) {
  const { t } = useTranslation('hosts')
  return (
    <ConfirmDelete
      title={t('confirm.deleteGroupTitle')}
      description={t('confirm.deleteDescription', { label: group.name })}
      remove={() => deleteGroup(group)}
      onClose={onClose}
    />
  )
}

export function ConfirmConnectMany({ hosts, onClose }: HostsDialogProps<'connectMany'>) {
  const { t } = useTranslation('hosts')
  return (
    <ConfirmDialog
      open
      title={t('confirm.quickConnectGroupTitle')}
      description={t('confirm.quickConnectGroupDescription', { count: hosts.length })}
      confirmLabel={t('menu.connect')}
      onConfirm={() => {
        onClose()
        void openHosts(hosts)
      }}
      onCancel={onClose}
    />
  )
}

/** Sharing hosts with a team includes their keys and passwords, and cannot be undone. */
export function ConfirmSharing({
  count,
  vaultName,
  onConfirm,
  onClose,
}: Omit<HostsDialogProps<'confirmSharing'>, 'library'>) {
  const { t } = useTranslation('hosts')
  return (
    <ConfirmDialog
      open
      title={t('confirm.shareTitle', { vault: vaultName })}
      description={t('confirm.shareDescription', { count })}
      confirmLabel={t('confirm.share')}
      onConfirm={() => {
        onClose()
        onConfirm()
      }}
      onCancel={onClose}
    />
  )
}

interface ConfirmDeleteProps {
  title: string
  description: string
  /** Shows its own error. */
  remove: () => Promise<unknown>
  onClose: () => void
}

function ConfirmDelete({ remove, onClose, ...texts }: ConfirmDeleteProps) {
  const { t } = useTranslation('hosts')
  const { submit, isBusy } = useSubmit(true, () => remove().then(onClose))
  return (
    <ConfirmDialog
      {...texts}
      open
      destructive
      busy={isBusy}
      confirmLabel={t('select.delete')}
      onConfirm={submit}
      onCancel={onClose}
    />
  )
}
