/*
 * Picks one of two warnings by looking the vault up in the current vault list: a missing vault
 * gets the reason for its closing, a vault that is still there gets the text for a deleted record
 * and a close button.
 */
import { useTranslation } from 'react-i18next'
import { syncReason } from '../../../format/sync-reason.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { Notice } from '../../../kit/display/Notice.tsx'
import { useVaults } from '../../../state/entities.ts'
import { useSyncState } from '../../../state/sync.ts'

interface GoneNoticeProps {
  vaultId: string
  text: 'staleDeleted' | 'staleGroupDeleted'
  onClose: () => void
}

/** Says why the record that is being edited no longer exists: somebody has deleted it, or its vault is gone. */
export function GoneNotice({ vaultId, text, onClose }: GoneNoticeProps) {
  const { t } = useTranslation(['hosts', 'account'])
  // Undefined while the vaults load, which falls through to the deleted-record text. A loaded but
  // empty list gives true.
  const isVaultGone = useVaults().data?.every(({ id }) => id !== vaultId)
  // Without a matching entry the notice has no title and uses the TEAM_ACCESS_ENDED reason.
  const closed = useSyncState()?.closedVaults?.find((vault) => vault.vaultId === vaultId)
  if (isVaultGone)
    return (
      <Notice tone="warning" title={closed && t('account:sync.closed', { vaults: closed.name })}>
        {syncReason(closed?.code ?? 'TEAM_ACCESS_ENDED')}
      </Notice>
    )
  const close = (
    <Button size="sm" onClick={onClose}>
      {t('editor.staleClose')}
    </Button>
  )
  return (
    <Notice tone="warning" title={t(`editor.${text}`)} action={close}>
      {t(`editor.${text}Save`)}
    </Notice>
  )
}
