/*
 * Lists the account's vaults with a name filter, and offers to create a vault in a team. Vaults
 * and teams come from two separate queries that are joined here by team id, so a row has to cope
 * with a team that is not there. The filter works on the loaded list alone, and every row's manage
 * button hands its team id to the caller, which opens the team.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { TeamView } from '#contract/api/teams'
import type { Vault } from '#core-model/records/entities'
import { matcherOf } from '#core-model/text/search'
import { labelled } from '../../../../format/labelled.ts'
import { Button } from '../../../../kit/controls/Button.tsx'
import { SearchField } from '../../../../kit/controls/SearchField.tsx'
import { Badge } from '../../../../kit/display/Badge.tsx'
import { EmptyState } from '../../../../kit/display/EmptyState.tsx'
import { GlyphTile } from '../../../../kit/display/GlyphTile.tsx'
import { LoadFailure } from '../../../../kit/display/LoadFailure.tsx'
import { VaultIcon } from '../../../../kit/display/VaultBadge.tsx'
import { ListRow } from '../../../../kit/screens/ListRow.tsx'
import { ListSkeleton } from '../../../../kit/screens/ListSkeleton.tsx'
import { useVaults } from '../../../../state/entities.ts'
import { useTeams } from '../../../../state/queries.ts'
import { ClosedVaults } from '../../../../vaults/ClosedVaults.tsx'
import type { SubPageProps } from '../../sub-page.ts'
import { NewTeamVaultDialog } from './NewTeamVaultDialog.tsx'

/**
 * Height given to the placeholder rows that stand in while the vaults load.
 */
const ROW_HEIGHT = 52

/** Every vault that the account can use. */
export function VaultsSection({ onOpenTeam }: Pick<SubPageProps, 'onOpenTeam'>) {
  const { t } = useTranslation(['account', 'forms'])
  const vaults = useVaults()
  // Empty until the teams have loaded. Until then the create button is disabled, and rows show no
  // team name.
  const teams = useTeams().data ?? []
  const [filter, setFilter] = useState('')
  const [isCreating, setCreating] = useState(false)
  const matches = matcherOf(filter)
  // Stays undefined until there are vaults to filter, which keeps the empty state apart from
  // loading: undefined shows nothing, while an array of length 0 shows the empty text. That text
  // gets its extra description only if the filter holds more than spaces.
  const shown = vaults.data?.filter(({ name }) => matches(name))
  return (
    <>
      <p className="text-muted">{t('vaults.hint')}</p>
      <div className="flex flex-wrap items-center gap-2">
        <SearchField
          value={filter}
          onChange={setFilter}
          placeholder={t('vaults.filter')}
          aria-label={t('vaults.filter')}
          className="min-w-40 flex-1"
        />
        <Button variant="primary" disabled={teams.length === 0} onClick={() => setCreating(true)}>
          {t('vaults.createTeamVault')}
        </Button>
      </div>
      <ClosedVaults />
      {vaults.isPending && <ListSkeleton rowHeight={ROW_HEIGHT} />}
      {vaults.isLoadingError && <LoadFailure error={vaults.error} onRetry={vaults.refetch} />}
      {shown?.length === 0 && (
        <EmptyState title={t('vaults.emptyTitle')} description={filter.trim() && t('forms:picker.empty')} />
      )}
      <ul className="flex flex-col gap-1.5 empty:hidden">
        {shown?.map((vault) => (
          <li key={vault.id}>
            <VaultRow vault={vault} team={teams.find(({ id }) => id === vault.teamId)} onOpenTeam={onOpenTeam} />
          </li>
        ))}
      </ul>
      {isCreating && <NewTeamVaultDialog teams={teams} onClose={() => setCreating(false)} />}
    </>
  )
}

interface VaultRowProps {
  vault: Vault
  /** Undefined if the server no longer lists the vault's team. */
  team: TeamView | undefined
  onOpenTeam: (teamId: string) => void
}

/**
 * The subtitle needs the team itself, but the manage button needs only the vault's teamId. A vault
 * whose team was not found can therefore still be opened from here, just without the team's name.
 * A vault without a teamId gets no button.
 */
function VaultRow({ vault, team, onOpenTeam }: VaultRowProps) {
  const { t } = useTranslation('account')
  const { name, kind, permission, teamId, rotationRequired } = vault
  const isShared = kind === 'team'
  // Used for both the tile and the kind badge, so the two always match.
  const tone = isShared ? 'primary' : 'neutral'
  return (
    <ListRow
      density="dense"
      leading={<GlyphTile glyph={<VaultIcon isShared={isShared} />} tone={tone} />}
      title={name}
      badge={
        <>
          <Badge tone={tone}>{t(`vaults.kind.${kind}`)}</Badge>
          <Badge tone="neutral">{t(`vaults.permission.${permission}`)}</Badge>
          {rotationRequired && <Badge tone="danger">{t('vaults.rotationRequired')}</Badge>}
        </>
      }
      subtitle={team && t('vaults.ofTeam', { team: team.name })}
      trailing={
        teamId && (
          <Button size="sm" aria-label={labelled(t('vaults.manage'), name)} onClick={() => onOpenTeam(teamId)}>
            {t('vaults.manage')}
          </Button>
        )
      }
    />
  )
}
