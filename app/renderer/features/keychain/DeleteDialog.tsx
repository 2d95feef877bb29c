/*
 * Asks before keychain items are deleted and warns if something still uses them. The usage is
 * looked up for all the items at once, and the confirm button stays disabled until it has arrived.
 * On confirmation the dialog closes, the items are deleted in one call, and the caller is told
 * only if that worked.
 */
import { useTranslation } from 'react-i18next'
import { invoke } from '../../bridge.ts'
import { counted } from '../../i18n/i18n.ts'
import { type Usage, useUsage } from '../../keys/usage.ts'
import { ErrorText } from '../../kit/display/ErrorText.tsx'
import { ConfirmDialog } from '../../kit/layers/ConfirmDialog.tsx'
import { attempt, toast } from '../../kit/layers/toast.ts'
import { type KeychainItem, itemName, TAB_OF } from './items.ts'

interface DeleteDialogProps {
  /** All of the same type. */
  items: readonly KeychainItem[]
  onDeleted: () => void
  onClose: () => void
}

export function DeleteDialog({ items, onDeleted, onClose }: DeleteDialogProps) {
  const { t, i18n } = useTranslation('keychain')
  // The list must not be empty. The first item decides the tab and its texts for all of them.
  const first = items[0]!
  const tab = TAB_OF[first.type]
  const ids = items.map(({ id }) => id)
  const { usage, error } = useUsage(...ids)
  const named = { ...counted(items.length), label: itemName(first) }

  // Returns `undefined` when nothing uses the items, and the `??` below then falls back to the
  // ordinary description. With 2 groups and 3 hosts, both counts are joined into one phrase in the
  // user's language. An identity that no group uses has its own sentence, which names only the
  // number of hosts.
  function warning(users: Usage): string | undefined {
    const kinds = (['identities', 'groups', 'hosts'] as const).filter((kind) => users[kind].length > 0)
    if (kinds.length === 0) return undefined
    if (first.type === 'identity' && users.groups.length === 0)
      return t('identities.deleteInUse', { count: users.hosts.length })
    const counts = kinds.map((kind) => t(`usage.${kind}`, { count: users[kind].length }))
    const what = new Intl.ListFormat(i18n.language).format(counts)
    return t('keys.deleteInUse', { usage: t('usage.usedBy', { what }) })
  }

  async function remove() {
    // Closes before the call, so the button cannot be pressed twice. If the call fails, neither
    // `onDeleted` nor the success toast follows.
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
      description={
        (usage && warning(usage)) ?? t(items.length > 1 ? 'select.deleteMessage' : `${tab}.deleteDescription`, named)
      }
      confirmLabel={t('select.delete')}
      // Until the usage is loaded, an item in use would look unused.
      confirmDisabled={!usage}
      onConfirm={() => void remove()}
      onCancel={onClose}
    >
      {error && <ErrorText>{error.message}</ErrorText>}
    </ConfirmDialog>
  )
}
