/*
 * Sends teams.keepOwnerKey for one team as soon as it is pressed, with no question first. The
 * team's name is used only in the message afterwards.
 */
import { useTranslation } from 'react-i18next'
import { invoke } from '../../../bridge.ts'
import { TrustButton } from './TrustButton.tsx'

/** Rejects the owner's new key. */
export function KeepOldKeyButton({ teamId, teamName }: { teamId: string; teamName: string }) {
  const { t } = useTranslation('account')
  return (
    <TrustButton
      label={t('trust.keepOldKey')}
      done={t('trust.keptOldKey', { team: teamName })}
      request={() => invoke('teams.keepOwnerKey', { teamId })}
    />
  )
}
