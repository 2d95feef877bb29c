import { useTranslation } from 'react-i18next'
import { openSettingsSection } from '../../frame/navigation.ts'
import type { QueuedProps } from '../../frame/registry.ts'
import { Button } from '../../kit/controls/Button.tsx'
import { Notice } from '../../kit/display/Notice.tsx'
import { Dialog } from '../../kit/layers/Dialog.tsx'
import { useAccountStatus } from '../../state/queries.ts'
import { hostedShareOf, useShares } from '../../workspace/share/shares.ts'
import { LiveShare } from './LiveShare.tsx'
import { StartShare } from './StartShare.tsx'

/** Starts sharing a terminal, and then shows the participants. */
export function ShareDialog({ sessionId, close }: QueuedProps<'share'>) {
  const { t } = useTranslation(['terminal', 'common'])
  const share = useShares((state) => hostedShareOf(state, sessionId))
  const { data: account } = useAccountStatus()
  const isSignedOut = account !== undefined && account.mode !== 'account'

  function openAccount() {
    close()
    openSettingsSection('account')
  }

  return (
    <Dialog
      open
      onOpenChange={close}
      size="lg"
      title={t('share.title')}
      footer={<Button onClick={close}>{t('common:actions.close')}</Button>}
    >
      {isSignedOut ? (
        <Notice action={<Button onClick={openAccount}>{t('share.openAccount')}</Button>}>
          {t('share.signInRequired')}
        </Notice>
      ) : share ? (
        <LiveShare share={share} />
      ) : (
        <StartShare sessionId={sessionId} />
      )}
    </Dialog>
  )
}
