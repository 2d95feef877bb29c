import { useTranslation } from 'react-i18next'
import { invoke } from '../../bridge.ts'
import { identityHosts, keyUsage } from '../../keys/usage.ts'
import { ConfirmDialog } from '../../kit/layers/ConfirmDialog.tsx'
import { attempt, toast } from '../../kit/layers/toast.ts'
import { useHosts, useIdentities } from '../../state/entities.ts'
import { type KeychainItem, itemName, TAB_OF } from './items.ts'

interface DeleteDialogProps {
  /** Of one type. */
  items: readonly KeychainItem[]
  onDeleted: () => void
  onClose: () => void
}

export function DeleteDialog({ items, onDeleted, onClose }: DeleteDialogProps) {
  const { t } = useTranslation('keychain')
  const identities = useIdentities()
  const hosts = useHosts()
  const first = items[0]!
  const tab = TAB_OF[first.type]
  const ids = items.map(({ id }) => id)
  const named = { count: items.length, label: itemName(first) }

  function warning(): string | undefined {
    if (first.type === 'certificate') return undefined
    if (first.type === 'identity') {
      const count = identityHosts(ids, hosts.data ?? []).length
      return count > 0 ? t('identities.deleteInUse', { count }) : undefined
    }
    const usage = keyUsage(ids, identities.data ?? [], hosts.data ?? [])
    const what = (['identities', 'hosts'] as const)
      .filter((kind) => usage[kind].length > 0)
      .map((kind) => t(`usage.${kind}`, { count: usage[kind].length }))
      .join(t('usage.and'))
    return what ? t('keys.deleteInUse', { usage: t('usage.usedBy', { what }) }) : undefined
  }

  async function remove() {
    onClose()
    if (!(await attempt(() => invoke('entities.delete', { ids })))) return
    onDeleted()
    toast({ title: t('select.deleted', named), variant: 'success' })
  }

  return (
    <ConfirmDialog
      open
      destructive
      title={items.length > 1 ? t('select.deleteTitle', named) : t(`${tab}.deleteTitle`)}
      description={warning() ?? t(items.length > 1 ? 'select.deleteMessage' : `${tab}.deleteDescription`, named)}
      confirmLabel={t('select.delete')}
      // Until both have come, what is in use would pass for unused.
      confirmDisabled={identities.isPending || hosts.isPending}
      onConfirm={() => void remove()}
      onCancel={onClose}
    />
  )
}
