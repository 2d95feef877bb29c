/*
 * Picks one of three views from the folder sync status. No status renders nothing, an enabled sync
 * renders the card, and otherwise a row opens the setup dialog.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Group } from '../../../kit/forms/Group.tsx'
import { NavRow } from '../../../kit/forms/NavRow.tsx'
import { useFolderSyncStatus } from '../../../state/sync.ts'
import { FolderSyncCard } from './FolderSyncCard.tsx'
import { SetupDialog } from './SetupDialog.tsx'

/** Offers to sync without an account, or shows the state of that sync. */
export function FolderSyncSection() {
  const { t } = useTranslation('account')
  const status = useFolderSyncStatus()
  // The dialog is mounted just while this is true, so reopening it starts with an empty draft and
  // no chosen folder.
  const [isOpen, setOpen] = useState(false)
  if (!status) return null
  if (status.enabled) return <FolderSyncCard status={status} />
  return (
    <Group title={t('folder.title')} description={t('folder.hint')}>
      <NavRow label={t('folder.open')} description={t('folder.openHint')} onSelect={() => setOpen(true)} />
      {isOpen && <SetupDialog onClose={() => setOpen(false)} />}
    </Group>
  )
}
