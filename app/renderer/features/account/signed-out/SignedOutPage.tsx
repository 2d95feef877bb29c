import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Notice } from '../../../kit/display/Notice.tsx'
import { Group } from '../../../kit/forms/Group.tsx'
import { NavRow } from '../../../kit/forms/NavRow.tsx'
import { FolderSyncSection } from '../folder-sync/FolderSyncSection.tsx'
import { SIGN_IN_DIALOGS } from './dialogs.ts'
import type { Shared, SignInDialogId } from './sign-in-dialog.ts'

const SIGN_IN: readonly SignInDialogId[] = ['login', 'signup', 'sso', 'passkey']
const TROUBLE: readonly SignInDialogId[] = ['restore', 'recover']

export function SignedOutPage({ onConnected }: { onConnected: () => void }) {
  const { t } = useTranslation('account')
  const [shared, setShared] = useState<Shared>({ serverUrl: '', email: '' })
  const [open, setOpen] = useState<SignInDialogId>()
  const Dialog = open && SIGN_IN_DIALOGS[open]

  const rows = (ids: readonly SignInDialogId[]) =>
    ids
      .filter((id) => id in SIGN_IN_DIALOGS)
      .map((id) => (
        <NavRow key={id} label={t(`local.${id}`)} description={t(`local.${id}Hint`)} onSelect={() => setOpen(id)} />
      ))

  return (
    <>
      <Notice title={t('local.title')}>{t('local.message')}</Notice>
      <Group title={t('local.actionsTitle')} description={t('local.actionsHint')}>
        {rows(SIGN_IN)}
      </Group>
      <FolderSyncSection />
      <Group title={t('local.troubleTitle')}>{rows(TROUBLE)}</Group>
      {Dialog && (
        <Dialog
          shared={shared}
          onShared={(change) => setShared((before) => ({ ...before, ...change }))}
          onClose={() => setOpen(undefined)}
          onConnected={() => {
            setOpen(undefined)
            onConnected()
          }}
          onSwitch={setOpen}
        />
      )}
    </>
  )
}
