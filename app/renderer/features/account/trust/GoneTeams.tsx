/*
 * Shows a warning for each team view marked as gone, with a button that makes this device forget
 * the team. The button asks first and offers a backup of those vaults of the team that may be
 * exported.
 */
import { useTranslation } from 'react-i18next'
import type { TeamTrustView } from '#core-model/account/team-views'
import { invoke } from '../../../bridge.ts'
import { useVaults } from '../../../state/entities.ts'
import { useTeamPolicy } from '../../../state/team-policy.ts'
import { RemovalButton } from './RemovalButton.tsx'
import { TrustNotice } from './TrustNotice.tsx'

/** Teams that the server no longer lists, but whose data is still on this device. */
export function GoneTeams({ views }: { views: readonly TeamTrustView[] }) {
  return views.filter(({ gone }) => gone).map((view) => <GoneTeam key={view.teamId} view={view} />)
}

function GoneTeam({ view: { teamId, name } }: { view: TeamTrustView }) {
  const { t } = useTranslation('account')
  // Empty until the vaults have loaded, and the backup then has nothing to offer.
  const { data: vaults = [] } = useVaults()
  // Until the policy has loaded, only vaults with owner permission count as savable. After that, a
  // vault with view permission joins them if its key need not stay in the team.
  const policy = useTeamPolicy()
  // A backup leaves out vaults whose team forbids exports, so it could be empty.
  const savable = vaults.filter(
    (vault) =>
      vault.teamId === teamId && (vault.permission === 'owner' || (policy.loaded && !policy.keyStaysInTeam(vault.id))),
  )
  // The name can be missing, and the fallback then also serves as the name of the backup.
  const team = name ?? t('trust.unnamedTeam')
  return (
    <TrustNotice
      tone="warning"
      title={t('trust.goneTitle', { team })}
      actions={
        <RemovalButton
          label={t('trust.forgetTeam')}
          question={{ title: t('trust.forgetTitle', { team }), description: t('trust.forgetBody') }}
          backup={{ name: team, vaultIds: savable.map(({ id }) => id) }}
          done={t('trust.teamForgotten', { team })}
          request={() => invoke('teams.forget', { teamId })}
        />
      }
    >
      <p>{t('trust.goneBody')}</p>
    </TrustNotice>
  )
}
