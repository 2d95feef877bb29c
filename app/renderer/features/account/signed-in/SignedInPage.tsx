import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { AccountStatus } from '#core-model/account/account-records'
import { invoke } from '../../../bridge.ts'
import { openSettingsSection } from '../../../frame/navigation.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { GlyphTile } from '../../../kit/display/GlyphTile.tsx'
import { StateDot } from '../../../kit/display/StateDot.tsx'
import { Group } from '../../../kit/forms/Group.tsx'
import { NavRow } from '../../../kit/forms/NavRow.tsx'
import { RowText } from '../../../kit/forms/RowText.tsx'
import { useSubmit } from '../../../kit/forms/submit.ts'
import { ConfirmDialog } from '../../../kit/layers/ConfirmDialog.tsx'
import { attempt } from '../../../kit/layers/toast.ts'
import { rowClass } from '../../../kit/styles.ts'
import { openJoinShare } from '../../../workspace/share/shares.ts'
import { SUB_PAGE_IDS, type SubPageId } from '../sub-page.ts'
import { SUB_PAGE_TITLES } from '../sub-pages.ts'
import { SyncCard } from '../sync/SyncCard.tsx'
import { EditEmailDialog } from './EditEmailDialog.tsx'
import { EditNameDialog } from './EditNameDialog.tsx'
import { UnlockNotice } from './UnlockNotice.tsx'
import { VerifyEmailDialog } from './VerifyEmailDialog.tsx'

interface SignedInPageProps {
  status: AccountStatus
  /** The sub-page from which the person returns. */
  from: SubPageId | undefined
  onOpen: (id: SubPageId) => void
  onLoggedOut: () => void
}

export function SignedInPage({ status, from, onOpen, onLoggedOut }: SignedInPageProps) {
  const { t } = useTranslation('account')
  return (
    <>
      {status.locked && <UnlockNotice />}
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
      <LogOut onLoggedOut={onLoggedOut} />
    </>
  )
}

function ProfileGroup({ user }: { user: AccountStatus['user'] }) {
  const { t } = useTranslation('account')
  const [dialog, setDialog] = useState<'name' | 'email' | 'verify'>()
  const { name = '', email = '', emailVerified, canVerifyEmail } = user ?? {}
  const [initial = '?'] = name || email
  const close = () => setDialog(undefined)
  return (
    <Group title={t('profile.title')}>
      <div className={rowClass}>
        <GlyphTile glyph={initial.toUpperCase()} />
        <RowText
          label={<span className="font-semibold wrap-anywhere">{name}</span>}
          description={t('profile.signedInAs', { email })}
        />
      </div>
      <NavRow label={t('profile.name')} value={name} onSelect={() => setDialog('name')} />
      <NavRow label={t('profile.email')} value={email} onSelect={() => setDialog('email')} />
      {emailVerified ? (
        <div className={rowClass}>
          <StateDot tone="on" label={t('trust.emailVerified')} />
        </div>
      ) : (
        canVerifyEmail && (
          <NavRow
            label={t('trust.emailVerify')}
            description={t('trust.emailVerifyHint')}
            onSelect={() => setDialog('verify')}
          />
        )
      )}
      {dialog === 'name' && <EditNameDialog current={name} onClose={close} />}
      {dialog === 'email' && <EditEmailDialog current={email} onClose={close} />}
      {dialog === 'verify' && <VerifyEmailDialog email={email} onClose={close} />}
    </Group>
  )
}

function LogOut({ onLoggedOut }: { onLoggedOut: () => void }) {
  const { t } = useTranslation('account')
  const [isAsked, setAsked] = useState(false)
  const { submit, isBusy } = useSubmit(true, () =>
    attempt(async () => {
      await invoke('account.logout')
      setAsked(false)
      onLoggedOut()
    }),
  )
  return (
    <div className="flex flex-wrap items-center gap-x-4 gap-y-2 border-t pt-4">
      <p className="min-w-40 flex-1 text-sm text-muted">{t('danger.logoutHint')}</p>
      <Button variant="caution" onClick={() => setAsked(true)}>
        {t('danger.logout')}
      </Button>
      <ConfirmDialog
        open={isAsked}
        destructive
        title={t('danger.logoutTitle')}
        description={t('danger.logoutWarning')}
        confirmLabel={t('danger.logout')}
        busy={isBusy}
        onConfirm={submit}
        onCancel={() => setAsked(false)}
      />
    </div>
  )
}
