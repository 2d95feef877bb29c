/*
 * Chooses one placeholder for an empty host list by testing the causes in a fixed order: a load
 * error, a search or tag filter without matches, an empty folder, and last an empty top level. The
 * first match returns, so a later case can rely on the earlier ones being ruled out. The buttons
 * act through the screen object or the list operations.
 */
import { useTranslation } from 'react-i18next'
import { messageOf } from '#core-model/errors'
import { openAccountPage } from '../../../frame/navigation.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { EmptyState } from '../../../kit/display/EmptyState.tsx'
import { FolderIcon, HostsIcon, PlusIcon, SearchIcon, WarningIcon } from '../../../kit/icons.tsx'
import { useSyncState } from '../../../state/sync.ts'
import { refreshLists } from '../organize/operations.ts'
import { importHosts, newHost } from './actions.ts'
import type { Screen } from './screen.ts'

/** Explains why the list is empty, and offers what to do about it. */
export function EmptyBody({ screen }: { screen: Screen }) {
  const { t } = useTranslation(['hosts', 'account', 'notifications'])
  const teamsAttention = useSyncState()?.teamsAttention
  const { error, result } = screen
  // Tested first, since after a failed load the result says nothing about what exists.
  if (error)
    return (
      <EmptyState
        icon={<WarningIcon />}
        title={t('empty.failedTitle')}
        description={messageOf(error)}
        action={<Button onClick={refreshLists}>{t('select.refresh')}</Button>}
      />
    )
  // Query and tags are cleared together, so that neither keeps narrowing the list.
  if (result.flat)
    return (
      <EmptyState
        icon={<SearchIcon />}
        title={t('empty.searchTitle')}
        description={t('empty.searchDescription')}
        action={<Button onClick={() => screen.set({ query: '', tagIds: [] })}>{t('empty.clear')}</Button>}
      />
    )

  const addHost = (
    <Button variant="primary" onClick={() => newHost(screen)}>
      <PlusIcon />
      {t('toolbar.newHost')}
    </Button>
  )
  // Null is the top level; a folder offers just the new host, without the import.
  if (result.currentGroupId !== null)
    return (
      <EmptyState
        icon={<FolderIcon />}
        title={t('empty.folderTitle')}
        description={t('empty.folderDescription')}
        action={addHost}
      />
    )
  // A person who has just joined a team looks for its hosts here.
  const isTeamWaiting = Boolean(teamsAttention)
  // With teams waiting, the button to their page comes before the usual ones, which stay.
  return (
    <EmptyState
      icon={<HostsIcon />}
      title={t('empty.title')}
      description={isTeamWaiting ? t('account:trust.attentionHint') : t('empty.description')}
      action={
        <>
          {isTeamWaiting && (
            <Button onClick={() => openAccountPage('teams')}>{t('notifications:actions.open-teams')}</Button>
          )}
          {addHost}
          <Button onClick={() => importHosts(screen)}>{t('toolbar.importSshConfig')}</Button>
        </>
      }
    />
  )
}
