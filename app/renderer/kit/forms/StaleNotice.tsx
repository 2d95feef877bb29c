/*
 * Warns in an open editor when saving meets a record that has since changed or gone. `useNewest`
 * decides the path: null leads to `GoneNotice`, undefined shows nothing, and a record is merged
 * with the opened and the edited version to see whether they conflict. `GoneNotice` then tells a
 * lost vault from a deleted record.
 */
import { useTranslation } from 'react-i18next'
import type { EntityInput, OpenedEntity } from '#contract/ipc/views/entities'
import { mergeContent } from '#core-model/records/merge-fields'
import { syncReason } from '../../format/sync-reason.ts'
import { useNewest, useVaults } from '../../state/entities.ts'
import { useSyncState } from '../../state/sync.ts'
import { Button } from '../controls/Button.tsx'
import { Notice } from '../display/Notice.tsx'
import { useRequestClose } from '../layers/Dialog.tsx'

export interface StaleNoticeProps {
  opened: OpenedEntity
  edited: EntityInput
}

/** Says what saving does, if the edited record has changed or gone since the form was opened. */
export function StaleNotice({ opened, edited }: StaleNoticeProps) {
  const { t } = useTranslation('forms')
  const newest = useNewest(opened)
  if (newest === null) return <GoneNotice {...opened} />
  // Changes of other fields are kept, and need no notice.
  if (!newest || !mergeContent(opened, newest, edited).hasConflict) return null
  return (
    <Notice tone="warning" title={t('stale.changed')}>
      {t('stale.changedSave')}
    </Notice>
  )
}

/** Somebody has deleted the record, or its vault is gone. */
function GoneNotice({ vaultId, type }: OpenedEntity) {
  const { t } = useTranslation(['forms', 'account'])
  const close = useRequestClose()
  // Undefined until the vaults have loaded, which counts as not gone. An empty list gives true, so
  // a person without vaults gets the notice about the vault.
  const isVaultGone = useVaults().data?.every(({ id }) => id !== vaultId)
  // Without an entry here the notice has no title, and its text falls back to the reason
  // `TEAM_ACCESS_ENDED`.
  const closed = useSyncState()?.closedVaults?.find((vault) => vault.vaultId === vaultId)
  if (isVaultGone)
    return (
      <Notice tone="warning" title={closed && t('account:sync.closed', { vaults: closed.name })}>
        {syncReason(closed?.code ?? 'TEAM_ACCESS_ENDED')}
      </Notice>
    )
  // An identity gets the `item` title, but the `host` text in the body below.
  const what = type === 'host' || type === 'group' ? type : 'item'
  return (
    <Notice
      tone="warning"
      title={t(`stale.deleted.${what}`)}
      action={
        <Button size="sm" onClick={() => close()}>
          {t('stale.close')}
        </Button>
      }
    >
      {t(`stale.deletedSave.${type === 'identity' ? 'host' : what}`)}
    </Notice>
  )
}
