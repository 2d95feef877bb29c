import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '../../../kit/controls/Button.tsx'
import { EmptyState } from '../../../kit/display/EmptyState.tsx'
import { LoadFailure } from '../../../kit/display/LoadFailure.tsx'
import { ListSkeleton } from '../../../kit/screens/ListSkeleton.tsx'
import { useVaults } from '../../../state/entities.ts'
import { TEAMS_OPEN_STALE_MS, useAccountStatus, useTeams } from '../../../state/queries.ts'
import { PendingOwnerBanner } from '../ownership/PendingOwnerBanner.tsx'
import type { SubPageProps } from '../sub-page.ts'
import { GoneTeams } from '../trust/GoneTeams.tsx'
import { PendingTrust } from '../trust/PendingTrust.tsx'
import { JoinTeamDialog } from './dialogs/JoinTeamDialog.tsx'
import { NewTeamDialog } from './dialogs/NewTeamDialog.tsx'
import { TeamDetails } from './TeamDetails.tsx'
import { TeamList } from './TeamList.tsx'
import { useTeamTrust } from './trust-queries.ts'

const ROW_HEIGHT = 52

/** The account's teams, their open questions, and the details of one team. */
export function TeamsSection({ teamId }: Pick<SubPageProps, 'teamId'>) {
  const { t } = useTranslation('account')
  const teams = useTeams(TEAMS_OPEN_STALE_MS)
  const trust = useTeamTrust()
  const vaults = useVaults().data ?? []
  const meId = useAccountStatus().data?.user?.id ?? null
  const [chosenId, setChosenId] = useState(teamId)
  const [dialog, setDialog] = useState<'join' | 'new'>()
  const close = () => setDialog(undefined)

  const join = <Button onClick={() => setDialog('join')}>{t('teams.joinTeam')}</Button>
  const create = (
    <Button variant="primary" onClick={() => setDialog('new')}>
      {t('teams.create')}
    </Button>
  )

  function body() {
    const failed = [teams, trust].find(({ isLoadingError }) => isLoadingError)
    if (failed) return <LoadFailure error={failed.error} onRetry={failed.refetch} />
    // Without the trust data, a team would show controls that signed policies have replaced.
    if (!teams.data || !trust.data) return <ListSkeleton rowHeight={ROW_HEIGHT} />
    const team = teams.data.find(({ id }) => id === chosenId) ?? teams.data[0]
    const hasChoice = teams.data.length > 1
    return (
      <>
        <PendingTrust teams={teams.data} views={trust.data} />
        <GoneTeams views={trust.data} />
        {teams.data
          .filter(({ pendingOwnerId }) => meId !== null && pendingOwnerId === meId)
          .map((offered) => (
            <PendingOwnerBanner key={offered.id} team={offered} />
          ))}
        {hasChoice && <TeamList teams={teams.data} vaults={vaults} meId={meId} chosen={team} onChoose={setChosenId} />}
        {team ? (
          <TeamDetails
            key={team.id}
            isListed={hasChoice}
            team={team}
            vaults={vaults.filter((vault) => vault.teamId === team.id)}
            meId={meId}
            view={trust.data.find((view) => view.teamId === team.id)}
          />
        ) : (
          <EmptyState
            title={t('teams.emptyTitle')}
            description={t('teams.emptyDescription')}
            action={
              <>
                {create}
                {join}
              </>
            }
          />
        )}
      </>
    )
  }

  return (
    <>
      <div className="flex flex-wrap items-center gap-2">
        <p className="min-w-60 flex-1 text-muted">{t('teams.hint')}</p>
        {teams.data?.length !== 0 && (
          <>
            {join}
            {create}
          </>
        )}
      </div>
      {body()}
      {dialog === 'join' && <JoinTeamDialog onClose={close} />}
      {dialog === 'new' && <NewTeamDialog onClose={close} onCreated={setChosenId} />}
    </>
  )
}
