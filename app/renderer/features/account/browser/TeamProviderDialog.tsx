/*
 * Shows a team's name and the host of its identity provider, and passes the person's choice on
 * through one of two callbacks. It opens nothing and keeps no state itself.
 */
import { useTranslation } from 'react-i18next'
import { Button } from '../../../kit/controls/Button.tsx'
import { Fact } from '../../../kit/display/Fact.tsx'
import { DialogFrame } from '../../../kit/layers/DialogFrame.tsx'
import type { TeamProvider } from './sso.ts'

interface TeamProviderDialogProps {
  /**
   * The host can be an empty string, which startSsoExchange fills in when the start answer has
   * none.
   */
  provider: TeamProvider
  onContinue: () => void
  onCancel: () => void
}

/** Asks before the browser opens a page that a team's owner has chosen. */
export function TeamProviderDialog({ provider: { teamName, idpHost }, onContinue, onCancel }: TeamProviderDialogProps) {
  // Cancel takes the focus below, so that a reflexive Enter doesn't agree to a host nobody has
  // read.
  const { t } = useTranslation(['account', 'common'])
  return (
    <DialogFrame
      dismissible={false}
      title={t('sso.confirmTitle')}
      description={t('sso.confirmBody')}
      onDismiss={onCancel}
      footer={
        <>
          <Button autoFocus onClick={onCancel}>
            {t('common:actions.cancel')}
          </Button>
          <Button variant="primary" onClick={onContinue}>
            {t('sso.confirmContinue')}
          </Button>
        </>
      }
    >
      <dl className="flex flex-col gap-3">
        <Fact label={t('sso.confirmTeam')}>{teamName}</Fact>
        <Fact label={t('sso.confirmIdp')}>
          <span className="font-mono">{idpHost}</span>
        </Fact>
      </dl>
    </DialogFrame>
  )
}
