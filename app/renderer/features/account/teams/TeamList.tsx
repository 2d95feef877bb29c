/*
 * Lists teams as rows to choose from, each with a summary and, for teams this account owns, a
 * badge. It holds no state: a click reports the team's id, and the parent passes the chosen team
 * back in.
 */
import { useTranslation } from 'react-i18next'
import type { TeamView } from '#contract/api/teams'
import type { Vault } from '#core-model/records/entities'
import { ListRow } from '../../../kit/screens/ListRow.tsx'
import { OwnerBadge, TeamSummary } from './TeamSummary.tsx'

interface TeamListProps {
  teams: readonly TeamView[]
  /** The vaults of all teams. */
  vaults: readonly Vault[]
  meId: string | null
  /**
   * Compared by identity, so it has to be an object out of teams. A copy with the same id would
   * leave every row unselected.
   */
  chosen: TeamView | undefined
  onChoose: (teamId: string) => void
}

export function TeamList({ teams, vaults, meId, chosen, onChoose }: TeamListProps) {
  const { t } = useTranslation('account')
  return (
    <ul aria-label={t('teams.title')} className="flex flex-col gap-1.5">
      {teams.map((team) => (
        <li key={team.id}>
          <ListRow
            density="dense"
            title={team.name}
            badge={team.ownerId === meId && <OwnerBadge />}
            subtitle={<TeamSummary team={team} vaultCount={vaults.filter(({ teamId }) => teamId === team.id).length} />}
            selected={team === chosen}
            onSelect={() => onChoose(team.id)}
          />
        </li>
      ))}
    </ul>
  )
}
