/*
 * Lays out the account page for a signed-in person: notices, profile, sync, the way to the
 * sub-pages, and logging out. Navigation is left to the parent through callbacks. Logging out
 * takes two steps, first fetching what has not been sent yet, then asking for confirmation with
 * that list in view. A locked account shows a notice from which it can be unlocked.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { AccountStatus } from '#core-model/account/account-records'
import { invoke } from '../../../bridge.ts'
import { openSettingsSection } from '../../../frame/navigation.ts'
import { i18n } from '../../../i18n/i18n.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { Notice } from '../../../kit/display/Notice.tsx'
import { Group } from '../../../kit/forms/Group.tsx'
import { NavRow } from '../../../kit/forms/NavRow.tsx'
import { useSubmit } from '../../../kit/forms/submit.ts'
import { ConfirmDialog } from '../../../kit/layers/ConfirmDialog.tsx'
import { attempt } from '../../../kit/layers/toast.ts'
import { openJoinShare, useShares } from '../../../workspace/share/shares.ts'
import { MissingKitNotice } from '../security/MissingKitNotice.tsx'
import { SUB_PAGE_IDS, SUB_PAGE_TITLES, type SubPageId } from '../sub-page.ts'
import { SyncCard } from '../sync/SyncCard.tsx'
import { ProfileGroup } from './ProfileGroup.tsx'
import { UnlockDialog, useSessionEnd } from './UnlockDialog.tsx'

/**
 * `from` is undefined if the person did not come back from a sub-page; no row then claims the
 * focus.
 */
interface SignedInPageProps {
  status: AccountStatus
  /** The sub-page from which the person returns. */
  from: SubPageId | undefined
  onOpen: (id: SubPageId) => void
  onLoggedOut: () => void
}

/**
 * The two notices at the top exclude each other: the one about the recovery kit waits until the
 * account is unlocked. The row of the sub-page just left gets the focus, so someone using the
 * keyboard continues where they were.
 */
export function SignedInPage({ status, from, onOpen, onLoggedOut }: SignedInPageProps) {
  const { t } = useTranslation('account')
  return (
    <>
      {status.locked && <UnlockNotice />}
      {!status.locked && <MissingKitNotice>{t('recovery.hint')}</MissingKitNotice>}
      <ProfileGroup user={status.user} />
      <SyncCard onOpenTeams={() => onOpen('teams')} />
      <Group title={t('manage.title')}>
        {SUB_PAGE_IDS.map((id) => (
          <NavRow
            key={id}
            label={t(SUB_PAGE_TITLES[id])}
            description={t(`manage.${id}Hint`)}
            autoFocus={id === from}
            onSelect={() => onOpen(id)}
          />
        ))}
      </Group>
      <Group title={t('manage.moreTitle')}>
        <NavRow
          label={t('manage.backup')}
          description={t('manage.backupHint')}
          onSelect={() => openSettingsSection('importExport')}
        />
        <NavRow label={t('manage.joinSession')} description={t('manage.joinSessionHint')} onSelect={openJoinShare} />
      </Group>
      <div className="flex flex-wrap items-center gap-x-4 gap-y-2 border-t pt-4">
        <p className="min-w-40 flex-1 text-sm text-muted">{t('danger.logoutHint')}</p>
        <LogOutButton onLoggedOut={onLoggedOut} />
      </div>
    </>
  )
}

/**
 * The answer to `account.unsent` is what opens the question. An empty list opens it too, since
 * only undefined means closed; the notice about unsent changes is then left out.
 */
function LogOutButton({ onLoggedOut }: Pick<SignedInPageProps, 'onLoggedOut'>) {
  const { t } = useTranslation('account')
  /** The changes that logging out would lose. Undefined until the person wants to log out. */
  const [unsent, setUnsent] = useState<readonly string[]>()
  // True if this person hosts at least one share that somebody has joined. A hosted share with no
  // participants does not count, nor does one joined as a guest.
  const isWatched = useShares(({ shares }) =>
    Object.values(shares).some(({ role, participants }) => role === 'host' && participants.length > 0),
  )
  // If this request fails, the list stays undefined and the question does not open, so nobody logs
  // out without having been told what would be lost.
  const asking = useSubmit(true, () => attempt(async () => setUnsent(await invoke('account.unsent'))))
  const { submit, isBusy } = useSubmit(true, () =>
    attempt(async () => {
      // Has to succeed first. After a failure the question stays open, and the parent is not told
      // of a log-out that did not happen.
      await invoke('account.logout')
      // Closes the question before the parent reacts, which may remove this button altogether.
      setUnsent(undefined)
      onLoggedOut()
    }),
  )
  return (
    <>
      <Button variant="caution" busy={asking.isBusy} onClick={() => asking.submit()}>
        {t('danger.logout')}
      </Button>
      <ConfirmDialog
        open={unsent !== undefined}
        destructive
        title={t('danger.logoutTitle')}
        description={t('danger.logoutWarning')}
        confirmLabel={t('danger.logout')}
        busy={isBusy}
        onConfirm={submit}
        onCancel={() => setUnsent(undefined)}
      >
        {isWatched && <Notice tone="warning">{t('danger.logoutShared')}</Notice>}
        {unsent && unsent.length > 0 && (
          <Notice tone="warning" title={t('danger.logoutUnsent')}>
            {new Intl.ListFormat(i18n.language).format(unsent)}
          </Notice>
        )}
      </ConfirmDialog>
    </>
  )
}

/** Sync is stopped here until the password is typed. */
function UnlockNotice() {
  const { t } = useTranslation(['account', 'notify'])
  // Also completes the key of the message below, so each possible reason needs a text under
  // `sync.failed`. Without a reason there is no notice, and hence no button to open the dialog.
  const reason = useSessionEnd()
  // The dialog stands beside the notice rather than inside it, so it stays open even if the reason
  // disappears while the password is being typed.
  const [isOpen, setOpen] = useState(false)
  return (
    <>
      {reason && (
        <Notice
          tone="warning"
          action={
            <Button size="sm" variant="primary" onClick={() => setOpen(true)}>
              {t('login.submit')}
            </Button>
          }
        >
          {t(`notify:sync.failed.${reason}`)}
        </Notice>
      )}
      {isOpen && <UnlockDialog onConfirmed={async () => setOpen(false)} onClose={() => setOpen(false)} />}
    </>
  )
}
